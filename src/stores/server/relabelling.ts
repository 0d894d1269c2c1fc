import { Activities, type Activity } from '../../activities/data/activityRecords.ts'
import { round } from '../../core/data/numbers.ts'
import { Units } from '../../core/data/units.ts'
import { Failure, ownedWhere } from '../../platform/data.ts'
import { answer, inPortions, transact } from '../../platform/server.ts'
import { StoreItems } from '../data/storeItems.ts'
import { StoreItemsApi } from '../data/storeItemsApi.ts'
import { worksNaming } from './bookedWork/renameCard.ts'
import { liveCard } from './cards.ts'

/** What was written in the card's wrong unit, or in one that measures alike, as the same number of the right one. */
function renamed(
  amount: number | undefined,
  unit: string | undefined,
  [from, to]: readonly [from: string, to: string],
  allowed: readonly string[] = Units.ALL_VALUES,
) {
  if (!unit) return undefined
  const inCardsUnit = Units.absoluteUnitConversion(Units.getAbsoluteUnit(unit), from, amount ?? 0)
  if (inCardsUnit === undefined) return undefined
  const right = unit === Units.getAbsoluteUnit(unit) ? to : `${to}/ha`
  // nobody harvests pieces by the hectare
  if (!allowed.includes(right)) throw new Failure(422, 'stores.refusals.unitStays')
  return { amount: round(inCardsUnit, 6), unit: right }
}

/** Works say what their moves say. They are written past their hooks: what was booked stays as it is. */
function relabelWork(
  { _id, inputs = [], activity_data: data }: Activity,
  card: string,
  units: readonly [from: string, to: string],
): void {
  const set: Record<string, unknown> = {}
  inputs.forEach((input, place) => {
    if (input.store_item_id !== card) return
    const right = renamed(input.dose, input.dose_unit, units)
    if (!right) return
    const added = input.added?.map(each => ({ ...each, dose: renamed(each.dose, input.dose_unit, units)!.amount }))
    set[`inputs.${place}`] = {
      ...input,
      dose: input.dose && right.amount,
      dose_unit: right.unit,
      ...(added && { added }),
    }
  })
  if (data?.store_item_id === card) {
    const harvest = renamed(data.yield, data.yield_unit, units, Units.SOLID_VALUES)
    if (harvest) Object.assign(set, { 'activity_data.yield': harvest.amount, 'activity_data.yield_unit': harvest.unit })
    const moved = renamed(data.amount, data.unit, units)
    if (moved) Object.assign(set, { 'activity_data.amount': moved.amount, 'activity_data.unit': moved.unit })
  }
  if (Object.keys(set).length) Activities.direct.update(_id, { $set: set })
}

/** Others wait while so many works are changed at once. In portions, a restart would leave works of either unit. */
const MOST = { works: 1000, characters: 3_000_000 }

async function lengthOf(works: readonly string[]): Promise<number> {
  let length = 0
  for await (const some of inPortions(works, { items: 100 }))
    length += JSON.stringify(Activities.find({ _id: { $in: [...some] } }).frozen()).length
  return length
}

/** Bagged fertiliser was received as 3,000 l, and 3,000 kg were meant: no amount changes, only what it is called. */
async function relabelCard(id: string, unit: string): Promise<void> {
  const begun = new Date()
  const works = await worksNaming(liveCard(id)._id)
  if (works.length > MOST.works || (await lengthOf(works)) > MOST.characters)
    throw new Failure(413, 'stores.refusals.unitOfMany')
  transact(() => {
    const card = liveCard(id)
    if (!StoreItems.getStoreItemUnitsOptions(card.type).some(({ value }) => value === unit))
      throw new Failure(422, 'common.badArguments')
    if (card.unit && card.unit !== unit) {
      const named = ['inputs.store_item_id', 'activity_data.store_item_id'].map(path => ({ [path]: id }))
      const writtenMeanwhile = Activities.find(ownedWhere({ last_update: { $gte: begun }, $or: named })).fetch()
      const known = Activities.find({ _id: { $in: works } }).fetch()
      const all = new Map([...known, ...writtenMeanwhile].map(work => [work._id, work]))
      for (const work of all.values()) relabelWork(work, id, [card.unit, unit])
    }
    StoreItems.change(id, { $set: { unit } })
  })
}

answer(StoreItemsApi.relabel, ({ _id, unit }) => relabelCard(_id, unit))
