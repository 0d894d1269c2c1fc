import { dayOf, startOfDay } from '../../core/data/dates.ts'
import { formatHour } from '../../core/data/formatting.ts'
import type { Doc } from '../../platform/data.ts'
import { toLocalTime } from '../../widgets/data/clock.ts'
import { type GuardSchema, hasHours } from './schemas/machines.ts'

type GuardWindow = Doc<typeof GuardSchema>['items'][number]

/** A window as the farmer set it: his hours and his weekdays, in winter as in summer. */
export interface ActiveWindow {
  from: string
  to: string
  /** Names this window on this night: what is counted under it begins anew with the next. */
  key: string
  /** When it began today; the part after midnight begins with the day. */
  began: Date
}

/**
 * The window, if it is open at this moment. One that runs over midnight belongs to the weekday on which it begins; its
 * part after midnight counts by itself.
 */
export function activeWindow(window: GuardWindow, now: Date): ActiveWindow | undefined {
  const from = toLocalTime(window.from ?? '', window.created)
  const to = toLocalTime(window.to ?? '', window.created)
  if (!from || !to) return undefined
  const time = formatHour(now)
  const today = now.getDay()
  const isOn = (day: number) => window.days.includes((day + 7) % 7)
  const opened = (begins: string, ends: string): ActiveWindow => {
    const began = startOfDay(now)
    began.setHours(Number(begins.slice(0, 2)), Number(begins.slice(3)))
    return { from, to, key: `${from <= to}_${begins}-${ends}_${dayOf(now)}`, began }
  }
  if (from <= to) return from <= time && time <= to && isOn(today) ? opened(from, to) : undefined
  if (from <= time && isOn(today)) return opened(from, '23:59')
  return time <= to && isOn(today - 1) ? opened('00:00', to) : undefined
}

/** When a machine is guarded, by the farmer's clock: "20:00–5:00". Nothing for a guard that is off. */
export function guardedHours(guard: Doc<typeof GuardSchema> | undefined): string[] {
  const told = (time = '', created: Date) => toLocalTime(time, created)?.replace(/^0/, '')
  const windows = guard?.active ? guard.items.filter(hasHours) : []
  return windows.map(({ from, to, created }) => `${told(from, created)}–${told(to, created)}`)
}
