interface Listed {
  _id: string
}

/** The records that nobody has seen yet and that stand above one that somebody has. */
export function comeAbove<T extends Listed>(records: readonly T[], seen: ReadonlySet<string>): T[] {
  const last = records.map(({ _id }) => seen.has(_id)).lastIndexOf(true)
  return records.slice(0, Math.max(0, last)).filter(({ _id }) => !seen.has(_id))
}

/** Whether one of these newcomers would push down a record that is `read` by standing below another one that is. */
export function comeBetween<T extends Listed>(
  records: readonly T[],
  newcomers: readonly T[],
  read: ReadonlySet<string>,
): boolean {
  const areRead = records.map(({ _id }) => read.has(_id))
  const [first, last] = [areRead.indexOf(true), areRead.lastIndexOf(true)]
  return first >= 0 && records.slice(first, last).some(record => newcomers.includes(record))
}

/**
 * The list without newcomers. A page of `limit` records that is full may have lost as many off its end to them: what is no
 * longer there otherwise is gone. On 0 or -1 all have room.
 */
export function withoutNewcomers<T extends Listed>(
  shown: readonly T[],
  next: readonly T[],
  newcomers: readonly T[],
  limit: number,
): T[] {
  if (limit <= 0 || next.length < limit) return next.filter(record => !newcomers.includes(record))
  const fresh = new Map(next.map(record => [record._id, record]))
  return shown.flatMap((record, i) => fresh.get(record._id) ?? (i < shown.length - newcomers.length ? [] : [record]))
}

/**
 * The list with what has left it still in its place: what stands below would come under a finger that is about to press. Below
 * the last one that is there nothing moves. When a colleague has settled b and d of "abcd", "abc" stays.
 */
export function withGone<T extends Listed>(shown: readonly T[], next: readonly T[]): T[] {
  const there = new Set(next.map(({ _id }) => _id))
  const places = new Map(shown.map(({ _id }, i) => [_id, i]))
  const last = next.map(({ _id }) => places.has(_id)).lastIndexOf(true)
  let from = 0
  return next.flatMap((record, i) => {
    // what comes in at the end has the room of those that have left
    const isNext = last >= 0 && i > last
    const place = places.get(record._id) ?? (isNext ? shown.length : -1)
    const above = shown.slice(from, Math.max(from, place)).filter(({ _id }) => !there.has(_id))
    from = Math.max(from, place + 1)
    return [...above, record]
  })
}
