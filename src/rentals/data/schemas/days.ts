import { date } from '../../../platform/data.ts'

const [FIRST, LAST] = [new Date('1900-01-01'), new Date('2199-12-31T23:59:59.999Z')]

/** Any other year is a slip of the pen, and rent due each month since the year 202 would be counted through for each list. */
export const dayOfLease = () => date().min(FIRST).max(LAST)
export const isDayOfLease = (day: Date): boolean => day >= FIRST && day <= LAST
