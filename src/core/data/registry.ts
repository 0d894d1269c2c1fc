import { dayOf } from './dates.ts'

/** The land registry gives a single record where there is one, and a list where there are several. */
export type OneOrMany<T> = T | readonly T[] | null | undefined

export function asList<T>(records: OneOrMany<T>): readonly T[] {
  if (records === null || records === undefined) return []
  return Array.isArray(records) ? (records as readonly T[]) : [records as T]
}

/** First and last day as "yyyy-MM-dd"; no end, or one in the year 3000, means that the record still holds. */
export interface Dated {
  PLATNOSTOD?: string | null
  PLATNOSTDO?: string | null
}

const FOREVER = '3000-01-01'
export const isOpenEnd = (end: unknown): boolean => !end || end === FOREVER

/** Days are compared as the texts they are: as instants, a day would begin an hour or two off. */
export function validOn(record: Dated, day: Date | string): boolean {
  const asked = dayOf(day)
  return dayOf(record.PLATNOSTOD) <= asked && (!record.PLATNOSTDO || dayOf(record.PLATNOSTDO) >= asked)
}

/** How much of a land block a record covers. */
export interface Overlapping {
  VYMPREKRYV?: string | number | null
}

/** The record that covers most; of equals the first. */
export function largest<T extends Overlapping>(records: readonly T[]): T | undefined {
  const size = (record: T) => Number(record.VYMPREKRYV) || 0
  return records.reduce<T | undefined>((best, next) => (best && size(best) >= size(next) ? best : next), undefined)
}
