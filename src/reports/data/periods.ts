import { type Day, dayOf } from '../../core/data/dates.ts'
import { ALWAYS, type Harvest } from '../../crops/data/harvests.ts'

/** Days are compared as texts, and a year of five digits, which is soon typed, would stand before all others. */
const withinAlways = (instant: Date): Day => {
  if (instant < new Date(ALWAYS.from)) return ALWAYS.from
  return instant > new Date(ALWAYS.to) ? ALWAYS.to : dayOf(instant)
}

/** The days that are asked for; without an end it is open there. */
export const periodOf = ({ from, to }: { from?: Date | undefined; to?: Date | undefined }): Harvest => ({
  from: from ? withinAlways(from) : ALWAYS.from,
  to: to ? withinAlways(to) : ALWAYS.to,
})

/** A period that has no end yet ends today: nothing later has been harvested. */
export const untilToday = ({ from, to }: Harvest, today = dayOf(new Date())): Harvest => ({
  from,
  to: to < today ? to : today,
})
