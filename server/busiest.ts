type OwnerOf<T> = (thing: T) => string
type Weigh<T> = (thing: T) => number

/** Whoever has most of those things, or the heaviest ones: he gives way when there are too many. */
export function busiest<T>(things: Iterable<T>, ownerOf: OwnerOf<T>, weigh: Weigh<T> = () => 1) {
  const sums = new Map<string, number>()
  for (const thing of things) sums.set(ownerOf(thing), (sums.get(ownerOf(thing)) ?? 0) + weigh(thing))
  return [...sums].reduce((a, b) => (b[1] > a[1] ? b : a), ['', -1])[0]
}

/** What he gives up: his heaviest, or the first of those that weigh the same. */
export function heaviest<T>(things: Iterable<T>, ownerOf: OwnerOf<T>, weigh: Weigh<T> = () => 1) {
  const all = [...things]
  const most = busiest(all, ownerOf, weigh)
  const his = all.filter((thing) => ownerOf(thing) === most)
  return his.reduce((a, b) => (weigh(b) > weigh(a) ? b : a))
}
