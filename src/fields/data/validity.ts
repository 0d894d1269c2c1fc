import type { Selector } from '../../platform/data.ts'

/** Fields and crops hold from the first instant to the last, both included; without a last one they hold for ever. */
export const validAt = (instant: Date) => overlapping(instant, instant)

/** What holds at some instant of the range. */
export const overlapping = (from: Date, to: Date) => ({
  valid_from: { $lte: to },
  $or: [{ valid_to: null }, { valid_to: { $gte: from } }],
})

export const alive = { archived: null } as const

/** Both conditions, also where both are choices between several. */
export const both = (one: Selector, other: Selector): Selector => ({ $and: [one, other] })
