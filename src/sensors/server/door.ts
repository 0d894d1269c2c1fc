import { door, momentOf } from '../../platform/server.ts'
import { measuredOf, type Reading, type Refused } from '../data/reported.ts'
import { learnChannels, receiveAll, type Said } from './receive.ts'
import { mayReport } from './sensors.ts'

// A message holds all channels of one moment:
//
//     { "station": "AB12", "time": "2026-05-04T06:12:30Z",
//       "channels": [{ "channel": "temp1", "value": 3.2, "unit": "°C" }, { "channel": "windSpeed", "value": 4, "unit": "m/s" }] }
//
// A station that was out of reach sends a list of them. The answer names what could not be taken.

/** More of them would keep everybody else waiting. */
const MOST = 1000

interface Sent {
  station?: unknown
  time?: unknown
  channels?: unknown
}
type Fault = Refused & { index: number }

door('POST', '/api/measurements', async (farm, { body }, reply) => {
  if (!body || typeof body !== 'object') return reply.code(400).send({ error: 400, reason: 'common.badArguments' })
  const sent = [body].flat() as unknown[]
  if (sent.length > MOST) return reply.code(413).send({ error: 413, reason: 'common.badArguments' })

  const taken = new Map<string, Said[]>()
  const refused: Fault[] = []
  let isOthers = false
  for (const [index, each] of sent.entries()) {
    const { station, time, channels } = Object(each) as Sent
    const address = typeof station === 'string' && /^[\w-]{1,100}$/.test(station) ? station : undefined
    const date = momentOf(time)
    const { measured, refused: wrong } = measuredOf(Array.isArray(channels) ? (channels.map(Object) as Reading[]) : [])
    refused.push(...wrong.map(fault => ({ index, ...fault })))
    if (!address) refused.push({ index, name: 'station' })
    if (!date) refused.push({ index, name: 'time' })
    if (!address || !date || !Object.keys(measured).length) continue
    if (taken.has(address) || mayReport(farm, address))
      taken.set(address, [...(taken.get(address) ?? []), { date, ...measured }])
    else {
      isOthers = true
      refused.push({ index, name: 'station' })
    }
  }
  for (const [address, messages] of taken) {
    const { told } = await receiveAll(address, messages)
    learnChannels(address)
    // the station needn't wait for a mail server
    told.catch(console.error)
  }
  // it is kept and sent again until the station has another name, or support has given it to this farm
  return reply.code(isOthers ? 409 : 200).send({ taken: [...taken.values()].flat().length, refused })
})
