import { addDays, dayOf, daysBetween, endOfDay, startOfDay, toDate, type DateLike } from '../../core/data/dates.ts'
import { getDateByPresetDate } from './presets.ts'

/** The part of a list's filters that says from when to when. */
export interface Period {
  /** A named period, or "custom" for one set by hand. */
  presetDate: string
  dateFrom?: DateLike
  dateTo?: DateLike
}

export function withPreset<Filter extends Period>(filter: Filter, presetDate: string): Filter {
  return { ...filter, presetDate, ...(presetDate === 'custom' ? {} : getDateByPresetDate(presetDate)) }
}

/** A new first day. The last day of a period that is in order moves along, so its length stays. */
export function withStart<Filter extends Period>(filter: Filter, picked: DateLike): Filter {
  const from = toDate(filter.dateFrom)
  const to = toDate(filter.dateTo)
  const start = picked ? startOfDay(dayOf(picked)) : null
  const moves = start && from && to && from.getTime() - to.getTime() < 86_400_000
  const dateTo = moves ? endOfDay(addDays(to, daysBetween(from, start))) : filter.dateTo
  return { ...filter, presetDate: 'custom', dateFrom: start, dateTo }
}

/** The same where a list's sums hang on both days: the last one stays, unless the first would come after it. */
export function withStartAlone<Filter extends Period>(filter: Filter, picked: DateLike): Filter {
  const moved = withStart(filter, picked)
  const [from, to] = [toDate(moved.dateFrom), toDate(filter.dateTo)]
  return from && to && from <= to ? { ...moved, dateTo: filter.dateTo } : moved
}

/** A new last day, which counts up to its last moment. A first day after it would leave nothing to be found. */
export function withEnd<Filter extends Period>(filter: Filter, picked: DateLike): Filter {
  const end = picked ? endOfDay(dayOf(picked)) : null
  const from = toDate(filter.dateFrom)
  const isPassed = end && from && from > end
  return { ...filter, presetDate: 'custom', dateTo: end, ...(isPassed && { dateFrom: startOfDay(dayOf(end)) }) }
}
