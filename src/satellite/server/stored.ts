import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { crc32 } from 'node:zlib'
import type { Day } from '../../core/data/dates.ts'
import { Failure } from '../../platform/data.ts'
import { settings } from '../../platform/server.ts'
import { boxOf } from '../data/box.ts'
import type { Drawn } from './addresses.ts'
import { type Colour, colourOf } from './colours.ts'
import { BANDS, bandOf, type Kind, kindOf } from './kinds.ts'
import { readPng } from './png.ts'
import { theSatellite } from './service.ts'
import { type Survey, surveyOf } from './survey.ts'
import type { Value } from './zones.ts'

/** Tells outlines apart: a picture fits only the one that it was made for. */
export function markOf(outline: Drawn['polygon']): string {
  const mark = marks.get(outline) ?? crc32(JSON.stringify(outline)).toString(36)
  marks.set(outline, mark)
  return mark
}
const marks = new WeakMap<Drawn['polygon'], string>()

/**
 * All that is known of a field from above lies in one folder for each outline that it has had: its clear days, and their
 * pictures, which never change. What was invented lies apart, so that it can't pass for real one day.
 */
const folderOf = ({ _id, polygon }: Drawn) =>
  join(
    settings.dataDir,
    'satellite',
    theSatellite.source() === 'sample' ? 'sample' : 'sentinel-2',
    `${_id}-${markOf(polygon)}`,
  )

function filesOf(field: Drawn): string[] {
  try {
    return readdirSync(folderOf(field))
  } catch {
    return [] // nobody has looked at it yet
  }
}

/** Never half a file: what breaks off leaves the place empty. */
function keep(field: Drawn, name: string, data: Buffer | string): void {
  const folder = folderOf(field)
  mkdirSync(folder, { recursive: true })
  const coming = join(folder, `coming-${name}`)
  writeFileSync(coming, data, { flush: true })
  renameSync(coming, join(folder, name))
}

export interface KnownDays {
  /** When the service was asked last. */
  asked: Date
  /** The oldest first. */
  days: Day[]
  /** Those of which the service couldn't tell yet. */
  open?: Day[]
}
const DAYS = 'days.json'

/** A damaged list counts as none, so that the service is asked anew. */
export function knownDays(field: Drawn): KnownDays | undefined {
  if (!filesOf(field).includes(DAYS)) return undefined
  try {
    const known = JSON.parse(readFileSync(join(folderOf(field), DAYS), 'utf8')) as KnownDays
    const asked = new Date(known.asked)
    return Array.isArray(known.days) && asked.getTime() ? { ...known, asked } : undefined
  } catch (error) {
    console.warn(`The clear days of field ${field._id} are asked for anew:`, error)
    return undefined
  }
}
export const keepDays = (field: Drawn, known: KnownDays): void => keep(field, DAYS, JSON.stringify(known))

const nameOf = (day: Day, kind: Kind) => `${day}_${kind}.png`

/** Tells whether the field is to be seen; a picture without it isn't kept. Fails if this is no whole picture. */
export function keepPicture(field: Drawn, day: Day, kind: Kind, file: Buffer): boolean {
  const picture = readPng(file)
  if (picture.bands < BANDS[kind].length) throw new Error(`A picture of ${kind} lacks some of them`)
  const survey = surveyOf(field.polygon, picture)
  if (!survey.known) return false
  keep(field, nameOf(day, kind), file)
  remember(join(folderOf(field), nameOf(day, kind)), survey)
  return true
}

/** Days whose picture is here, the oldest first. */
export const picturedDays = (field: Drawn, kind: Kind): Day[] =>
  filesOf(field)
    .filter(name => name.endsWith(nameOf('', kind)) && !name.startsWith('coming'))
    .map(name => name.slice(0, 10))
    .sort()

const surveys = new Map<string, Survey>()
const mostSurveys = 5000
function remember(file: string, survey: Survey): void {
  if (surveys.size >= mostSurveys) surveys.delete(surveys.keys().next().value!)
  surveys.set(file, survey)
}

/** What a stored picture tells of the field; it never changes. */
export function surveyed(field: Drawn, day: Day, kind: Kind): Survey {
  const file = join(folderOf(field), nameOf(day, kind))
  const known = surveys.get(file)
  if (known) return known
  let survey: Survey
  try {
    survey = surveyOf(field.polygon, readPng(readFileSync(file)))
  } catch (error) {
    console.warn(`A damaged picture of field ${field._id} is asked for anew:`, error)
    rmSync(file, { force: true })
    return { known: 0, means: BANDS[kind].map(() => 0) }
  }
  remember(file, survey)
  return survey
}

/** The bytes of a stored picture at a place within the field's box. */
function bytesOf(field: Drawn, day: Day, kind: Kind): (longitude: number, latitude: number) => Uint8Array {
  if (!picturedDays(field, kind).includes(day)) throw new Failure(404, 'satellite.notHere')
  const { width, height, bands, pixels } = readPng(readFileSync(join(folderOf(field), nameOf(day, kind))))
  const { north, south, east, west } = boxOf(field.polygon)
  const within = (share: number, size: number) => Math.min(size - 1, Math.max(0, Math.floor(share * size)))
  return (longitude, latitude) => {
    const x = within((longitude - west) / (east - west), width)
    const y = within((north - latitude) / (north - south), height)
    const at = (y * width + x) * bands
    return pixels.subarray(at, at + bands)
  }
}

/** An index from 0 to 1 of what is shown; nothing under a cloud. */
export function valuesOf(field: Drawn, day: Day, layer: string): Value {
  const kind = kindOf(layer)
  const bytesAt = bytesOf(field, day, kind)
  const band = bandOf(layer, kind)
  return (longitude, latitude) => {
    const byte = bytesAt(longitude, latitude)[band]
    return byte ? (byte - 1) / 254 : undefined
  }
}

/**
 * How places do over several days, compared with one another. Each day is measured by its own mean: a place that was under a
 * cloud on a good day would otherwise seem poor.
 */
export function valuesOver(field: Drawn, days: readonly Day[], layer: string): Value {
  if (days.length === 1) return valuesOf(field, days[0]!, layer)
  const kind = kindOf(layer)
  const band = bandOf(layer, kind)
  const all = days.map(day => ({ bytesAt: bytesOf(field, day, kind), usual: surveyed(field, day, kind).means[band]! }))
  return (longitude, latitude) => {
    let [total, known] = [0, 0]
    for (const { bytesAt, usual } of all) {
      const byte = bytesAt(longitude, latitude)[band]
      if (!byte) continue
      total += byte - usual
      known++
    }
    return known ? total / known : undefined
  }
}

/** What a layer looks like; a photograph shows its clouds. */
export function coloursOf(
  field: Drawn,
  day: Day,
  layer: string,
): (longitude: number, latitude: number) => Colour | undefined {
  if (layer === 'RGB') {
    const bytesAt = bytesOf(field, day, 'photo')
    return (longitude, latitude) => {
      const [red = 0, green = 0, blue = 0, opacity] = bytesAt(longitude, latitude)
      return opacity === 0 ? undefined : [red, green, blue]
    }
  }
  const valueAt = valuesOf(field, day, layer)
  return (longitude, latitude) => {
    const value = valueAt(longitude, latitude)
    return value === undefined ? undefined : colourOf(layer, value)
  }
}
