// A first visit over a line of 10 Mbit/s and 40 ms: nothing is cached.
const VISITS = 5
/**
 * The protocol wants bytes a second: 10,000,000 / 8 = 1.25e6.
 */
const line = { offline: false, latency: 40, downloadThroughput: 1.25e6, uploadThroughput: 1.25e6 }

/** Usable: the application runs, its frame is drawn, and the boot mask takes no clicks any more. */
function watch() {
  // The hit test passes over elements that take no clicks, so a mask that has stopped taking them
  // no longer hides what lies below. The time counts from the start of the navigation; until all
  // conditions hold, the next frame asks again.
  const look = () => {
    const top = document.elementFromPoint(innerWidth / 2, innerHeight / 2)
    if ('_zvLoaded' in window && top && !top.closest('#bootMask')) window.usableAt = performance.now()
    else requestAnimationFrame(look)
  }
  requestAnimationFrame(look)
}

async function visit({ browser, address }) {
  const context = await browser.newContext({ viewport: { width: 1280, height: 720 } })
  const page = await context.newPage()
  const cdp = await context.newCDPSession(page)
  await cdp.send('Network.enable')
  await cdp.send('Network.emulateNetworkConditions', line)
  const kinds = new Map()
  let all = 0
  let scripts = 0
  // The type comes with this event and the final size with loadingFinished, so the request's id
  // joins them. Both listeners have to be there before goto, or the first responses would be
  // missed.
  cdp.on('Network.responseReceived', ({ requestId, type }) => kinds.set(requestId, type))
  cdp.on('Network.loadingFinished', ({ requestId, encodedDataLength }) => {
    all += encodedDataLength
    if (kinds.get(requestId) === 'Script') scripts += encodedDataLength
  })
  await page.addInitScript(watch)
  await page.goto(address, { waitUntil: 'commit' })
  const usable = await (await page.waitForFunction(() => window.usableAt)).jsonValue()
  // Requests still under way are left out, since only finished ones were added.
  const sizes = { all: all / 1024, scripts: scripts / 1024 }
  await context.close()
  return { usable, ...sizes }
}

export default async function (tools) {
  const visits = []
  for (let i = 0; i < VISITS; i++) visits.push(await visit(tools))
  // Each figure is taken over the visits by itself, so the three may come from different visits.
  const median = (key) => tools.quantile(visits.map((one) => one[key]))
  return [
    ['from navigation to the first usable frame, nothing cached', median('usable'), 'ms', '700'],
    ['loaded until then, compressed', median('all'), 'KiB'],
    ['scripts among it', median('scripts'), 'KiB', '300'],
  ]
}
