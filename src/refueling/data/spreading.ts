import { round } from '../../core/data/numbers.ts'
import { DISTRIBUTION_METHOD } from './schemas/refueling.ts'

export interface Filling {
  _id: string
  trans_date: Date
  trans_quantity: number
  product_name?: string | null | undefined
}
/** Fillings that count as one, in their order. */
export interface Refill<F extends Filling = Filling> {
  fillings: readonly F[]
  litres: number
  /** Of the last one: the work until then was done with what had been filled up before. */
  at: Date
}

const MINUTE = 60_000
/** The longest pause between fillings that count as one, and the longest that all of them together may take. */
export const LONGEST = 24 * 60 * MINUTE

const timeOf = ({ trans_date }: Filling) => trans_date.getTime()

/**
 * Those that follow one another within the pause. A machine that fills up every day would never end its first filling:
 * where they go on for too long, only shorter pauses count.
 */
function together<F extends Filling>(fillings: readonly F[], pause: number): F[][] {
  const groups: F[][] = []
  for (const filling of fillings) {
    const group = groups.at(-1)
    if (group && timeOf(filling) - timeOf(group.at(-1)!) <= pause) group.push(filling)
    else groups.push([filling])
  }
  return groups.flatMap(group =>
    timeOf(group.at(-1)!) - timeOf(group[0]!) > LONGEST ? together(group, pause / 2) : [group],
  )
}

/**
 * A tank and its canisters are filled one after the other: what follows within so many minutes of the same product
 * belongs together. Without a limit each filling stands by itself. They come in their order, and so do the answers.
 */
export function refillsOf<F extends Filling>(fillings: readonly F[], minutes: number | null | undefined): Refill<F>[] {
  const products = new Set(fillings.map(({ product_name }) => product_name))
  const pause = Math.min((minutes ?? 0) * MINUTE, LONGEST)
  const groups = pause
    ? [...products].flatMap(product =>
        together(
          fillings.filter(({ product_name }) => product_name === product),
          pause,
        ),
      )
    : fillings.map(filling => [filling])
  const places = new Map(fillings.map((filling, place) => [filling, place]))
  return groups
    .map(group => ({
      fillings: group,
      litres: round(
        group.reduce((sum, { trans_quantity }) => sum + trans_quantity, 0),
        2,
      ),
      at: group.at(-1)!.trans_date,
    }))
    .sort((a, b) => places.get(a.fillings.at(-1)!)! - places.get(b.fillings.at(-1)!)!)
}

export interface FuelledActivity {
  _id: string
  isRide: boolean
  /** Hectares. */
  area: number
  /** Metres. */
  distance: number
  /** Litres that somebody has typed since: they stay, and the others share the rest. */
  typed?: number | undefined
}

/**
 * Litres by the works that burned them: those of a car or a lorry by distance, of other machines by the land that they
 * worked on. Where one is not known at all, the other decides. Undefined where no work can have burned anything.
 */
export function spread(litres: number, works: readonly FuelledActivity[], drives: boolean) {
  const working = drives ? works : works.filter(({ isRide }) => !isRide)
  const byDistance = drives && working.some(({ distance }) => distance > 0)
  const byArea = !byDistance && working.some(({ area }) => area > 0)
  const weight = ({ area, distance }: FuelledActivity) => Math.max(0, byArea ? area : distance)
  const burning = working.filter(work => weight(work) > 0)
  if (!burning.length) return undefined
  const shares = new Map(burning.flatMap(({ _id, typed }) => (typed === undefined ? [] : [[_id, typed] as const])))
  const others = burning.filter(({ _id }) => !shares.has(_id))
  const rest = Math.max(0, litres - [...shares.values()].reduce((sum, typed) => sum + typed, 0))
  const whole = others.reduce((sum, work) => sum + weight(work), 0)
  for (const work of others) shares.set(work._id, round((rest * weight(work)) / whole, 2))
  // what rounding leaves is the largest one's; should it take more than that has, the next one gives the rest
  let left = rest - others.reduce((sum, { _id }) => sum + shares.get(_id)!, 0)
  for (const { _id } of [...others].sort((a, b) => weight(b) - weight(a))) {
    const share = shares.get(_id)!
    shares.set(_id, Math.max(0, round(share + left, 2)))
    left -= shares.get(_id)! - share
  }
  return { method: byArea ? DISTRIBUTION_METHOD.COVERED_AREA : DISTRIBUTION_METHOD.DISTANCE, shares }
}
