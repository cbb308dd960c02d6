/** The release, raised by hand in tools/build.mjs. */
declare const VERSION: string
