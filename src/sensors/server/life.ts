/*
 * Checks with random messages that what is stored doesn't depend on how it arrived. Once begin has
 * created both sensors, the step sends the same messages to the first station in one call and to
 * the second one by one, some of them twice. The law then compares the latest data and the records
 * of the two.
 */
import * as fc from 'fast-check'
import { Users } from '../../accounts/data/users.ts'
import { type Life, type LifeOfArea, step } from '../../platform/testing.ts'
import { Sensors, SensorsApi } from '../data/sensors.ts'
import { receiveAll, type Said } from './receive.ts'
import { recordsOf } from './records.ts'
import { addressOf } from './sensors.ts'

/** They measure the same: what the first tells at once comes from the second in pieces. */
const STATIONS = ['vcelku', 'po-castech'] as const
const MINUTE = 60_000

const addresses = ({ farmer }: Life) =>
  STATIONS.map(station => addressOf(Users.findOne(farmer.userId)!.companyId!, station)) as [string, string]

/**
 * Waits for told as well, so that a failure there fails the step instead of being lost.
 */
async function tell(address: string, said: readonly Said[]): Promise<void> {
  const { told } = await receiveAll(address, said)
  await told
}

/**
 * Up to 86,400 minutes back are 60 days, so one list can reach into several monthly records.
 */
const message = fc.record({
  minutesAgo: fc.integer({ min: 0, max: 60 * 24 * 60 }),
  temp1: fc.integer({ min: -15, max: 35 }),
  volumeMm: fc.integer({ min: 0, max: 9 }),
  isRepeated: fc.boolean(),
})

export const life: LifeOfArea = {
  async begin(life) {
    for (const address of STATIONS)
      await life.call(SensorsApi.createOrUpdateSensor, { name: address, address, type: 'meteo' })
  },

  steps: {
    'stations tell what they have measured': step({
      given: fc.uniqueArray(message, { minLength: 1, maxLength: 12, selector: ({ minutesAgo }) => minutesAgo }),
      // The clock is read once for both stations; with dates of their own their records would
      // differ.
      async take(life, messages) {
        const [whole, inPieces] = addresses(life)
        const now = Date.now()
        const said = messages.map(({ minutesAgo, temp1, volumeMm }) => ({
          date: new Date(now - minutesAgo * MINUTE),
          data: { temp1 },
          rain: { volumeMm },
        }))
        await tell(whole, said)
        for (const [i, each] of said.entries())
          for (let times = messages[i]!.isRepeated ? 2 : 1; times > 0; times--) await tell(inPieces, [each])
        return `${messages.length} times`
      },
    }),
  },

  laws: {
    async 'the way in which measurements arrive changes none of them'(life) {
      const [whole, inPieces] = addresses(life).map(address => {
        // _id and addr are left out, as they tell the stations apart and would make equal records
        // unequal.
        const records = (['hourly', 'daily', 'monthly'] as const).flatMap(span =>
          recordsOf(address, span, new Date(0), new Date()).map(({ _id, addr, ...record }) => record),
        )
        return [Sensors.findOne({ address })?.last_data?.data, ...records].map(record => JSON.stringify(record))
      }) as [string[], string[]]
      const other = whole.findIndex((record, i) => record !== inPieces[i])
      if (other >= 0 || whole.length !== inPieces.length)
        throw new Error(`${whole[other]} at once became ${inPieces[other]} in pieces`)
      await Promise.resolve()
    },
  },
}
