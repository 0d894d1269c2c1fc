import { Failure } from '../../platform/data.ts'
import { door, inTurns, isMissing, LONGEST_MESSAGE, mayAddDevice, momentOf } from '../../platform/server.ts'
import { measuredOf, type Reading, type Refused } from '../data/reported.ts'
import { Sensors } from '../data/sensors.ts'
import { learnChannels, receiveAll, type Said } from './receive.ts'
import { newest } from './records.ts'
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

/** What a station measures waits until its farm names it, so a farm has only so many new ones in a day. */
function mayReport(farm: string, station: string): boolean {
  const address = addressOf(farm, station)
  return !!newest(address) || !!Sensors.findOne({ address }) || mayAddDevice(farm, 'station')
}

/** Of one moment; no station has nearly as many. */
const MOST_CHANNELS = 200
/** Of what was refused: an answer may be many times as long as the message. */
const MOST_NAMED = 1000

door('POST', '/api/measurements', async (farm, { messages }, reply) => {
  const taken = new Map<string, Said[]>()
  const refused: Fault[] = []
  const refuse = (fault: Fault) => refused.length < MOST_NAMED && refused.push(fault)
  let nameless = 0
  let mustWait = false
  let index = -1
  for await (const each of inTurns(messages)) {
    index++
    if (each === undefined) {
      // sent again, it would be as long
      refuse({ index, name: 'length', most: LONGEST_MESSAGE })
      nameless++
      continue
    }
    const { station, time, channels } = Object(each) as Sent
    const name = typeof station === 'string' || typeof station === 'number' ? String(station).trim() : ''
    const date = momentOf(time)
    // nobody measures more often, and very many moments of one hour would hold up everybody
    if (!isMissing(time)) date?.setUTCMilliseconds(0)
    const told: unknown[] = Array.isArray(channels) ? channels.slice(0, MOST_CHANNELS) : []
    const { measured, refused: wrong } = measuredOf(told.map(Object) as Reading[])
    if (!Array.isArray(channels) || channels.length > MOST_CHANNELS) refuse({ index, name: 'channels' })
    for (const fault of wrong) refuse({ index, ...fault })
    if (!date) refuse({ index, name: 'time' })
    const isEmpty = !date || !Object.keys(measured).length
    if (!isName(name)) {
      refuse({ index, name: 'station' })
      nameless++
    } else if (!isEmpty) {
      const said = taken.get(name)
      if (said) said.push({ date, ...measured })
      else if (mayReport(farm, name)) taken.set(name, [{ date, ...measured }])
      else mustWait = true
    }
  }
  for await (const [station, messages] of inTurns(taken)) {
    const address = addressOf(farm, station)
    const { told } = await receiveAll(address, messages)
    learnChannels(address, messages)
    // the station needn't wait for a mail server
    told.catch(console.error)
  }
  // after a success it would forget also what there was no room for; what it repeats counts once
  if (mustWait) throw new Failure(429, 'common.tooManyTries')
  // whoever has left out its name keeps what it has measured until he has mended that
  const isNameless = messages.length > 0 && nameless === messages.length
  return reply.code(isNameless ? 400 : 200).send({ taken: [...taken.values()].flat().length, refused })
})
