import { Failure } from '../../methods/failure.ts'

/** What has come at once, message by message, and place by place where a phone sends many in one. */
export const messagesOf = (body: unknown): unknown[] => (Array.isArray(body) ? body : [body]).flatMap(placeByPlace)

/**
 * Of what stands beside the places each gets the phone's name alone: all of it with each of thousands would fill the memory.
 * A station tells where it stands, in whatever way: its message is of one moment.
 */
function placeByPlace(message: unknown): unknown[] {
  const { device_id, station, channels, location } = Object(message) as Record<string, unknown>
  if (!Array.isArray(location) || (station ?? channels) !== undefined) return [message]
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
