declare global {
  interface DesktopBridge {
    minimize(): void
    toggleMaximize(): void
    close(): void
  }
}

const buttons = { pcWinMin: 'minimize', pcWinMax: 'toggleMaximize', pcWinClose: 'close' } as const

export function startWindowBar() {
  const version = document.getElementById('pcWinVer')
  if (version) version.textContent = VERSION
  const shell = window.zvPC
  if (!shell) return
  for (const [id, action] of Object.entries(buttons))
    document.getElementById(id)?.addEventListener('click', (e) => {
      e.preventDefault()
      e.stopPropagation()
      try {
        shell[action]?.()
      } catch {
        // The window has its own way to report what it cannot do.
      }
    })
}
