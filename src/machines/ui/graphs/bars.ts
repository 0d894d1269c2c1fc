import { round } from '../../../core/data/numbers.ts'
import type { GraphRow } from './graphRows.ts'
import { type GraphTab, TABS } from './tabs.ts'

const DRIVES = 'transport'
/** All work but driving, where only these two are told apart. */
export const OTHER_WORK = 'other work'
/** Where nobody did anything, the axis has a length all the same: the hours of a month. */
const MONTH = 744

export interface Segment {
  /** Kind of the work. */
  type: string
  /** Hectares, hours or metres. */
  value: number
  minutes: number
}
export interface Bar {
  row: GraphRow
  segments: Segment[]
  total: number
}

const minutesOf = (milliseconds: number) => round(milliseconds / 60_000)
const hoursOf = (minutes: number) => round(minutes / 60, 2)

/** What each machine did, those that stood still too, and the kinds of work in the order in which they are met. */
export function barsOf(rows: readonly GraphRow[], tab: GraphTab, showTransports: boolean) {
  const isDriving = tab === TABS.ACTIVITIES_TRANSPORT
  const types = new Set<string>()

  const bars = rows.map((row): Bar => {
    const sums = new Map<string, { duration: number; area: number; distance: number }>()
    for (const [code, { totalDuration, totalCoveredArea, totalDistance }] of Object.entries(row.statistics ?? {})) {
      if (code === DRIVES && !isDriving && !showTransports) continue
      const type = isDriving && code !== DRIVES ? OTHER_WORK : code
      const sum = sums.get(type) ?? { duration: 0, area: 0, distance: 0 }
      sums.set(type, {
        duration: sum.duration + totalDuration,
        area: sum.area + totalCoveredArea,
        distance: sum.distance + totalDistance,
      })
      types.add(type)
    }
    const segments = [...sums].map(([type, { duration, area, distance }]): Segment => {
      const minutes = minutesOf(duration)
      const value =
        tab === TABS.ACTIVITIES_IN_HECTARES ? area : tab === TABS.ACTIVITIES_DISTANCE ? distance : hoursOf(minutes)
      return { type, value, minutes }
    })
    return { row, segments, total: segments.reduce((sum, { value }) => sum + value, 0) }
  })

  // each bar has its parts in the order of the legend
  const order = [...types]
  for (const { segments } of bars) segments.sort((one, other) => order.indexOf(one.type) - order.indexOf(other.type))
  return { bars, types: order, most: Math.max(0, ...bars.map(({ total }) => total)) || MONTH }
}

/** Round numbers from 0 up to the longest bar. */
export function marksUpTo(most: number, count: number): number[] {
  const power = 10 ** Math.floor(Math.log10(most / count))
  const step = [1, 2, 5, 10].map(times => times * power).find(step => Math.floor(most / step) <= count)!
  return Array.from({ length: Math.floor(most / step) + 1 }, (_, i) => round(i * step, 6))
}
