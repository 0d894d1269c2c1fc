import type { MultiPolygon, Polygon, Position } from 'geojson'
import { dayOf } from '../../../core/data/dates.ts'
import { oturf, partsOf } from '../../../core/data/geometry/index.ts'
import { Fields } from '../../../fields/data/fieldRecords.ts'
import { alive, validAt } from '../../../fields/data/validity.ts'
import { metresBetween } from '../../data/detection/visits.ts'

export interface Plot {
  id: string
  name: string | undefined
  /** The cadastral area, which is what people call the place. */
  village: string | undefined
  /** Hectares. */
  size: number | undefined
  polygon: Polygon | MultiPolygon
  /** West, south, east, north. */
  box: readonly [number, number, number, number]
}

/** Milliseconds for which a farm's fields are remembered: their outlines are far larger than what is asked of them. */
const REMEMBERED = 60_000
/** Metres from the yard to a field of the same village. */
const NEAR = 5000

const known = new Map<string, { plots: readonly Plot[]; until: number }>()

/** The fields that a farm had on a day. */
export function landOf(company_id: string | undefined, time: number): readonly Plot[] {
  if (!company_id) return []
  const day = new Date(time)
  const key = `${company_id} ${dayOf(day)}`
  const now = Date.now()
  const found = known.get(key)
  if (found && found.until > now) return found.plots
  for (const [other, { until }] of known) if (until <= now) known.delete(other)
  const plots = Fields.find({ company_id, ...alive, ...validAt(day) })
    .frozen()
    .flatMap(({ _id, name, size, polygon, land_area }) =>
      polygon ? [{ id: _id, name, size, polygon, village: land_area?.district?.KUNAZEV, box: boxOf(polygon) }] : [],
    )
  known.set(key, { plots, until: now + REMEMBERED })
  return plots
}

function boxOf(land: Polygon | MultiPolygon): Plot['box'] {
  let [west, south, east, north] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const { coordinates } of partsOf(land))
    for (const [lng = 0, lat = 0] of coordinates[0] ?? []) {
      ;[west, east] = [Math.min(west, lng), Math.max(east, lng)]
      ;[south, north] = [Math.min(south, lat), Math.max(north, lat)]
    }
  return [west, south, east, north]
}

export const plotAt = (plots: readonly Plot[], place: Position): Plot | undefined =>
  plots.find(({ box: [west, south, east, north], polygon }) => {
    const [lng = 0, lat = 0] = place
    if (lng < west || lng > east || lat < south || lat > north) return false
    return oturf.booleanPointInPolygon(place, polygon)
  })

/** What people would call a place: the field, or the village. */
export function placeName(plots: readonly Plot[], place: Position): string | undefined {
  const field = plotAt(plots, place)
  if (field?.name) return field.name
  let nearest: { village: string; away: number } | undefined
  for (const { village, box } of plots) {
    const away = metresBetween(place, [(box[0] + box[2]) / 2, (box[1] + box[3]) / 2])
    if (village && away < (nearest?.away ?? NEAR)) nearest = { village, away }
  }
  return nearest?.village
}
