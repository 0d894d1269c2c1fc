import { between, type TrackRecord } from './records.ts'

const longestDelay = 600_000
const minute = 60_000
const silence = 20_000
/** Degrees of latitude and longitude that no machine crosses within a minute. */
const jump = { lat: 0.015, lng: 0.03 }

/** Whether a record can be trusted, given the one before it; a first record has only its own times to be judged by. */
export function hasValidGPSCoords(record?: TrackRecord | null, previous?: TrackRecord | null): boolean {
  if (!record) return false
  if (Math.abs(between(record.logger_date, record.local_date)) > longestDelay) return false
  if (!previous || !(Math.abs(between(previous.local_date, record.local_date)) < minute)) return true
  return Math.abs(record.lat - previous.lat) <= jump.lat && Math.abs(record.lng - previous.lng) <= jump.lng
}

export function filterMalformerCoords<T extends TrackRecord>(records: readonly T[]): T[] {
  return records.filter((record, i) => i === 0 || hasValidGPSCoords(record, records[i - 1]))
}

/** What lies in the country and around it: a tracker without a fix reports 0° or worse. */
export function filterTrack<T extends TrackRecord>(records: readonly T[]): T[] {
  return records.filter(({ lat, lng }) => lat > 46 && lat < 53 && lng > 11 && lng < 23)
}

/**
 * Separate drives: a tracker that was silent has been switched off in between. `isSilent` judges the pause before the record
 * of that place; the usual tracker reports more often than every 20 seconds.
 */
export function cutToTracks<T extends TrackRecord>(
  records: readonly T[],
  isSilent: (pause: number, place: number) => boolean = pause => pause > silence,
): T[][] {
  const tracks: T[][] = []
  records.forEach((record, i) => {
    const track = tracks.at(-1)
    if (!track || isSilent(between(records[i - 1]?.logger_date, record.logger_date), i)) tracks.push([record])
    else track.push(record)
  })
  return tracks
}
