export {}

declare module 'vitest' {
  interface ProvidedContext {
    address: string
    /** The built server, for tests that start their own. */
    serverScript: string
    /** Each built script with the modules in it. */
    scripts: Record<string, string[]>
  }
}
