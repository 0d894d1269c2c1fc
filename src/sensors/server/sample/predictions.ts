/*
 * Turns the daily records of the weather stations into running sums for four crop pests and
 * diseases. For each station, one transaction walks every model's season from its first day,
 * stores the sums of days not stored yet, and then writes one document with the names, seasons and
 * limits of the models. A second run on the same day therefore changes no sum.
 */
import { addDays, startOfDay } from '../../../core/data/dates.ts'
import { round } from '../../../core/data/numbers.ts'
import { transact } from '../../../platform/server.ts'
import { type Disease, PredictionsAggregated, PredictionsData } from '../../data/predictions.ts'
import { recordsOf } from '../records.ts'
import { stations } from './stations.ts'

interface Model {
  id: number
  name: string
  description?: string
  /** Months, the last one included. */
  season: [from: number, to: number]
  threshold: Disease['threshold']
  /** What a day adds to the coefficient. */
  adds(day: { warmth: number; humidity: number; rain: number }): number
}

const above = (degrees: number) => (day: { warmth: number }) => Math.max(0, day.warmth - degrees)

const models: Model[] = [
  {
    id: 1,
    name: 'Běloklasost a fuzariózy klasu',
    season: [5, 7],
    threshold: [{ type: 'threshold', value: 40, description: 'riziko napadení' }],
    // At 15 °C, 80 % and 6 mm a day adds 1.2 + 2 = 3.2; rain beyond 9 mm adds no more, so 4.2 is
    // the most.
    adds: ({ warmth, humidity, rain }) => (humidity > 75 && warmth > 12 ? 1.2 + Math.min(3, rain / 3) : 0),
  },
  {
    id: 2,
    name: 'Zavíječ kukuřičný',
    description: 'Zavíječ kukuřičný – let motýlů',
    season: [5, 8],
    threshold: [{ type: 'border', from: 180, to: 260, show: true, description: 'začátek letu' }],
    adds: above(10),
  },
  {
    id: 3,
    name: 'Zavíječ kukuřičný',
    description: 'Zavíječ kukuřičný – líhnutí housenek',
    season: [5, 8],
    threshold: [
      { type: 'threshold', value: 420, description: 'ošetření' },
      { type: 'border', from: 360, to: 480, show: true },
    ],
    adds: above(10),
  },
  {
    id: 4,
    name: 'Krytonosec řepkový',
    season: [3, 5],
    threshold: [{ type: 'threshold', value: 60, description: 'nálet do porostu' }],
    adds: above(6),
  },
]

/** This year's season, or the last one while this year's has not begun. */
function seasonOf({ season: [from, to] }: Model, now = new Date()): [Date, Date] {
  const year = now < new Date(now.getFullYear(), from - 1, 15) ? now.getFullYear() - 1 : now.getFullYear()
  // Day 0 is the last day of the month before, so [5, 7] ends on 31 July.
  return [new Date(year, from - 1, 1), new Date(year, to, 0)]
}

/** Reckoned from what each station has measured, a day after the other; what was reckoned before stays. */
export function fillPredictions(now = new Date()): void {
  for (const { address, type } of stations) {
    if (!type.startsWith('meteo')) continue
    const diseases: Record<string, Disease> = {}
    transact(() => {
      for (const model of models) {
        const [startDate, endDate] = seasonOf(model, now)
        const { id, name, description, threshold } = model
        diseases[id] = { name, ...(description && { description }), startDate, endDate, threshold }
        const last = PredictionsAggregated.getLast(address, id)?.date
        // The sum starts from zero and goes through the stored days again, so that new days go on
        // from the unrounded value.
        let sum = 0
        for (const { date, data, rain } of recordsOf(address, 'daily', startDate, endDate)) {
          // Today is not over, so yesterday is the last day that counts. Leaving the loop here
          // relies on records that come oldest first.
          if (date > startOfDay(addDays(now, -1))) break
          const [warmth, humidity] = [Number(data?.temp1 ?? 0), Number(data?.hum1 ?? 0)]
          sum += model.adds({ warmth, humidity, rain: rain?.volumeMm ?? 0 })
          if (!last || date > last)
            PredictionsAggregated.direct.insert({ address, disease: id, date, sum: round(sum, 2) })
        }
      }
      const known = PredictionsData.findOne({ address })
      if (known) PredictionsData.update(known._id, { $set: { diseases } })
      else PredictionsData.insert({ address, diseases })
    })
  }
}
