import { dailyShare } from '../../accounts/server/throttle.ts'

/**
 * Of a kind. Whoever reports by an id that nobody knows has it from then on, so no farm may go through all that could be;
 * one that has just come here brings all its devices.
 */
const MOST_IN_DAY = 100
const mayAdd = dailyShare(MOST_IN_DAY)

/** Counts an id that becomes the farm's, unless it has had its share of the day. */
export const mayAddDevice = (farm: string, kind: 'station' | 'unit'): boolean => mayAdd(`${farm} ${kind}`)
