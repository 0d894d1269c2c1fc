/** What a machine's tracker reports of one moment. */
export type TrackRecord = {
  lat: number
  lng: number
  /** km/h */
  speed?: number
  /** The tracker's own time of the fix. */
  logger_date?: Date | number
  /** When the record was received. */
  local_date?: Date | number
}

/** Milliseconds from one instant to another; no number when one is missing. */
export const between = (from?: Date | number, to?: Date | number) => Number(to) - Number(from)
