import { currentCaller, securityQueryWrapper, type Selector } from '../../platform/data.ts'

/** Fields and crops hold from the first instant to the last, both included; without a last one they hold for ever. */
export const validAt = (instant: Date) => overlapping(instant, instant)

/** What holds at some instant of the range; without an end the range is open too. */
export const overlapping = (from: Date, to?: Date | null) => ({
  ...(to && { valid_from: { $lte: to } }),
  $or: [{ valid_to: null }, { valid_to: { $gte: from } }],
})

export const alive = { archived: null } as const

/** A farm's land on a day: what lists, map, divisions, statistics and reports mean by its fields. */
export const currentLand = (day = new Date(), userId = currentCaller().userId): Selector => landDuring(day, day, userId)

/** The land that a farm had at some time of the range: of a season, a field that was divided in it and its parts. */
export const landDuring = (from: Date, to?: Date, userId = currentCaller().userId): Selector =>
  securityQueryWrapper({ ...alive, ...overlapping(from, to) }, userId)
