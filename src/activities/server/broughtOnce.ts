import { dayOf } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { isCloverOrGrass } from '../../crops/data/enteredCrops.ts'
import { addUnder } from '../../platform/data.ts'
import { daysAround } from '../data/storedAlready.ts'

// What is harvested is carted away too, and both are written down: the crop stands in the stores once.

/** A crop as one work tells it, which has harvested it or carted it away. */
export interface Brought {
  _id: string
  isLoad: boolean
  fields: readonly string[]
  day: Date
  tonnes: number
  /** Of its card, else as people have said; none where nobody knows. */
  crop?: string | undefined
  /** The name by which its card is known. */
  goods: string
  /** People have typed that name, as of hay and straw. */
  isNamed: boolean
  /** Who says to which store it goes: a form alone, somebody who had no signal, or one who was told of all works before his. */
  store: 'filledIn' | 'untold' | 'told'
  written: Date
}

const isSameCrop = (one: Brought, other: Brought): boolean =>
  one.isNamed || other.isNamed ? one.goods === other.goods : !one.crop || !other.crop || one.crop === other.crop

const isNear = ({ fields, day }: Brought, other: Brought): boolean => {
  const { $gte, $lte } = daysAround(day)
  return other.day >= $gte && other.day <= $lte && other.fields.some(field => fields.includes(field))
}

/** A load is of the last harvest up to its day, else of the next: hay of the second cut is no hay of the first. */
function harvestsOf(load: Brought, harvests: readonly Brought[]): readonly Brought[] {
  const near = harvests.filter(harvest => isNear(load, harvest))
  const named = near.filter(harvest => isSameCrop(load, harvest))
  const likely = named.length ? named : near
  const days = likely.map(({ day }) => dayOf(day)).sort()
  const day = days.filter(each => each <= dayOf(load.day)).at(-1) ?? days[0]
  return likely.filter(harvest => dayOf(harvest.day) === day)
}

/** Harvests with the loads that were carted of them. */
export function withLoads(works: readonly Brought[]): readonly (readonly Brought[])[] {
  const harvests = works.filter(({ isLoad }) => !isLoad)
  const batches = new Set(harvests.map(harvest => [harvest]))
  for (const load of works.filter(({ isLoad }) => isLoad)) {
    const own = harvestsOf(load, harvests)
    const joined = [...batches].filter(batch => own.some(harvest => batch.includes(harvest)))
    joined.forEach(batch => batches.delete(batch))
    batches.add([...joined.flat(), load])
  }
  return [...batches]
}

const sum = (works: readonly Brought[]) => works.reduce((tonnes, work) => tonnes + work.tonnes, 0)

/** Hay is weighed when it is carted, and the harvest was an estimate. */
const ESTIMATED = 0.15

/**
 * The loads that are of what was harvested. What one calls hay the other has harvested as grass: it is the same if all loads together
 * are as much. Of other crops that is said of goods alone that have the same amount and a name of their own.
 */
function ofHarvest(harvests: readonly Brought[], loads: readonly Brought[]): readonly Brought[] {
  const harvested = sum(harvests)
  const isSame = (load: Brought) => harvests.some(harvest => isSameCrop(load, harvest))
  const isAsMuch = (some: readonly Brought[], part: number) =>
    round(Math.abs(harvested - sum(some)), 2) <= part * Math.max(harvested, sum(some))
  if ([...harvests, ...loads].some(({ crop }) => isCloverOrGrass(crop ?? '')))
    return isAsMuch(loads, ESTIMATED) ? loads : loads.filter(isSame)
  const goods = new Map<string, Brought[]>()
  for (const load of loads) addUnder(goods, load.goods, load)
  const isNamed = (some: readonly Brought[]) => [...harvests, ...some].some(work => work.isNamed)
  return [...goods.values()].flatMap(some => (isNamed(some) && isAsMuch(some, 0) ? some : some.filter(isSame)))
}

/** Whoever chose a store with a signal knew of what had come before, and wants both there. */
const knewOf = (one: Brought, other: Brought) => one.store === 'told' && one.written > other.written

/**
 * Of harvests with their loads, those that bring nothing to the store that a form has filled in. What was heard of first stands: mostly
 * loads that were weighed by day, whose harvest is estimated in the evening. A harvest also gives way where people have chosen the store
 * of some loads, and these are more than half of it.
 */
export function givingWay(batch: readonly Brought[]): readonly Brought[] {
  const harvests = batch.filter(({ isLoad }) => !isLoad)
  const loads = ofHarvest(
    harvests,
    batch.filter(({ isLoad }) => isLoad),
  )
  const isFilledIn = ({ store }: Brought) => store === 'filledIn'
  const parts = loads.filter(load => !harvests.some(harvest => knewOf(load, harvest)))
  const areChosen = !parts.every(isFilledIn) && sum(parts) > sum(harvests) / 2
  const [first] = [...harvests, ...parts].sort((one, other) => +one.written - +other.written)
  const staying = harvests.filter(harvest => !(areChosen || first?.isLoad) || !isFilledIn(harvest))
  return [
    ...harvests.filter(harvest => !staying.includes(harvest)),
    ...loads.filter(load => isFilledIn(load) && staying.some(harvest => !knewOf(harvest, load))),
  ]
}
