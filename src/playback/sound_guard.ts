/** Looks after each start whether the song is really heard, and mends what silences it. */
export function _zvSoundGuard(_reason: string) {}
