import type { AnyField } from '../../../platform/data.ts'

export type Values = Record<string, unknown>

const isIndex = (step: string) => /^\d+$/.test(step)

/** The schema's name of a path: the entries of a list are all described by `$`. */
export const inSchema = (path: string): string =>
  path
    .split('.')
    .map(step => (isIndex(step) ? '$' : step))
    .join('.')

/** The paths of all that a record holds, records in it taken apart. */
export function pathsOf(schema: AnyField, above = ''): string[] {
  return Object.entries(schema.rules.inner ?? {}).flatMap(([name, field]) =>
    field.kind === 'record' ? pathsOf(field, `${above}${name}.`) : [above + name],
  )
}

/** Of "plates.0.number" the row "plates.0", and so on outwards. */
export const rowsAbove = (path: string): string[] =>
  [...path.matchAll(/\.\d+(?=\.|$)/g)].map(({ 0: row, index }) => path.slice(0, index + row.length))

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
