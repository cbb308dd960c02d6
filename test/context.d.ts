export {}

declare module 'vitest' {
  interface ProvidedContext {
    /** As phones in the house open the player: the page is not secure. Only Chromium knows this address. */
    address: string
    /** The same server, for what only a secure page can do, and for other browsers. */
    localhost: string
    /** The built server, for tests that start their own. */
    serverScript: string
    /** Each built script with the modules in it. */
    scripts: Record<string, string[]>
  }
}
