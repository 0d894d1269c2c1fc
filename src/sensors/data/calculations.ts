import { round } from '../../core/data/numbers.ts'

type Row = Record<string, unknown>

/** Of a path only the first two steps count, as in "rain.volumeMm". */
function valueAt(row: unknown, path: string): unknown {
  const [field, inner] = path.split('.')
  const outer = (row as Row | undefined)?.[field!]
  return inner === undefined ? outer : (outer as Row | undefined)?.[inner]
}

const numbersAt = (path: string, rows: readonly unknown[] | undefined): number[] =>
  (rows ?? [])
    .map(row => valueAt(row, path))
    .filter(value => typeof value === 'number' && Number.isFinite(value)) as number[]

/** What stands under a column of measurements. */
export const calculationsHelper = {
  /** Rows without a value don't count. */
  average(path: string, rows: readonly unknown[] | undefined): number {
    const values = numbersAt(path, rows)
    return values.length ? values.reduce((sum, value) => sum + value, 0) / values.length : 0
  },
  /** Each value is rounded first, so that the sum is that of what is shown. */
  sum(path: string, rows: readonly unknown[] | undefined, digits = 0): number {
    const total = numbersAt(path, rows).reduce((sum, value) => sum + (digits ? round(value, digits) : value), 0)
    return digits ? round(total, digits) : total
  },
  /** Of two that are as frequent, the one that was first so often. Nothing if most rows have no value. */
  mostFrequency(path: string, rows: readonly unknown[] | undefined): string | undefined {
    const counts = new Map<unknown, number>()
    let best: unknown = 'N'
    let most = 0
    for (const row of rows ?? []) {
      const value = valueAt(row, path) ?? undefined
      const count = (counts.get(value) ?? 0) + 1
      counts.set(value, count)
      if (count > most) [best, most] = [value, count]
    }
    return best as string | undefined
  },
}

const points = ['N', 'NE', 'E', 'SE', 'S', 'SW', 'W', 'NW'] as const

export function getWindDir(bearing: number | null | undefined): string | undefined {
  if (typeof bearing !== 'number') return undefined
  const turned = bearing < 0 ? (bearing % 360) + 360 : bearing
  return points[Math.floor((turned + 22.5) / 45) % 8]
}
