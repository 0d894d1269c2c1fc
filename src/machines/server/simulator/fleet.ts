import { DRIVERS_FOB } from '../sample/chips.ts'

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
  chips?: readonly string[]
}

const chips = (implement: number) => [`C4:7C:8D:00:00:0${implement}`]

export const fleet: readonly Habits[] = [
  // works in shifts, so that there is something to watch at any hour
  { unit: 'UKAZKA-1', from: 0, to: 24, width: 4.5, pace: 9, road: 32, chips: [...chips(1), DRIVERS_FOB] },
  { unit: 'UKAZKA-2', from: 6.5, to: 18, width: 2.4, pace: 7.5, road: 38, chips: chips(2) },
  { unit: 'UKAZKA-3', from: 7, to: 15.5, width: 7.7, pace: 11, road: 28 },
  // waits for the harvest
  { unit: 'UKAZKA-4', from: 0, to: 0, road: 20 },
  { unit: 'UKAZKA-5', from: 7, to: 11, road: 18 },
  { unit: 'UKAZKA-6', from: 6, to: 16, road: 52 },
]
