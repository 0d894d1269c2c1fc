type Values = Record<string, unknown>

const isIndex = (step: string) => /^\d+$/.test(step)

/** The schema's name of a path: the entries of a list are all described by `$`. */
export const inSchema = (path: string): string =>
  path
    .split('.')
    .map(step => (isIndex(step) ? '$' : step))
    .join('.')

export const valueAt = (values: object, path: string): unknown =>
  path.split('.').reduce<unknown>((at, step) => (at as Values | undefined | null)?.[step], values) ?? undefined

/** Makes the records and lists on the way that are missing. */
export function setAt(values: object, path: string, value: unknown): void {
  const steps = path.split('.')
  const last = steps.pop()!
  let at = values as Values
  steps.forEach((step, i) => {
    at[step] ??= isIndex(steps[i + 1] ?? last) ? [] : {}
    at = at[step] as Values
  })
  at[last] = value
}

const isRecord = (value: unknown): value is Values =>
  typeof value === 'object' && value !== null && !Array.isArray(value) && !(value instanceof Date)

export function isBlank(value: unknown): boolean {
  if (value === undefined || value === null || value === '') return true
  if (Array.isArray(value)) return value.every(isBlank)
  return isRecord(value) && Object.values(value).every(isBlank)
}

/** Rows that were offered and never filled in are nobody's data. */
export function withoutBlankRows(value: unknown): unknown {
  if (Array.isArray(value)) return value.filter(row => !isBlank(row)).map(withoutBlankRows)
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, withoutBlankRows(member)]))
}
