/*
 * Stores ten May days of 20 °C, condenses them into daily records and runs the predictions as if
 * on several nights, then looks at the running sums they left.
 */
import { afterAll, expect, test } from 'vitest'
import { testServer } from '../../../platform/testing.ts'
import { PredictionsAggregated, PredictionsData } from '../../data/predictions.ts'
import { condenseAll, Raw } from '../records.ts'
import { fillPredictions } from './predictions.ts'
import { stations } from './stations.ts'

const server = await testServer()
afterAll(() => server.close())

test('each night goes on from the one before, and counts no day twice', async () => {
  const { address } = stations.find(({ type }) => type.startsWith('meteo'))!
  const may = (day: number, hour = 12) => new Date(2026, 4, day, hour)
  for (let day = 1; day <= 10; day++) void Raw.add(address, +may(day), { data: { temp1: 20 } })
  await condenseAll(address, +may(1, 0), +may(11, 0))
  /** Weevils come to the rape: fourteen degrees a day. */
  const sums = () => PredictionsAggregated.find({ address, disease: 4 }, { sort: { date: 1 } }).map(({ sum }) => sum)
  // The night of the 4th reckons the 1st to the 3rd, its repetition adds nothing, and the night of
  // the 6th adds the 4th and the 5th.
  for (const night of [4, 4, 6]) fillPredictions(may(night, 1))
  expect(sums()).toEqual([14, 28, 42, 56, 70])
  expect(PredictionsData.find({ address }).count()).toBe(1)
})
