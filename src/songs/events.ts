import { event } from '../core/events'
import type { PlaylistItem } from './list'

/** A song is about to take over: whatever belonged to the old one (lyrics, tempo, loop points) is reset now. */
export const songChanging = event<PlaylistItem>('songChanging')
/** The player has been given the song's source. */
export const songStarted = event<PlaylistItem>('songStarted')
/** It sounds, and stands first among the recent plays; named by its key. */
export const songHeard = event<string>('songHeard')
/** The whole song is on this device now. */
export const songStored = event<PlaylistItem>('songStored')
/** The songs' copies on this device were deleted, named by their keys: what was made of them may go too. */
export const copiesDeleted = event<readonly string[]>('copiesDeleted')
/** The user has taken songs out of his list, named by their keys. Others who use this device may have them still. */
export const songsUnlisted = event<readonly string[]>('songsUnlisted')
/** Nobody has them any more: nothing must bring them back. */
export const songsRemoved = event<readonly string[]>('songsRemoved')
/** The play list, or something that its rows show, is different: lists and bars draw again. */
export const listChanged = event('listChanged')
/** The list goes on in another way: in order, at random, or with one song again and again. */
export const playModeChanged = event('playModeChanged')
/** What is heard started or stopped; the value says whether it sounds now. */
export const playStateChanged = event<boolean>('playStateChanged')
/** A song was liked or unliked, or the likes were replaced. */
export const likesChanged = event('likesChanged')
/** Likes or recent plays were changed in this tab: the account takes them along. */
export const marksChanged = event('marksChanged')
/** The player's element was replaced by a fresh one: links into the old one are gone. */
export const elementReplaced = event<HTMLMediaElement>('elementReplaced')
/** The song's position jumped: the user, a lock screen or a loop moved it. */
export const songSeeked = event('songSeeked')
