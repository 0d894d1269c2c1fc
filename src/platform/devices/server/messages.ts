import { Failure } from '../../methods/failure.ts'

/** What has come at once, message by message: as a list, or as one message with a list of places. */
export function messagesOf(body: unknown): unknown[] {
  if (Array.isArray(body)) return body
  const { location, ...told } = Object(body) as { location?: unknown }
  return Array.isArray(location) ? location.map(place => ({ ...told, location: Object(place) as object })) : [body]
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

function isLong(message: unknown): boolean {
  try {
    return JSON.stringify(message).length > LONGEST_MESSAGE
  } catch {
    // lists within lists, deeper than can be written
    return true
  }
}

export const readMessages = (body: Uint8Array): unknown[] =>
  messagesOf(readJson(new TextDecoder().decode(body))).map(message => (isLong(message) ? undefined : message))
