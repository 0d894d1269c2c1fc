import { isMissing, momentOf, numberOf, type Told } from '../../../platform/server.ts'
import type { Report } from './receive.ts'

// Units and phones speak in two ways: in parameters, as they stand in an address or a form, and in JSON. Both say one
// moment at a time. What can't be right is left out and named; what nobody here asks for is passed over.

export interface Heard {
  report: Omit<Report, 'unit' | 'speed'> | undefined
  id: string | undefined
  /** As it was told, with the km/h that stand for one of it where the form of the message says so. */
  speed: { value: number; unit?: number } | undefined
  refused: string[]
}

const M_PER_S = 3.6
/** Metres. What the masts of a mobile network tell is no place on a field. */
const VAGUE = 100

const textOf = (told: unknown) => (typeof told === 'string' || typeof told === 'number' ? String(told).trim() : '')

/** A number, unless it is missing. One that isn't within these bounds is named. */
function within(told: unknown, [least, most]: readonly [number, number], name: string, refused: string[]) {
  if (isMissing(told)) return undefined
  const value = numberOf(told)
  if (value >= least && value <= most) return value
  refused.push(name)
  return undefined
}

/** `speedUnit` are the km/h that stand for one of a speed, where the form of the message says so. */
function heard(told: Told, speedUnit?: number): Heard {
  const refused: string[] = []
  const [latitude, longitude] = textOf(told.location).split(',')
  const lat = within(told.lat ?? latitude, [-90, 90], 'lat', refused)
  const lng = within(told.lon ?? longitude, [-180, 180], 'lon', refused)
  const speed = within(told.speed, [0, 400], 'speed', refused)
  const alt = within(told.altitude, [-500, 9000], 'altitude', refused)
  const time = momentOf(told.timestamp)
  // no machine gets far in a second, and very many places of one hour would hold up everybody
  time?.setUTCMilliseconds(0)
  if (!time) refused.push('timestamp')
  const hasFix = !/^(false|0)$/i.test(textOf(told.valid)) && !(numberOf(told.accuracy) > VAGUE)
  // without a fix some tell the point where the equator meets the first meridian
  const isPlaced = hasFix && lat !== undefined && lng !== undefined && (lat !== 0 || lng !== 0)
  const id = textOf(told.id ?? told.deviceid)
  const isNamed = !!id && id.length <= 100
  if (!isNamed) refused.push('id')
  return {
    id: isNamed ? id : undefined,
    report: time && { time, ...(isPlaced && { lat, lng }), ...(alt !== undefined && { alt }) },
    speed: speed === undefined ? undefined : { value: speed, ...(speedUnit && { unit: speedUnit }) },
    refused,
  }
}

export const inParameters = (told: Told): Heard => heard(told)

interface Json {
  device_id?: unknown
  location?: { timestamp?: unknown; coords?: Told }
}

/** The phone's name may stand in the address instead. */
export function inJson({ device_id, location }: Json, { id, deviceid }: Told): Heard {
  const { latitude, longitude, speed, altitude, accuracy } = Object(location?.coords) as Told
  const hasPlace = latitude !== undefined && longitude !== undefined
  const named = { id: device_id ?? id, deviceid, timestamp: location?.timestamp }
  const told = { ...named, lat: latitude, lon: longitude, altitude, accuracy }
  // −1 stands for what isn't known
  const said = heard({ ...told, ...(speed !== -1 && { speed }) }, M_PER_S)
  // some write the place in a way that is not read here
  return hasPlace ? said : { ...said, refused: [...said.refused, 'lat', 'lon'] }
}
