/*
 * Changes a work by what was entered for it, and shares fuel among many works. An update runs in
 * one transaction: type first, then fuel, then the other fields laid over what is stored by then,
 * and last a comparison with what the sender had seen, which can still undo it all. Shared fuel is
 * weighed by hectares or distance over all the chosen works before `changeEach` stores it, maybe
 * in several transactions.
 */
import { Units } from '../../core/data/units.ts'
import { computeActivityCompleteArea, type WorkOnLand } from '../../core/data/workedArea.ts'
import { Failure } from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { Activities, ActivitiesApi, type Activity, type ActivityDraft } from '../data/activities.ts'
import { mustBeOpen } from '../data/carriedOut.ts'
import { denormalize } from '../data/denormalize.ts'
import { addInputs, type ActivityInput, shared } from '../data/joinedInputs.ts'
import { planFollows } from '../data/planFollows.ts'
import { isTakenOver, keptFor, saveActivity, turnedByForm, writable } from '../data/saving.ts'
import { ActivityInputsSchema } from '../data/schemas/inputs.ts'
import { unchangedByOthers } from '../data/unchangedByOthers.ts'
import { sharedOut } from '../data/amountShares.ts'
import { StoreItems } from '../../stores/data/storeItems.ts'
import { chosenWorks } from './activitiesInPortions.ts'
import { changeEach } from './bulkChanges.ts'

type Change = Parameters<typeof ActivitiesApi.updateActivity.call>[0]

answer(ActivitiesApi.updateActivity, change =>
  transact(() => {
    const { id, type, fuel, before, proposals } = change
    // Read before anything is written, since the comparison at the end needs the work as the
    // sender's change found it.
    const stood = writable(id, proposals)
    // Whoever sends `done` decides on that himself; any other change must not meet a plan carried
    // out meanwhile.
    if (change.torso.done === undefined) mustBeOpen(stood, before)
    if (type) ActivitiesApi.changeActivitiesType.run!({ ids: [id], ...type, proposals })
    if (fuel) ActivitiesApi.submitActivityFuel.run!({ _id: id, ...fuel, proposals })
    layOver(change)
    if (before) unchangedByOthers(stood, before, Activities.findOne(id)!)
  }),
)

function layOver({ id, torso, land_areas: hectares, replaceInputs, ratio }: Change): void {
  const worked = hectares ?? []
  // A change of type or fuel alone is stored already and needs no second save.
  if (!worked.length && !Object.keys(torso).length) return
  // Read anew, because type and fuel may just have been changed in the same transaction.
  const stored = writable(id)
  const code = torso.activity_type
  const back = code ? keptFor(stored, code) : {}
  // what the new type has no place for is put aside before anything is added
  const work = { ...stored, ...(code && turnedByForm(stored, code)), ...back } as Activity
  const land_areas = torso.land_areas ?? onHectares(work, worked)
  const { activity_data, inputs } = torso
  // The order decides: what was kept for the type yields to what follows from the plan, and both
  // yield to what was entered. `before` is empty here because `updateActivity` compares once, at
  // the end.
  saveActivity({
    ...back,
    ...planFollows(stored, torso),
    ...torso,
    ...(worked.length && land_areas && { land_areas }),
    // a yield entered for many records takes neither the store nor the quality from them
    ...(activity_data && { activity_data: withData(work.activity_data, activity_data) }),
    ...(inputs && { inputs: inputsOf({ ...work, land_areas }, inputs, !!replaceInputs, ratio || 1) }),
    _id: id,
    before: {},
  })
}

/** The fields of a work, with the hectares that somebody says of some of them. */
const onHectares = ({ land_areas }: Pick<Activity, 'land_areas'>, worked: readonly (readonly [string, number])[]) => {
  // A field that isn't named keeps its stored hectares, and a named one that the work doesn't have
  // adds nothing.
  const hectares = new Map(worked)
  return land_areas?.map(area => ({ ...area, covered_area: hectares.get(area.land_area_id) ?? area.covered_area }))
}

/** Of the quality, too, only the values that were given are new. A form asks for a new card without knowing of that of a harvest. */
function withData(stored: Activity['activity_data'], given: NonNullable<ActivityDraft['activity_data']>) {
  const { product_quality: quality, store_item_id } = given
  const card = store_item_id === StoreItems.CREATE_NEW_STORE_SELECT_VALUE && stored?.store_item_id
  return {
    ...stored,
    ...given,
    ...(store_item_id && { store_filled_in: given.store_filled_in }),
    ...(card && { store_item_id: card }),
    ...(quality && { product_quality: { ...stored?.product_quality, ...quality } }),
  }
}

function inputsOf(
  work: Pick<Activity, 'inputs'> & WorkOnLand,
  entered: ActivityDraft['inputs'],
  replace: boolean,
  ratio: number,
): ActivityInput[] {
  let inputs: ActivityInput[]
  try {
    inputs = ActivityInputsSchema.clean(entered)
  } catch (fault) {
    // The reason and the details of the schema are passed on under the error that forms know.
    const { reason, details } = fault as { reason?: string; details?: unknown }
    throw new Failure('incorect_form', reason, details)
  }
  const given = shared(denormalize({ inputs }).inputs, ratio).map(({ added: _, ...input }) => input)
  // The area turns amounts given for the whole work into doses: 200 kg on 4 hectares add 50 kg/ha.
  return replace ? given : addInputs(work.inputs ?? [], given, computeActivityCompleteArea(work))
}

interface Weighing {
  km?: boolean | undefined
  land_areas?: readonly (readonly [string, number])[] | undefined
  proposals?: readonly string[] | undefined
}

/** Parts of one, by hectares or by the way driven; equal ones where there are none. */
async function sharesOf(
  ids: readonly string[],
  { km: byDistance, land_areas: worked = [], proposals }: Weighing = {},
): Promise<Map<string, number>> {
  const works = await chosenWorks(ids, {
    archived: 1,
    is_not_confirmed: 1,
    confirmed_by: 1,
    distance: 1,
    'land_areas.land_area_id': 1,
    'land_areas.covered_area': 1,
  })
  // what can't be changed any more would keep its part from the others
  const left = new Set(works.flatMap(work => (work.archived || isTakenOver(work, proposals) ? [work._id] : [])))
  const weights = new Map(
    works
      .filter(work => !left.has(work._id))
      .map(work => {
        const hectares = computeActivityCompleteArea({ land_areas: onHectares(work, worked) })
        return [work._id, byDistance ? (work.distance ?? 0) : hectares]
      }),
  )
  // 0 where no work has any hectares or distance; dividing by it would give no usable share.
  const whole = [...weights.values()].reduce((sum, weight) => sum + weight, 0)
  // With four works of which one is archived, that one gets 0 and the others a third each.
  const equal = (id: string) => (left.has(id) ? 0 : 1 / (ids.length - left.size))
  return new Map(ids.map(id => [id, whole ? (weights.get(id) ?? 0) / whole : equal(id)]))
}

// The parts are not rounded here. With `consumed` 1 they are the shares themselves.
answer(ActivitiesApi.getActivitiesFuelAreaRelativeConsumptions, async ({ ids, consumed, ...how }) =>
  Object.fromEntries([...(await sharesOf(ids, how))].map(([id, share]) => [id, share * consumed])),
)

answer(ActivitiesApi.submitActivitiesFuelAreaRelative, async ({ ids, consumed, unit }) => {
  if (unit === Units.L_HA.value || unit === 'L_BULK_EVERY')
    await changeEach(ids, some => ActivitiesApi.submitActivitiesFuel.run!({ ids: [...some], consumed, unit }))
  else if (unit === 'L_BULK_ALL') {
    // Shared once, over all the works. `changeEach` may hand them on one by one, and a share
    // reckoned there would give each work the whole amount.
    const litres = sharedOut(consumed, await sharesOf(ids))
    const fuel = (_id: string) =>
      ActivitiesApi.submitActivityFuel.run!({ _id, consumed: litres.get(_id)!, unit: Units.L.value })
    // For many works this runs twice for each, first as a trial and then for real, so it must do
    // nothing but write to the database.
    await changeEach(ids, some => some.forEach(fuel))
  }
})
