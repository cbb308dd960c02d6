import type { PlaylistItem } from '../../songs/list'

/** How a song reaches the player; `sourceOf` makes it. Seconds are the song's own. What a source leaves out is as with
 *  a song that the player has whole. */
export interface Source {
  readonly item: PlaylistItem
  /** What the player is to be given to hear the song from that second on; '' when there is nothing. */
  address(sec: number): string
  /** Where its library has it, if other addresses lead elsewhere. */
  inLibrary?(): string
  /** The second at which the last address begins, and the bytes of the song that it holds. */
  begins?(): number
  bytes?(): { from: number; to: number }
  /** Length of the song, 0 while unknown, where the player sees only a part of it. */
  length?(): number
  /** Whether that second needs no other address. */
  holds?(sec: number): boolean
  /** What the last address holds is as good as over. The player believes to have `left` seconds of it. */
  isOver?(left: number): boolean
  /** The second at which the song then goes on from another address; null when that was all of it. `heard`: the last one
   *  that was heard or sought. */
  next?(heard: number): number | null
  /** So many ms the player may stay silent before the source counts as failed, if that is not as with any other. */
  patience?(): number | undefined
  /** The player cannot read the address, or was `silent` for too long. Null when the source has no idea. */
  failed?(silent: boolean): Failure | null
  /** Its library does not give the song: the second, `at` or another, from which it plays on without; null for none. */
  without?(at: number): number | null
}

/** What follows when the player cannot read a song. */
export interface Failure {
  /** What the user is told. */
  say?: string
  /** The song is tried once more after `ms`, where it stood; `anew`: in another way. */
  again?: { ms: number; anew?: boolean }
  /** Nothing to skip: what is here goes on, or waits for the network. */
  stays?: boolean
  /** The song's library is asked for it. */
  asks?: boolean
}
