import type { Page } from 'playwright'

/** Opens the player, logs in from the tab of the libraries, and stays there. */
export async function logIn(
  page: Page,
  address: string,
  { name, password }: { name: string; password: string },
) {
  page.setDefaultTimeout(60_000)
  await page.goto(address)
  await page.waitForFunction(() => '_zvLoaded' in window) // until then nothing answers
  // Without the mouse: the controls hide while it rests, and a busy machine presses them too late.
  await page.dispatchEvent('#mbPl', 'click')
  await page.click('.pl-tab[data-tab=online]')
  await page.click('#plNeedLogin')
  await page.fill('#accName', name)
  await page.fill('#accPw', password)
  await page.keyboard.press('Enter')
}
