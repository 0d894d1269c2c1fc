/** How far the running update of the farm's land has come; it stands in the user's profile while it runs. */
export interface Counters {
  title?: string | null | undefined
  landAreasToUpdate?: number | undefined
  landAreasUpdated?: number | undefined
  resetDate?: Date | undefined
  lastIncDate?: Date | undefined
}

/** Minutes without progress after which an update counts as stuck. */
export const STUCK_TIME_MIN = 10

/** Percent, 0 when no update runs. */
export function countEagriUpdateProgress(counters: Counters | undefined): number {
  const { landAreasToUpdate: all = 0, landAreasUpdated: done = 0 } = counters ?? {}
  return all > 0 ? Math.min(100, (100 * done) / all) : 0
}

export function isUpdateStuck(counters: Counters | undefined, now = Date.now()): boolean {
  const last = counters?.lastIncDate ?? counters?.resetDate
  return last !== undefined && now - last.getTime() > STUCK_TIME_MIN * 60_000
}
