/** How many records that nobody has seen yet stand above one that somebody has. */
export function comeAbove(records: readonly { _id: string }[], seen: ReadonlySet<string>): number {
  const last = records.map(({ _id }) => seen.has(_id)).lastIndexOf(true)
  return records.slice(0, Math.max(0, last)).filter(({ _id }) => !seen.has(_id)).length
}
