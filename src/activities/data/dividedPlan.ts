import { round } from '../../core/data/numbers.ts'
import { Units } from '../../core/data/units.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import {
  addUnder,
  currentCaller,
  Failure,
  idFrom,
  only,
  owned,
  ownedWhere,
  same,
  type Selector,
  t,
} from '../../platform/data.ts'
import { Activities, type Activity, type ActivityDraft } from './activityRecords.ts'
import { nameOfField } from './fieldName.ts'
import { all, live } from './filterQuery.ts'
import { fieldsGoneBy } from './fieldsGone.ts'
import { finishedBy } from './finishing.ts'
import { waysOfWork } from './joiningRules.ts'
import { isOther, without } from './meantOfPlan.ts'
import type { ActivityEdits, Part } from './saving.ts'

// What somebody leaves out of a plan that he has carried out is still to be done, and has a record of its own.

type Land = NonNullable<Activity['land_areas']>

export const fieldsIn = (areas: unknown): string[] =>
  ((areas ?? []) as { land_area_id?: string | null }[]).flatMap(area => area.land_area_id || [])

type Member = Pick<Activity, '_id' | 'divided_from'>
/** The id of the work that was divided first: parts can be divided, too, and all of them know that one. */
export const firstWorkOf = ({ _id, divided_from }: Member): string => divided_from ?? _id
/** All live records that a work was divided into, whichever of them is asked about. */
export function partsOf(part: Member): Activity[] {
  const whole = firstWorkOf(part)
  return [owned(whole), ownedWhere({ divided_from: whole })].flatMap(which => Activities.find(all(which, live)).fetch())
}

/** What a part doesn't take over from the whole: with groups, or what another kind of work had, all the land would come back. */
const OF_WHOLE = ['_id', 'created', 'left_behind', 'land_areas_groups', 'rewritten']

const summed = Object.entries(waysOfWork).flatMap(([field, way]) => (way === 'sum' ? field : []))
const AMOUNTS = ['inputs', 'fuel', 'water', 'activity_data', ...summed] as (keyof Activity)[]
/** What a part of a plan has other than the whole. */
const BY_LAND = ['land_areas', 'covered_area', ...AMOUNTS]

/** The plan for these of its fields alone. What was planned for all its land goes by hectares. */
export function planOn(plan: Partial<Activity>, land_areas: Land): ActivityDraft {
  const covered_area = computeActivityCompleteArea({ land_areas })
  const share = covered_area / computeActivityCompleteArea(plan) || 1
  const ofShare = (amount: number) => round(amount * share, 3)
  /** Without its move in the store, which is made once the work is done. */
  function withShare<P extends object>(part: P, amount: keyof P, unit: keyof P): P {
    const { item_move_id: _, ...own } = part as P & { item_move_id?: unknown }
    const [planned, plannedUnit] = [part[amount], part[unit] ?? Units.L.value]
    const isForAllLand = typeof planned === 'number' && Units.ABSOLUTE_UNIT_VALUES.includes(plannedUnit as string)
    return { ...own, ...(isForAllLand && { [amount]: ofShare(planned) }) } as P
  }
  const kept = Object.entries(plan).filter(([field]) => !OF_WHOLE.includes(field))
  const shared = kept.filter(([field, value]) => summed.includes(field) && typeof value === 'number')
  const { inputs, fuel, water, activity_data: data } = plan
  return {
    ...Object.fromEntries(kept),
    ...Object.fromEntries(shared.map(([field, value]) => [field, ofShare(value as number)])),
    ...(inputs && { inputs: inputs.map(input => withShare(input, 'dose', 'dose_unit')) }),
    ...(fuel && { fuel: withShare(fuel, 'consumed', 'unit') }),
    ...(water && { water: withShare(water, 'amount', 'unit') }),
    ...(data && { activity_data: withShare(withShare(data, 'yield', 'yield_unit'), 'amount', 'unit') }),
    land_areas,
    covered_area,
  }
}

/** What he has done of a plan that he saw: his share of what was planned for all its land, unless he has told how much it was. */
function doneOf(plan: Partial<Activity>, land_areas: Land, edits: ActivityEdits): ActivityDraft {
  const told = BY_LAND.filter(field => field in edits)
  return { ...only(planOn(plan, land_areas), BY_LAND), ...only(edits, told) }
}

/** The fields that a save names, also under `other_crops`. */
const toldIn = ({ land_areas, other_crops = [], opened }: ActivityEdits): string[] =>
  [land_areas ?? opened?.land_areas, ...other_crops.map(crop => crop.rows)].flatMap(fieldsIn)

/**
 * Those of the fields that aren't done. One that the office has made since, by dividing or joining others, is done if all that it was
 * made of is. `asked` are those whose origin was looked for before.
 */
function notDone(fields: readonly string[], done: ReadonlySet<string>, asked = new Set<string>()): string[] {
  const open = fields.filter(field => !done.has(field))
  const unasked = open.filter(field => !asked.has(field))
  if (!unasked.length) return open
  for (const field of unasked) asked.add(field)
  const divided = Fields.find(owned(unasked), { fields: { previous_field_id: 1 } }).fetch()
  const joined = Fields.find(ownedWhere({ joined_into: { $in: unasked } }), { fields: { joined_into: 1 } }).fetch()
  const madeOf = new Map<string, string[]>()
  for (const { _id, previous_field_id: former } of divided) if (former) addUnder(madeOf, _id, former)
  for (const { _id, joined_into } of joined) addUnder(madeOf, joined_into!, _id)
  const notDoneBefore = new Set(notDone([...madeOf.values()].flat(), done, asked))
  return open.filter(field => madeOf.get(field)?.some(former => notDoneBefore.has(former)) ?? true)
}

/**
 * The fields of a plan that aren't done. Of one that was joined since, the plan may mean a part alone: that was a field by itself
 * then, and is asked about in place of the whole.
 */
function leftIn(land_areas: Land | undefined, done: ReadonlySet<string>): string[] {
  const planned = (land_areas ?? []).flatMap(({ land_area_id: field, joined = [] }) =>
    field ? { field, meant: joined.length && !done.has(field) ? fieldsIn(joined) : [field] } : [],
  )
  const open = new Set(
    notDone(
      planned.flatMap(({ meant }) => meant),
      done,
    ),
  )
  return planned.flatMap(({ field, meant }) => (meant.some(former => open.has(former)) ? field : []))
}

/** Fields of a plan that whoever says that it is done has left out. */
export function leftToDo(edits: ActivityEdits, stored: Activity | undefined): string[] {
  const { done, land_areas, before, opened } = edits
  const plan = opened ?? stored
  const told = new Set(toldIn(edits))
  // a plan that turned out to be a drive has no fields at all
  if (!done || plan?.done !== false || !land_areas || !told.size) return []
  return leftIn((before?.land_areas ?? plan.land_areas) as Land, told)
}

/** The land of a work without what the farm had given up before its day. */
function landThere({ land_areas, from_date }: Partial<Activity>): Land {
  const gone = fieldsGoneBy(from_date, fieldsIn(land_areas)).map(({ _id }) => _id)
  return land_areas?.filter(area => !gone.includes(area.land_area_id)) ?? []
}

/**
 * What changes in a plan that is said to be done without a word of its land: the plan may name fields that the farm has given up
 * since, and the work was done on the others.
 */
export function onLandThere(work: Partial<Activity>, edits: ActivityEdits): ActivityDraft {
  const land_areas = edits.done && !edits.land_areas ? landThere(work) : []
  if (!land_areas.length || land_areas.length === work.land_areas?.length) return {}
  const untold = BY_LAND.filter(field => !(field in edits))
  return only(planOn(work, land_areas), untold)
}

/** The amounts of a plan that are others on those of its fields that are done; none where no field is left out. */
export function shareDone(plan: Partial<Activity>, edits: ActivityEdits): ActivityDraft {
  if (!leftToDo({ ...edits, opened: plan }, undefined).length) return {}
  const shared = planOn(plan, edits.land_areas as Land)
  const others = AMOUNTS.filter(field => !same(shared[field], plan[field]))
  return only(shared, others)
}

/** Keeps these fields planned, but for what a colleague has taken out of the plan, or the farm has given up before its day. */
export function keepPlanned(plan: Partial<Activity>, left: readonly string[], part: Part): Activity | undefined {
  const land_areas = landThere(plan).filter(area => left.includes(area.land_area_id))
  return land_areas.length ? Activities.findOne(Activities.insert({ ...planOn(plan, land_areas), ...part })) : undefined
}

/** What was left of a plan may turn out to be done, too: nobody is to do it once more. */
export function takeFromPlans(work: Activity, stored: Activity | undefined): void {
  const before = fieldsIn(stored?.land_areas)
  const added = fieldsIn(work.land_areas).filter(field => !before.includes(field))
  const isOfWhole = !!stored || !!work.divided_from
  if (isOfWhole && work.done !== false) planNoMore(added, work)
}

/** Takes these fields out of all plans that were divided off the same one as this `part`. */
function planNoMore(fields: readonly string[], part: Activity): void {
  if (!fields.length) return
  for (const plan of partsOf(part)) {
    if (plan.done !== false || !fieldsIn(plan.land_areas).some(field => fields.includes(field))) continue
    const left = plan.land_areas!.filter(area => !fields.includes(area.land_area_id))
    if (left.length) Activities.change(plan._id, { $set: planOn(plan, left) })
    else Activities.remove(plan._id)
  }
}

/** The plans that are still to be done and have one of these fields, or what the office has made of it since. */
const plansWith = (fields: readonly string[], parts: readonly Activity[]): Activity[] =>
  parts.filter(
    ({ done, land_areas }) =>
      done === false && leftIn(land_areas, new Set(fields)).length < fieldsIn(land_areas).length,
  )

/**
 * What somebody changes in a plan that a colleague has carried out by then holds for what is left of it, and for the land that he
 * adds: the colleague has told how his part was done. Gives the changes of the plans, and one without an id that is still to be made.
 *
 * Petr has done A of a plan for A and B. The office still sees both, adds C and wants 3 l/ha: that becomes a plan for B and C, with 3 l/ha.
 */
export function changesOfRest({ before = {}, opened, ...told }: ActivityEdits, stored: Activity): ActivityEdits[] {
  const parts = partsOf(stored)
  const wanted = { ...opened, ...told } as Activity
  const [had, has] = [(before.land_areas ?? opened?.land_areas ?? []) as Land, wanted.land_areas ?? []]
  const hectaresIn = (areas: Land, field: string) =>
    areas.find(({ land_area_id }) => land_area_id === field)?.covered_area
  const isOut = (field: string) => fieldsIn(had).includes(field) && !fieldsIn(has).includes(field)
  const typed = has.filter(
    ({ land_area_id: field, covered_area }) => !!field && covered_area !== hectaresIn(had, field),
  )
  const known = [had, ...parts.map(part => part.land_areas)].flatMap(fieldsIn)
  const added = typed.filter(({ land_area_id: field }) => !known.includes(field))
  const changed = Object.keys(before).filter(field => field !== 'land_areas')

  const left = plansWith(fieldsIn(had), parts)
  if (!left.length && added.length) {
    const custom_attributes = { ...opened?.custom_attributes, ...told.custom_attributes }
    return [planOn({ ...wanted, custom_attributes }, added)]
  }
  return left.flatMap((plan, i) => {
    const kept = plan.land_areas!.filter(({ land_area_id: field }) => !isOut(field))
    const land_areas = [
      ...kept.map(area => typed.find(({ land_area_id }) => land_area_id === area.land_area_id) ?? area),
      ...(i ? [] : added),
    ]
    const ofLand = same(land_areas, plan.land_areas) ? {} : only(planOn(plan, land_areas), BY_LAND)
    const values = { ...ofLand, ...only(planOn(wanted, land_areas), changed) }
    const seen = {
      ...only(plan, Object.keys(values)),
      ...('custom_attributes' in before && only(before, ['custom_attributes'])),
    }
    return Object.keys(values).length ? { ...values, _id: plan._id, before: seen } : []
  })
}

/** Ids that are worked out for one question: so many take a quarter of a second, in which everybody else waits. */
const MOST_TRIED = 200_000
/** To read one work takes as long as to work out so many ids. */
const IDS_PER_WORK = 200

/** The work from which a device without a signal has divided this rest; the id of a rest begins like that of its work. */
export function dividedFor(rest: string, fields: readonly string[], which: Selector = {}): Activity | undefined {
  const begin = rest.slice(0, 8)
  // no digit of an id comes after f
  const alike = { _id: { $gte: begin, $lt: `${begin}g` } }
  const limit = Math.ceil(MOST_TRIED / Math.max(fields.length, IDS_PER_WORK))
  return Activities.find(ownedWhere(all(alike, live, which)), { limit })
    .fetch()
    .find(({ _id }) => fields.some(field => idFrom(_id, field) === rest))
}

/** The whole of the work off which a phone without a signal has divided this rest; the server doesn't know the rest yet. */
function wholeKnownBy(id: string, fields: readonly string[]): string {
  const part = dividedFor(id, fields)
  return part ? firstWorkOf(part) : id
}

/** Refuses fields that others have done already, by a `part` of the same plan. */
function mustNotBeDone(finished: readonly string[], parts: readonly Activity[]): void {
  const doneByOthers = parts.filter(part => part.done !== false).flatMap(part => fieldsIn(part.land_areas))
  const twice = finished.filter(field => doneByOthers.includes(field))
  if (!twice.length) return
  if (twice.length === finished.length) throw new Failure('activity.not_saved', 'activities.form.doneByOthers')
  const names = Fields.find(owned(twice)).frozen().map(nameOfField)
  throw new Failure('activity.not_saved', t('activities.form.partlyDone', { fields: names.join(', ') }))
}

/**
 * The land on which somebody has carried out a plan that the office has changed since he saw it. Nothing where the plan's own holds.
 *
 *   he saw       by now the plan is for               he has done
 *   A, B         A, B, C                              A, B
 *   A, B         A                                    A, B
 *   A, B         A, as a colleague has done B         the plan's: A
 *   A, B         A, C, as B has become C              the plan's: A, C
 *   A with 4 ha  A with 3 ha                          A with 4 ha
 *   A with 4 ha  A with 3 ha, as it was measured      the plan's: 3 ha
 */
function landSeen({ done, before, opened }: ActivityEdits, stored: Activity): Land | undefined {
  if (!done || !before || opened?.done !== false) return undefined
  const [has, had] = [stored.land_areas ?? [], opened.land_areas ?? []]
  const [kept, keptAsSeen] = [within(has, had), within(had, has)]
  const isResized = isOther({ land_areas: kept }, { land_areas: keptAsSeen })('land_areas')
  const [isAdded, isTakenOff] = [kept.length < has.length, keptAsSeen.length < had.length]
  // land that was divided or measured anew is that of the day
  if (!kept.length || (isResized && stored.former_land)) return undefined
  // what others have done, or land that was divided, has a record of its own
  const others = partsOf(stored).filter(part => part._id !== stored._id)
  const isElsewhere = !!stored.former_land || others.some(part => !!within(had, part.land_areas).length)
  if (isTakenOff && (isAdded || isElsewhere)) return undefined
  return isAdded || isTakenOff || isResized ? had : undefined
}
const within = (areas: Land, others: Land = []): Land => {
  const fields = fieldsIn(others)
  return areas.filter(({ land_area_id: field }) => fields.includes(field))
}

/** The form that shows a work that was refused tells all of its land once more, though nobody has changed that there. */
function withoutSameLand(edits: ActivityEdits): ActivityEdits {
  const { before, land_areas } = edits
  if (!land_areas || !before?.land_areas || isOther({ land_areas }, before)('land_areas')) return edits
  return { ...without(edits, ['land_areas']), before: without(before, ['land_areas']) }
}

/**
 * Whoever finishes a part of a plan tells which fields are done: what the office has made of its land since is still to be done.
 * What was planned for all its land goes by hectares here too, unless he has said how much it was.
 */
export function asFinished(given: ActivityEdits, stored: Activity | undefined): ActivityEdits {
  if (stored?.done !== false) return given
  const edits = withoutSameLand(given)
  const { before, land_areas = landSeen(edits, stored) } = edits
  if (!land_areas) return edits
  const own = { ...edits, land_areas, ...(before && { before: { ...before, land_areas: stored.land_areas } }) }
  if (!leftToDo(own, stored).length) return edits.land_areas ? edits : own
  // he has done what he saw, without what the office has added since
  const seen = edits.opened?.land_areas ? edits.opened : stored
  return { ...own, ...doneOf(seen, land_areas as Land, edits) }
}

/** What somebody has done of the plan as he had `seen` it, told as a change of the `rest` that is left of it. */
function finishedOf(rest: Activity, seen: Partial<Activity>, edits: ActivityEdits): ActivityEdits {
  const { before = {}, opened: _, ...told } = edits
  const land = (told.land_areas ?? seen.land_areas) as Land
  const changed = BY_LAND.filter(field => field in before || field === 'land_areas')
  const isLeft = (area: Land[number]) => fieldsIn(rest.land_areas).includes(area.land_area_id)
  return {
    ...told,
    ...only(doneOf(seen, land, told), ['land_areas', 'inputs', 'activity_data']),
    _id: rest._id,
    before: { ...before, ...only(rest, changed) },
    opened: { ...planOn(seen, seen.land_areas!.filter(isLeft)), done: false } as Partial<Activity>,
  }
}

/** What somebody has done of the plan as he had `seen` it, as a work of its own: nobody plans it any more. */
function finishedAnew(seen: Partial<Activity>, { before: _, opened: __, ...told }: ActivityEdits): ActivityEdits {
  const custom_attributes = { ...seen.custom_attributes, ...told.custom_attributes }
  const work = { ...seen, ...told, custom_attributes, _id: undefined } as ActivityEdits
  return { ...work, ...finishedBy(currentCaller().userId, seen as Activity, work) }
}

/**
 * Turns what somebody tells of a plan into a change of what is left of it: two may have opened one plan and each done his part.
 *
 * Petr and Eva see a plan for the fields A, B and C. Petr has done A: the record is his work on A from then on (`stored`), and B
 * and C have a plan of their own (`rest`). Eva has `seen` the plan for all three, and tells that she has done B (`edits`): that is a
 * part of the rest, and Petr's work stays as it is.
 */
export function inWhatIsLeft(edits: ActivityEdits, stored: Activity | undefined): ActivityEdits {
  const { _id, before, opened: seen } = edits
  const isPlanFinished = edits.done && seen?.done === false
  if (!_id || !before || !isPlanFinished) return edits
  const isThere = !!stored && !stored.archived
  const isStillPlanned = isThere && stored.done === false
  // the plan is still there, or all of it is said to be done
  if (isStillPlanned || (stored && !leftToDo(edits, stored).length)) return edits

  const planned = fieldsIn(before.land_areas ?? seen.land_areas)
  const finished = toldIn(edits).filter(field => planned.includes(field))
  // who has done the same may tell more of it
  if (isThere && same(fieldsIn(stored.land_areas).sort(), [...finished].sort())) return edits

  const parts = partsOf(stored ?? { _id: wholeKnownBy(_id, planned) })
  mustNotBeDone(finished, parts)
  const [rest] = plansWith(finished, parts)
  if (rest) return finishedOf(rest, seen, edits)
  return isThere ? finishedAnew(seen, edits) : edits
}
