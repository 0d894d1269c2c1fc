import { Activities, type Activity } from '../../activities/data/activityRecords.ts'
import { round } from '../../core/data/numbers.ts'
import { Units } from '../../core/data/units.ts'
import { Failure } from '../../platform/data.ts'
import { answer, inPortions, Places, readInTurns, transact } from '../../platform/server.ts'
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

/** What changes of a work, so that it says what its moves say. */
function relabelled(
  { inputs = [], activity_data: data }: Readonly<Activity>,
  card: string,
  units: readonly [from: string, to: string],
): Record<string, unknown> {
  const set: Record<string, unknown> = {}
  inputs.forEach((input, place) => {
    if (input.store_item_id !== card) return
    const right = renamed(input.dose, input.dose_unit, units)
    if (!right) return
    const added = input.added?.map(each => ({ ...each, dose: renamed(each.dose, input.dose_unit, units)!.amount }))
    set[`inputs.${place}`] = { ...input, dose: right.amount, dose_unit: right.unit, ...(added && { added }) }
  })
  if (data?.store_item_id === card) {
    const harvest = renamed(data.yield, data.yield_unit, units, Units.SOLID_VALUES)
    if (harvest) Object.assign(set, { 'activity_data.yield': harvest.amount, 'activity_data.yield_unit': harvest.unit })
    const moved = renamed(data.amount, data.unit, units)
    if (moved) Object.assign(set, { 'activity_data.amount': moved.amount, 'activity_data.unit': moved.unit })
  }
  return set
}

/** So many works are changed in one transaction. */
const PORTION = 100

/** Bagged fertiliser was received as 3,000 l, and 3,000 kg were meant: no amount changes, only what it is called. */
async function relabelCard(id: string, unit: string): Promise<void> {
  const { type, unit: before } = liveCard(id)
  if (!StoreItems.getStoreItemUnitsOptions(type).some(({ value }) => value === unit))
    throw new Failure(422, 'common.badArguments')
  const change = (works: readonly string[]) => {
    if (!before || before === unit) return
    for (const work of Activities.find({ _id: { $in: [...works] } }).fetch()) {
      const set = relabelled(work, id, [before, unit])
      // past the hooks: what was booked stays as it is
      if (Object.keys(set).length) Activities.direct.update(work._id, { $set: set })
    }
  }
  const works = before && before !== unit ? await worksNaming(id) : []
  // a work that can't be called so refuses the unit, before any other has it
  for await (const work of readInTurns(Activities.find({ _id: { $in: works } }))) relabelled(work, id, [before!, unit])
  for await (const portion of inPortions(works, { items: PORTION })) transact(() => change([...portion]))
  const known = new Set(works)
  const writtenMeanwhile = works.length ? (await worksNaming(id)).filter(work => !known.has(work)) : []
  transact(() => {
    liveCard(id)
    change(writtenMeanwhile)
    StoreItems.change(id, { $set: { unit } })
  })
}

/** A farm relabels one card after the other: of two units given at once, the works would have some of each. */
const places = new Places(Infinity)
answer(StoreItemsApi.relabel, ({ _id, unit }) => places.take(() => relabelCard(_id, unit)))
