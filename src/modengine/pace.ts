const WINDOW = 1500
/** Frames in such a stretch: fewer are slow, and as many are quick. */
const FEWEST = 7
const MANY = 30
/** Slow stretches in a row after which the figure is left out, too. */
const PATIENCE = 5
const LOWEST = 0.05

/** The scene's figure. */
interface Figure {
  show(on: boolean): void
  /** The page is quicker without it. */
  refuse(): void
  /** The page is quick: what was refused may try again. */
  again(): void
}

/** The limits suit most devices. Where frames become rare all the same, they are lowered until the page has its time
 *  again, and stay so until the next scene. When hardly anything is left of the scene and the page is as slow as before,
 *  the cause is elsewhere, and the scene gets all back. */
export function makePace(figure: Figure) {
  let [ease, before, spent, frames, slow, first] = [1, 0, 0, 0, 0, 0]
  let blameless = false

  function judge() {
    const isSlow = frames < FEWEST
    if (slow === PATIENCE) {
      if (isSlow && frames <= 1.5 * first) {
        blameless = true
        ease = 1
        figure.show(true)
      } else figure.refuse()
      slow = 0
    } else if (isSlow && !blameless) {
      if (!slow++) first = frames
      ease = Math.max(LOWEST, (ease * frames) / 12)
      if (slow === PATIENCE) figure.show(false)
    } else slow = 0
    if (!isSlow) blameless = false
    if (frames >= MANY) figure.again()
  }

  return {
    reset() {
      ;[ease, before, spent, frames, slow, first] = [1, 0, 0, 0, 0, 0]
      blameless = false
    },
    /** What was counted says nothing: the page was hidden. */
    lookAnew() {
      before = spent = frames = 0
    },
    /** Asked for each frame: what share of the limits it may use. */
    step(now: number) {
      // Nothing was drawn for a while: no gap counts for more than a second.
      if (before) spent += Math.min(1000, now - before)
      before = now
      frames++
      if (spent < WINDOW) return ease
      judge()
      spent = frames = 0
      return ease
    },
  }
}
