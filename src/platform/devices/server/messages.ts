import { Failure } from '../../methods/failure.ts'

/**
 * What has come at once, message by message: as a list, or as one message of a phone with a list of places. Of what stands
 * beside the places each gets the phone's name alone: all of it with each of thousands would fill the memory.
 */
export function messagesOf(body: unknown): unknown[] {
  if (Array.isArray(body)) return body
  const { device_id, location } = Object(body) as { device_id?: unknown; location?: unknown }
  if (device_id === undefined || !Array.isArray(location)) return [body]
  if (isLong(device_id, LONGEST_NAME)) return [undefined]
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
const LONGEST_MESSAGE = 100_000
const LONGEST_NAME = 200

function isLong(told: unknown, most: number): boolean {
  try {
    return JSON.stringify(told).length > most
  } catch {
    // lists within lists, deeper than can be written
    return true
  }
}

export const readMessages = (body: Uint8Array): unknown[] =>
  messagesOf(readJson(new TextDecoder().decode(body))).map(message =>
    isLong(message, LONGEST_MESSAGE) ? undefined : message,
  )
