import type { MultiPolygon, Polygon, Position } from 'geojson'
import { dayOf } from '../../../core/data/dates.ts'
import { metresPerDegree } from '../../../core/data/geometry/ellipsoid.ts'
import { oturf, partsOf } from '../../../core/data/geometry/index.ts'
import { Fields } from '../../../fields/data/fieldRecords.ts'
import { alive } from '../../../fields/data/validity.ts'
import { addUnder } from '../../../platform/data.ts'
import { inTurns } from '../../../platform/server.ts'
import { metresBetween } from '../../data/detection/visits.ts'

export interface Plot {
  id: string
  name: string | undefined
  /** The cadastral area, which is what people call the place. */
  village: string | undefined
  /** Hectares. */
  size: number | undefined
  polygon: Polygon | MultiPolygon
  /** Of each of its parts, which may lie far apart. */
  boxes: readonly Box[]
}
/** West, south, east, north; with the land just beside it. */
type Box = readonly [number, number, number, number]

/** Milliseconds for which a farm's fields are remembered: their outlines are far larger than what is asked of them. */
const REMEMBERED = 60_000
/** Metres by which outlines, and what a unit tells, are off. */
const BESIDE = 10
/** Metres from the yard to a field of the same village. */
const NEAR = 5000

interface Land {
  /** The same plots serve every day: a copy for each would fill the memory. */
  plots: readonly (Plot & { from: Date; to: Date | null | undefined })[]
  days: Map<string, readonly Plot[]>
  until: number
}
const known = new Map<string, Land>()

/** Reads a farm's fields one by one, as all their outlines may take seconds. To be awaited before `landOf`. */
export async function rememberLand(company_id: string | undefined): Promise<void> {
  const now = Date.now()
  for (const [farm, { until }] of known) if (until <= now) known.delete(farm)
  if (!company_id || known.has(company_id)) return
  const plots: Land['plots'][number][] = []
  for await (const { _id } of inTurns(Fields.find({ company_id, ...alive }, { fields: { _id: 1 } }).frozen())) {
    const { name, size, polygon, land_area, valid_from: from, valid_to: to } = Fields.findOne(_id) ?? {}
    if (polygon && from)
      plots.push({
        id: _id,
        name,
        size,
        polygon,
        village: land_area?.district?.KUNAZEV,
        boxes: partsOf(polygon).map(boxOf),
        from,
        to,
      })
  }
  known.set(company_id, { plots, days: new Map(), until: Date.now() + REMEMBERED })
}

/** The fields that a farm had on a day. */
export function landOf(company_id: string | undefined, time: number): readonly Plot[] {
  const land = known.get(company_id ?? '')
  if (!land) return []
  const day = new Date(time)
  const key = dayOf(day)
  const plots = land.days.get(key) ?? land.plots.filter(({ from, to }) => from <= day && (!to || to >= day))
  land.days.set(key, plots)
  return plots
}

function boxOf({ coordinates: [outline = []] }: Polygon): Box {
  let [west, south, east, north] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const [lng = 0, lat = 0] of outline) {
    ;[west, east] = [Math.min(west, lng), Math.max(east, lng)]
    ;[south, north] = [Math.min(south, lat), Math.max(north, lat)]
  }
  const [metresEast, metresNorth] = metresPerDegree(south)
  const [across, up] = [BESIDE / metresEast, BESIDE / metresNorth]
  return [west - across, south - up, east + across, north + up]
}

/** Degrees of latitude, about a kilometre: of many hundred fields a strip of land so high meets a few. */
const STRIP = 0.01
const stripOf = (lat: number) => Math.floor(lat / STRIP)
type Strips = Map<number, { plot: Plot; box: Box }[]>
const strips = new WeakMap<readonly Plot[], Strips>()

function inStrips(plots: readonly Plot[]): Strips {
  const found: Strips = new Map()
  for (const plot of plots)
    for (const box of plot.boxes)
      for (let strip = stripOf(box[1]); strip <= stripOf(box[3]); strip++) addUnder(found, strip, { plot, box })
  return found
}

function plotsAround(plots: readonly Plot[], [lng = 0, lat = 0]: Position): Plot[] {
  let near = strips.get(plots)
  if (!near) strips.set(plots, (near = inStrips(plots)))
  const strip = near.get(stripOf(lat)) ?? []
  return strip
    .filter(({ box: [west, south, east, north] }) => lng >= west && lng <= east && lat >= south && lat <= north)
    .map(({ plot }) => plot)
}

export const plotAt = (plots: readonly Plot[], place: Position): Plot | undefined =>
  plotsAround(plots, place).find(({ polygon }) => oturf.booleanPointInPolygon(place, polygon))

/** The field whose edge is a few metres away. */
export const plotBeside = (plots: readonly Plot[], place: Position): Plot | undefined =>
  plotsAround(plots, place).find(({ polygon }) => metresToEdge(polygon, place) <= BESIDE)

function metresToEdge(land: Polygon | MultiPolygon, [lng = 0, lat = 0]: Position): number {
  const [east, north] = metresPerDegree(lat)
  const flat = ([x = 0, y = 0]: Position) => [(x - lng) * east, (y - lat) * north] as const
  let nearest = Infinity
  for (const { coordinates } of partsOf(land))
    for (const ring of coordinates)
      for (let i = 1; i < ring.length; i++) {
        const [[ax, ay], [bx, by]] = [flat(ring[i - 1]!), flat(ring[i]!)]
        const [dx, dy] = [bx - ax, by - ay]
        const share = Math.min(1, Math.max(0, -(ax * dx + ay * dy) / (dx * dx + dy * dy || 1)))
        nearest = Math.min(nearest, Math.hypot(ax + share * dx, ay + share * dy))
      }
  return nearest
}

/** What people would call a place: the field, which has an id, or the village. */
export function calledPlace(plots: readonly Plot[], place: Position): { _id?: string; name: string } | undefined {
  const field = plotAt(plots, place)
  if (field?.name) return { _id: field.id, name: field.name }
  let nearest: { village: string; away: number } | undefined
  for (const { village, boxes } of plots)
    for (const [west, south, east, north] of boxes) {
      const away = metresBetween(place, [(west + east) / 2, (south + north) / 2])
      if (village && away < (nearest?.away ?? NEAR)) nearest = { village, away }
    }
  return nearest && { name: nearest.village }
}
