type Members = Record<string, unknown>

const isBranch = (value: unknown): value is Members =>
  typeof value === 'object' &&
  value !== null &&
  (Array.isArray(value) || Object.getPrototypeOf(value) === Object.prototype)

const isSame = (a: unknown, b: unknown) => (a instanceof Date && b instanceof Date ? +a === +b : Object.is(a, b))

/** The member at a path such as "data.temp1"; names that hold dots or colons themselves are found as well. */
export function element(record: unknown, path: string): unknown {
  if (typeof record !== 'object' || record === null) return undefined
  if (Object.hasOwn(record, path)) return (record as Members)[path]
  const dot = path.indexOf('.')
  return dot < 0 ? undefined : element((record as Members)[path.slice(0, dot)], path.slice(dot + 1))
}

/** What is new in a record, at its own place; what it has lost is there as undefined. Lists are compared by position. */
export function objectDiff(record: object, previous: object): Members {
  const [now, before] = [record as Members, previous as Members]
  const changes: Members = {}
  for (const key of new Set([...Object.keys(now), ...Object.keys(before)])) {
    const [a, b] = [now[key], before[key]]
    if (isBranch(a) || (isBranch(b) && a === undefined)) {
      const inner = objectDiff(isBranch(a) ? a : {}, isBranch(b) ? b : {})
      if (Object.keys(inner).length) changes[key] = inner
    } else if (!isSame(a, b)) changes[key] = a
  }
  return changes
}

/** {nitro: {q_96: 5}} as {"nitro.q_96": 5}. */
export function flattenObject(record: object, prefix = ''): Members {
  return Object.fromEntries(
    Object.entries(record).flatMap(([key, value]) =>
      isBranch(value) ? Object.entries(flattenObject(value, `${prefix}${key}.`)) : [[prefix + key, value]],
    ),
  )
}
