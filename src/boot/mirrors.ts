/** The fast hosts that a server's health reply names for the player's files, the direct one first. */
export const mirrorsOf = ({
  mediaBaseDirect,
  mediaBase,
}: {
  mediaBaseDirect?: unknown
  mediaBase?: unknown
}) =>
  [mediaBaseDirect, mediaBase]
    .map((base) =>
      String(base || '')
        .trim()
        .replace(/\/+$/, ''),
    )
    .filter((base, i, all) => /^https?:\/\//i.test(base) && all.indexOf(base) === i)
