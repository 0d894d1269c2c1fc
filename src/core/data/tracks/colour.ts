import type { TrackRecord } from './records.ts'

/** From this speed in km/h a track has this colour; machines keep them in ascending order. */
export type SpeedCategory = { speed: number | string; color?: string }

const white = '#ffffff'

/**
 * Cuts tracks where the speed changes its category. The record where it changes ends one segment and begins the next,
 * so that the drawn line has no gaps.
 */
export function colorTracksBySpeed<T extends TrackRecord>(
  tracks: readonly (readonly T[])[],
  categories: readonly SpeedCategory[] = [{ speed: 0, color: white }],
): (T & { color: string })[][] {
  return tracks.filter(track => track.length > 1).flatMap(track => segments(track, categories))
}

function segments<T extends TrackRecord>(track: readonly T[], categories: readonly SpeedCategory[]) {
  let current = categoryOf(track[0]?.speed, categories)
  let segment: (T & { color: string })[] = []
  const found = [segment]
  for (const record of track) {
    segment.push({ ...record, color: current?.color || white })
    const own = categoryOf(record.speed, categories)
    if (own === current) continue
    current = own
    segment = [{ ...record, color: own?.color || white }]
    found.push(segment)
  }
  return found
}

/** None at or below the first threshold: a standing machine is drawn white. */
function categoryOf(speed = 0, categories: readonly SpeedCategory[]): SpeedCategory | undefined {
  const above = categories.findIndex(category => Number(category.speed) >= speed)
  return above < 0 ? categories.at(-1) : categories[above - 1]
}
