import { settings } from '../../../platform/server.ts'
import { DRIVERS_FOB } from '../sample/chips.ts'
import { tractorsOfLargeFarm } from '../sample/park.ts'

/** How a machine of the sample farm spends its days. */
export interface Habits {
  unit: string
  /** Hours of the day between which it is out. */
  from: number
  to: number
  /** Metres worked in one pass, and km/h at it; a machine without them only carries things. */
  width?: number
  pace?: number
  /** km/h on the road. */
  road: number
  /** Kilometres to where it takes what the fields have given; without them it only goes to and fro on the farm. */
  market?: number
  chips?: readonly string[]
  /** The driver's key fob, and the hour at which his shift begins; at other hours somebody drives who has none. */
  fob?: string
  shift?: number
}

const chips = (implement: number) => [`C4:7C:8D:00:00:0${implement}`]

const village: readonly Habits[] = [
  // works in shifts, so that there is something to watch at any hour; slowly, as it loosens the ground deeply
  { unit: 'UKAZKA-1', from: 0, to: 24, width: 4.5, pace: 5.5, road: 32, chips: chips(1), fob: DRIVERS_FOB },
  { unit: 'UKAZKA-2', from: 6.5, to: 18, width: 2.4, pace: 7.5, road: 38, chips: chips(2) },
  { unit: 'UKAZKA-3', from: 7, to: 9.5, width: 24, pace: 11, road: 28, chips: chips(5) },
  // waits for the harvest
  { unit: 'UKAZKA-4', from: 0, to: 0, road: 20 },
  { unit: 'UKAZKA-5', from: 7, to: 11, road: 18 },
  { unit: 'UKAZKA-6', from: 6, to: 16, road: 52, market: 11 },
]

/** Tractors of a large farm, which share its fields and begin and end their days one after another. */
const large = tractorsOfLargeFarm.map(({ tracker_id }, i): Habits => {
  const [width, pace] = (
    [
      [4.5, 9],
      [2.4, 7.5],
      [6, 10],
      [24, 11],
    ] as const
  )[i % 4]!
  return { unit: tracker_id, from: 5.5 + (i % 5) / 2, to: 15 + (i % 4), width, pace, road: 34 }
})

export const fleet = settings.sampleSize === 'large' ? [...village, ...large] : village
