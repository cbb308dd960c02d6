/** Moves a value of the audio graph to another one, from where it is and whatever was planned for it. Only an approach
 *  is free of clicks when it comes in the middle of another one: a line would have to begin at a value that the audio
 *  thread has left already. `seconds` is when a thousandth of the way is left. */
export function glideTo(
  param: AudioParam,
  { currentTime }: BaseAudioContext,
  to: number,
  seconds: number,
  delay = 0,
) {
  param.cancelScheduledValues(currentTime)
  param.setTargetAtTime(to, currentTime + delay, seconds / 7)
}

/** For filters: one that jumps to another gain clicks. */
export const FILTER_GLIDE = 0.105
