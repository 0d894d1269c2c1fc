import { setImmediate as turn } from 'node:timers/promises'
import { door, momentOf } from '../../platform/server.ts'
import { measuredOf, type Reading, type Refused } from '../data/reported.ts'
import { learnChannels, receiveAll, type Said } from './receive.ts'
import { addressOf } from './sensors.ts'

// A message holds all channels of one moment:
//
//     { "station": "AB12", "time": "2026-05-04T06:12:30Z",
//       "channels": [{ "channel": "temp1", "value": 3.2, "unit": "°C" }, { "channel": "windSpeed", "value": 4, "unit": "m/s" }] }
//
// A station that was out of reach sends a list of them. The answer names what could not be taken.

interface Sent {
  station?: unknown
  time?: unknown
  channels?: unknown
}
type Fault = Refused & { index: number }

/** Under a name that ends so, data are set aside. */
const isName = (station: string) => /^[\w-]{1,75}$/.test(station) && !/_removed$/i.test(station)

/** So many are read before others have their turn: a station that was silent for a month says all at once. */
const SLICE = 500

door('POST', '/api/measurements', async (farm, { messages }, reply) => {
  const taken = new Map<string, Said[]>()
  const refused: Fault[] = []
  let nameless = 0
  let index = -1
  for (const each of messages) {
    if (++index % SLICE === 0) await turn()
    const { station, time, channels } = Object(each) as Sent
    const name = typeof station === 'string' || typeof station === 'number' ? String(station).trim() : ''
    const date = momentOf(time)
    const { measured, refused: wrong } = measuredOf(Array.isArray(channels) ? (channels.map(Object) as Reading[]) : [])
    if (!Array.isArray(channels)) refused.push({ index, name: 'channels' })
    refused.push(...wrong.map(fault => ({ index, ...fault })))
    if (!date) refused.push({ index, name: 'time' })
    if (!isName(name)) {
      refused.push({ index, name: 'station' })
      nameless++
    } else if (date && Object.keys(measured).length) {
      const said = taken.get(name)
      if (said) said.push({ date, ...measured })
      else taken.set(name, [{ date, ...measured }])
    }
  }
  for (const [station, messages] of taken) {
    const address = addressOf(farm, station)
    const { told } = await receiveAll(address, messages)
    learnChannels(address)
    // the station needn't wait for a mail server
    told.catch(console.error)
  }
  // whoever has left out its name keeps what it has measured until he has mended that
  const isNameless = messages.length > 0 && nameless === messages.length
  return reply.code(isNameless ? 400 : 200).send({ taken: [...taken.values()].flat().length, refused })
})
