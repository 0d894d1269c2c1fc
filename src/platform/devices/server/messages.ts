import { Failure } from '../../methods/failure.ts'

/**
 * The messages of a body, before anybody reads their format. Only a phone's kept places, a list in its `location`, are parted
 * here into a message each.
 */
export const messagesOf = (body: unknown): unknown[] => (Array.isArray(body) ? body : [body]).flatMap(partKeptPlaces)

/**
 * A phone that was without a signal sends `{ device_id, location: [{ timestamp, coords }, …] }`. Each place gets the phone's name
 * and loses all else that stands beside the list: copied to thousands of places, it would fill the memory. A message of any other
 * form passes as it is, also a station's, which may write its own place as a list. A new format that has a list in `location`
 * must be let through here.
 */
function partKeptPlaces(message: unknown): unknown[] {
  const { device_id, station, channels, location } = Object(message) as Record<string, unknown>
  const isStation = (station ?? channels) !== undefined
  if (!Array.isArray(location) || isStation) return [message]
  if (isLong({ device_id }, LONGEST_NAME)) return [undefined]
  return location.map(place => ({ device_id, location: Object(place) as object }))
}

export function readJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new Failure(400, 'common.badArguments')
  }
}

/** Signs. Nobody has so much to say of one moment, and whoever heard it out would hold up everybody. */
export const LONGEST_MESSAGE = 100_000
const LONGEST_NAME = 200

function isLong(told: unknown, most: number): boolean {
  try {
    return JSON.stringify(told).length > most
  } catch {
    // lists within lists, deeper than can be written
    return true
  }
}

/** With nothing in place of a message that is too long. */
export const readMessages = (body: Uint8Array): unknown[] =>
  messagesOf(readJson(new TextDecoder().decode(body))).map(message =>
    isLong(message, LONGEST_MESSAGE) ? undefined : message,
  )
