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
  /** So many ms the player may stay silent before the source counts as failed; for ever without. */
  patience?(): number | undefined
  /** The player cannot read the address, or was `silent` for too long: what may help. Nothing when the source has no idea. */
  failed?(silent: boolean): Remedy | undefined
  /** Its library does not give the song: the second, `at` or another, from which it plays on without; null for none. */
  without?(at: number): number | null
}

/** What may help a song that does not play, where it stood: its address `again`, at once or `soon`; another way (`anew`);
 *  or to `ask` its library. `told`: nothing, and the user knows why. */
export type Remedy = 'again' | 'soon' | 'anew' | 'ask' | 'told'
