import { mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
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
import type { Value } from './zones.ts'

/** Tells outlines apart: a picture fits only the one that it was made for. */
export const markOf = (outline: Drawn['polygon']): string => crc32(JSON.stringify(outline)).toString(36)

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
  writeFileSync(coming, data)
  renameSync(coming, join(folder, name))
}

export interface KnownDays {
  /** When the service was asked last. */
  asked: Date
  /** The oldest first. */
  days: Day[]
}
const DAYS = 'days.json'

export function knownDays(field: Drawn): KnownDays | undefined {
  if (!filesOf(field).includes(DAYS)) return undefined
  const { asked, days } = JSON.parse(readFileSync(join(folderOf(field), DAYS), 'utf8')) as {
    asked: string
    days: Day[]
  }
  return { asked: new Date(asked), days }
}
export const keepDays = (field: Drawn, known: KnownDays): void => keep(field, DAYS, JSON.stringify(known))

const nameOf = (day: Day, kind: Kind) => `${day}_${kind}.png`

/** Fails, and keeps nothing, if this is no whole picture. */
export function keepPicture(field: Drawn, day: Day, kind: Kind, file: Buffer): void {
  if (readPng(file).bands < BANDS[kind].length) throw new Error(`A picture of ${kind} lacks some of them`)
  keep(field, nameOf(day, kind), file)
}

/** Days whose picture is here, the oldest first. */
export const picturedDays = (field: Drawn, kind: Kind): Day[] =>
  filesOf(field)
    .filter(name => name.endsWith(nameOf('', kind)) && !name.startsWith('coming'))
    .map(name => name.slice(0, 10))
    .sort()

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
