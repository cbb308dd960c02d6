/** Whoever has most of those things, or the heaviest ones: he gives way when there are too many. */
export function busiest<T>(
  things: Iterable<T>,
  ownerOf: (thing: T) => string,
  weigh: (thing: T) => number = () => 1,
) {
  const sums = new Map<string, number>()
  for (const thing of things) sums.set(ownerOf(thing), (sums.get(ownerOf(thing)) ?? 0) + weigh(thing))
  return [...sums].reduce((a, b) => (b[1] > a[1] ? b : a), ['', -1])[0]
}
