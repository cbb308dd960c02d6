/** Lets the user choose a file. Null when there is none. */
export const chooseFile = (accept: string) =>
  new Promise<File | null>((resolve) => {
    const chooser = document.createElement('input')
    Object.assign(chooser, { type: 'file', accept })
    // Some browsers open it only for an element in the page.
    chooser.style.cssText = 'position:fixed;left:-9999px;width:1px;height:1px;opacity:0'
    const settle = () => {
      chooser.remove()
      resolve(chooser.files?.[0] ?? null)
    }
    chooser.oncancel = chooser.onchange = settle
    document.body.append(chooser)
    chooser.click()
  })
