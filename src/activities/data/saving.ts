import { addDays, dayOf, toDate } from '../../core/data/dates.ts'
import { formatDate } from '../../core/data/formatting.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import { type Attributes, withAttributes } from '../../definitions/data/attributeChanges.ts'
import { CustomObjects } from '../../definitions/data/customObjects.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import { hectaresOn } from '../../fields/data/pastLand.ts'
import { MImplements } from '../../machines/data/implementRecords.ts'
import { Machines } from '../../machines/data/machineRecords.ts'
import { Departments } from '../../people/data/departments.ts'
import {
  type AnyRecord,
  currentCaller,
  Failure,
  only,
  owned,
  record,
  same,
  type Selector,
  t,
  unauthorized,
} from '../../platform/data.ts'
import { StoreItems } from '../../stores/data/storeItems.ts'
import { Activities, type Activity, type ActivityDraft } from './activityRecords.ts'
import { isOfPlanDone } from './carriedOut.ts'
import { closedSince } from './closing.ts'
import { denormalize } from './denormalize.ts'
import { onLandThere } from './dividedPlan.ts'
import { fieldsGoneBy, isArchivedBy } from './fieldsGone.ts'
import { finishedBy } from './finishing.ts'
import { all, live } from './filterQuery.ts'
import { onLandOfDay } from './landOfPlan.ts'
import { meantOfPlan } from './meantOfPlan.ts'
import { mustBeOffered } from './offeredInputs.ts'
import { wasColleague } from './peopleOfDay.ts'
import { mayWrite, visible } from './rights.ts'
import { trackedArea } from './schemas/works.ts'
import { withHours } from './timeOfWork.ts'
import { unknownType } from './tables/typesOfWork.ts'
import { turnedInto } from './landAndInputsOfType.ts'
import { typeOfWork } from './typesOfWork.ts'
import { unchangedByOthers } from './unchangedByOthers.ts'
import { timeWorked } from './workTime.ts'

const GONE = 'packages.ui-vue-store.components.activitiesStore.feedbacks.activityDoesNotExist'
export const ARCHIVED = 'activities.archivedMeanwhile'
/** The details name the record that it was merged into. */
export const MERGED = 'activities.mergedMeanwhile'
/** The change was meant for what had been proposed, which is a colleague's work by now. */
export const CONFIRMED = 'activities.confirmedMeanwhile'
/** It was given to a colleague, and whoever sees his own work alone doesn't find it any more. */
export const WITH_OTHERS = 'activities.withOthers.told'
export const gone = () => new Failure('activity.not_saved', GONE)
/** There is nothing left of what was to be changed, whatever the change. */
export const isGone = (failure: unknown): boolean =>
  [GONE, WITH_OTHERS, ARCHIVED, MERGED, CONFIRMED].includes((failure as Partial<Failure>).reason ?? '')

/** The live record that this one's work counts in since a merge. */
export function holderOf({ merged_to }: Activity): Activity | undefined {
  const whole = merged_to ? Activities.findOne(owned(merged_to)) : undefined
  return whole?.archived ? holderOf(whole) : whole
}

/** Whoever has chosen proposals doesn't mean the works that colleagues have made of them since. */
export const isTakenOver = (
  { _id, is_not_confirmed, confirmed_by }: Pick<Activity, '_id' | 'is_not_confirmed' | 'confirmed_by'>,
  proposals: readonly string[] = [],
): boolean => !is_not_confirmed && proposals.includes(_id) && confirmed_by !== currentCaller().userId

/** Whether it is there, and the caller may change it. */
export function mayChange(id: string): boolean {
  const activity = Activities.findOne(all(owned(id), live, visible()))
  return !!activity && mayWrite(activity)
}
/** Whether there is such a work of the farm, though none that the caller may change. */
const isWithOthers = (id: string): boolean => !mayChange(id) && !!Activities.findOne(all(owned(id), live))

/** The live activity that the caller may change; he is told if there is none. */
export function writable(id: string, proposals?: readonly string[]): Activity {
  const activity = Activities.findOne(all(owned(id), visible()))
  if (!activity) throw isWithOthers(id) ? new Failure('activity.not_saved', WITH_OTHERS) : gone()
  const whole = activity.archived && holderOf(activity)
  if (whole) throw new Failure('activity.not_saved', MERGED, { merged_to: whole._id })
  if (activity.archived) throw new Failure('activity.not_saved', ARCHIVED)
  if (!mayWrite(activity)) throw unauthorized()
  if (isTakenOver(activity, proposals)) throw new Failure('activity.not_saved', CONFIRMED)
  return activity
}

/** Several at once, in the order asked for; either all of them can be changed, or none is. */
export const allWritable = (ids: readonly string[], proposals?: readonly string[]): Activity[] =>
  [...new Set(ids)].map(id => writable(id, proposals))

type Links = { item_move_id?: string | null | undefined }

/** Stock moves are linked by the warehouses alone: a link from a form could name any move. */
function withLinks<H extends Links>(given: H, stored: Links | undefined): H {
  const { item_move_id: _, ...rest } = given
  return { ...rest, ...(stored?.item_move_id && { item_move_id: stored.item_move_id }) } as H
}

const trackedKeys = Object.keys(trackedArea)

/** What only the GPS unit knows of a field stays with it. */
function withTracks(areas: NonNullable<ActivityDraft['land_areas']>, stored: Activity | undefined) {
  return areas.map(area => {
    const known = stored?.land_areas?.find(({ land_area_id }) => land_area_id === area.land_area_id) ?? {}
    return { ...Object.fromEntries(Object.entries(known).filter(([key]) => trackedKeys.includes(key))), ...area }
  })
}

const always = ['activity_type', 'from_date', 'to_date']

/**
 * The changed fields, as the type of the work takes them. The others stay as they are stored: the type may have been
 * given up since, or a limit been set that they don't keep.
 */
function tidy(given: ActivityDraft, stored: Activity | undefined): ActivityDraft {
  const known = Activities.getSchema(given.activity_type)
  if (!known) throw unauthorized()
  const isNews = (field: string) =>
    always.includes(field) || !same(given[field as keyof Activity], stored?.[field as keyof Activity])
  const isOther = given.activity_type !== stored?.activity_type
  const schema: AnyRecord = isOther
    ? known
    : record(Object.fromEntries(Object.entries(known.fields).filter(([field]) => isNews(field))))
  const from_date = given.from_date ?? stored?.from_date ?? new Date()
  const soonest = new Date(Math.max(Date.now(), toDate(from_date)?.getTime() ?? 0))
  try {
    // emptied fields come out as null, which empties the stored ones
    const to_date = given.to_date ?? stored?.to_date ?? soonest
    const whole = { ...given, from_date, to_date, year: given.year ?? stored?.year }
    return schema.clean(whole, { clearing: true }) as ActivityDraft
  } catch (fault) {
    const { reason, details } = fault as { reason?: string; details?: unknown }
    throw new Failure('incorect_form', reason, details)
  }
}

const peopleOf = ({ driver_id, coworkers, assignees }: ActivityDraft) =>
  [...new Set([driver_id, ...(coworkers ?? []), ...(assignees ?? [])])].filter(id => !!id) as string[]

const isRecord = (id: string) => /^[0-9a-f]{24}$/.test(id)

/** What a work names of a farm's land, machines and stores. Another farm's would get its litres and its moves. */
const belongings = [
  { of: Fields, namedBy: ({ land_areas }: ActivityDraft) => land_areas?.map(area => area.land_area_id) ?? [] },
  {
    of: CustomObjects,
    namedBy: ({ custom_objects }: ActivityDraft) => custom_objects?.map(object => object.custom_object_id) ?? [],
  },
  { of: Machines, namedBy: ({ machine_id }: ActivityDraft) => [machine_id] },
  { of: MImplements, namedBy: (work: ActivityDraft) => work.implements ?? [] },
  {
    of: StoreItems,
    namedBy: ({ fuel, activity_data, inputs }: ActivityDraft) =>
      [fuel, activity_data, ...(inputs ?? [])].map(part => part?.store_item_id),
  },
]

/**
 * Work of a type, department or person that the farm doesn't have would stand in no list and in no sum. What is stored
 * stays.
 */
function mustBeOurs(work: ActivityDraft, stored?: Activity): void {
  // the page holds no more of them than it shows
  if (currentCaller().isSimulation) return
  const { activity_type: code, department_id: department } = work
  if (code !== stored?.activity_type && typeOfWork(code) === unknownType)
    throw new Failure('incorect_form', 'activities.form.unknownType')
  if (department && department !== stored?.department_id && !Departments.findOne(owned(department)))
    throw new Failure('incorect_form', 'activities.form.unknownDepartment')
  const known = new Set(stored && peopleOf(stored))
  // whoever has gone is given nothing that is still to be done
  const day = work.done === false ? undefined : work.from_date
  if (!peopleOf(work).every(id => known.has(id) || wasColleague(id, day)))
    throw new Failure('incorect_form', 'activities.form.unknownPerson')
  for (const { of, namedBy } of belongings) {
    const before = new Set(stored && namedBy(stored))
    const added = [...new Set(namedBy(work))].filter(id => id && !before.has(id)) as string[]
    // selects offer "unknown" and "none" too, which are no records
    const there = (asked: Selector) => (added.length ? of.find(asked).count() : 0)
    const ours = there(owned(added))
    if (there({ _id: { $in: added } }) > ours) throw new Failure('incorect_form', 'common.notFound')
    // somebody may have written it on a new field, and then not have sent that
    if (of === Fields && added.filter(isRecord).length > ours)
      throw new Failure('incorect_form', 'activities.form.fieldMissing')
  }
}

const ANIMALS = ['pasture', 'stalling', 'work_with_animals']

/** Stock and record books count by the hectare: what was spread or harvested on no land would be nothing to them. */
export function mustHaveLand(work: ActivityDraft): void {
  const isDone = !work.is_not_confirmed && work.done !== false
  const hasAmounts =
    !!work.activity_data?.yield || work.inputs?.some(({ input_type, dose }) => dose && !ANIMALS.includes(input_type))
  if (!isDone || !hasAmounts || typeOfWork(work.activity_type).work !== 'field') return
  if (!work.custom_objects?.length && !computeActivityCompleteArea(work))
    throw new Failure('incorect_form', 'activities.form.landMissing')
}

/**
 * A page that was left open still offers fields that have ended or were archived since, and work done there later would be
 * on nobody's land. What a record has said of that day before stays; plans go on to what takes the field's place.
 */
function mustHaveBeenThere(work: ActivityDraft, stored: Activity | undefined): void {
  const day = dayOf(work.from_date)
  if (work.done === false || !day) return
  const isSaid = stored && stored.done !== false && dayOf(stored.from_date) === day
  const idsOf = ({ land_areas }: ActivityDraft) => land_areas?.map(area => area.land_area_id) ?? []
  const before = isSaid ? idsOf(stored) : []
  const added = idsOf(work).filter(id => !before.includes(id))
  const [gone] = fieldsGoneBy(work.from_date, added)
  if (!gone) return
  const name = gone.name || gone.land_area?.ZKOD
  // a plan is finished without a look at its land, and may have no other
  const ended = stored?.done === false ? 'activities.form.plannedFieldEnded' : 'activities.form.fieldEnded'
  const reason = isArchivedBy(gone, work.from_date!)
    ? t('activities.form.fieldArchived', { name })
    : t(ended, { name, day: formatDate(gone.valid_to) })
  throw new Failure('incorect_form', reason)
}

/**
 * What the fields had on the day of the work: they may be measured anew later, and what was spread on a hectare stays what it
 * was. Whoever corrects the hectares of a work goes by what is known by now.
 */
function withWholeFields(areas: NonNullable<ActivityDraft['land_areas']>, day: Date, stored: Activity | undefined) {
  const fields = Fields.find(owned(areas.map(({ land_area_id }) => land_area_id)), { fields: measured }).frozen()
  const byId = new Map(fields.map(field => [field._id, field]))
  return areas.map(area => {
    const noted = stored?.land_areas?.find(({ land_area_id }) => land_area_id === area.land_area_id)
    // a plan was made for what the field had then
    const isCorrected = noted && (stored?.planned || noted.covered_area !== area.covered_area)
    const field = byId.get(area.land_area_id)
    const corrected = isCorrected && field && hectaresWorkedOn(field, day, area.covered_area)
    const full_area = corrected || area.full_area || (field && hectaresOn(field, day))
    return full_area ? { ...area, full_area } : area
  })
}
const measured = { size: 1, parcel: 1, can_update: 1 } as const

/** Who has worked a field on the day on which it was measured anew may say of it what it had until then. */
function hectaresWorkedOn(field: Parameters<typeof hectaresOn>[0], day: Date, worked: number | null | undefined) {
  const [size, before] = [hectaresOn(field, day), hectaresOn(field, addDays(day, -1))]
  return size && before && before > size && worked === before ? before : size
}

/** What a form sends of a stored activity: the changed fields, and what stood in them when editing began. */
export type ActivityEdits = ActivityDraft & {
  before?: Partial<Record<keyof Activity, unknown>> | undefined
  /** The whole record at that time; the device needs it should the record be deleted. */
  opened?: Partial<Activity> | undefined
  /** What else was harvested, and gets a record of its own together with this one. */
  other_crops?: readonly { rows: NonNullable<ActivityDraft['land_areas']> }[] | undefined
  /** Of a work that is written down anew, as its record is not there: the id that the device had for it. */
  known_as?: string | undefined
  /** The work `known_as` that is a colleague's, who has done the same: this one gets a record of its own, whoever may change his. */
  beside?: boolean | undefined
}

/**
 * The whole work as the form means it. With `before` it sends changed fields alone, and the others stay as they are stored; but the
 * land of a plan is that of the day on which it was carried out.
 */
function wholeWork(
  { before, ...given }: ActivityEdits,
  stored: Activity | undefined,
  turned: ActivityDraft | undefined,
): ActivityDraft {
  if (!before) return given
  const { custom_attributes } = given
  const attributes = custom_attributes !== undefined && {
    custom_attributes: withAttributes(
      stored?.custom_attributes,
      custom_attributes,
      before.custom_attributes as Attributes,
    ),
  }
  const whole = { ...stored, ...turned, ...given, ...attributes }
  return given.land_areas ? whole : { ...whole, ...onLandOfDay(stored, whole) }
}

/** A phone may have waited with one end of the work alone, which needn't fit where a colleague has moved the other. */
function mustFitOtherEnd({ before, ...given }: ActivityEdits, stored: Activity): void {
  const [end, other] = (['from_date', 'to_date'] as const).filter(field => given[field])
  if (end && !other && before?.[end]) unchangedByOthers(stored, only(before, [end]), { ...stored, [end]: given[end] })
}

/** Which records were joined or divided, and which filling has told of the fuel, is no matter of a form. */
const NOT_OF_FORMS = ['_id', 'merged_from', 'merged_to', 'divided_from', 'shifts', 'refueling_id']
const ofForm = (work: ActivityDraft): ActivityDraft =>
  Object.fromEntries(Object.entries(work).filter(([field]) => !NOT_OF_FORMS.includes(field)))

function mustBeHis(work: ActivityDraft, stored: Activity | undefined): void {
  if (mayWrite({ ...stored, ...work })) return
  // his own work stays his: by handing it over he would write down a colleague's
  const isHandedOver = stored && stored.activity_type === work.activity_type
  throw isHandedOver ? new Failure(601, 'activities.form.staysYours') : unauthorized()
}

/** What follows from the fields that a form holds, and what they keep that no form knows. */
function derivedFrom(work: ActivityDraft, stored: Activity | undefined): ActivityDraft {
  const { inputs, land_areas, fuel, activity_data, from_date, to_date, done, closed } = work
  const storedInput = (id: string | null | undefined) => stored?.inputs?.find(input => input.id === id)
  return {
    duration: to_date!.getTime() - from_date!.getTime(),
    ...(stored?.shifts && { time_worked: timeWorked({ ...stored, ...work } as Activity) }),
    ...(inputs && { inputs: inputs.map(input => withLinks(input, storedInput(input.id))) }),
    ...(fuel && { fuel: withLinks(fuel, stored?.fuel) }),
    ...(activity_data && { activity_data: withLinks(activity_data, stored?.activity_data) }),
    ...(land_areas && {
      land_areas: withTracks(withWholeFields(land_areas, from_date!, stored), stored),
      covered_area: computeActivityCompleteArea({ land_areas }),
    }),
    // a plan is no work done: record books and stores leave it out until it is
    ...(done === false && { planned: true }),
    closed: closedSince({ ...stored, done: done ?? stored?.done, closed: stored?.closed ?? closed }),
  }
}

/** Fields by which a work counts in stocks and record books. */
const COUNTED = ['activity_type', 'done', 'inputs', 'land_areas', 'activity_data'] as const

/** What a new record is called that is a part of another work. */
export type Part = Partial<Pick<Activity, '_id'>> & Required<Pick<Activity, 'divided_from'>>

/**
 * Saves an activity as a form holds it; what the form does not know keeps its stored value. What somebody else has made
 * of a changed field meanwhile is not overwritten.
 */
export function saveActivity({ _id, ...given }: ActivityEdits, part?: Part): Activity {
  const stored = _id ? writable(_id) : undefined
  const { opened, ...edits } = withHours(given, stored)
  const turned = stored && edits.activity_type ? turnedByForm(stored, edits.activity_type) : undefined
  const whole = wholeWork(edits, stored, turned)
  if (stored) mustFitOtherEnd(edits, stored)

  const told = ofForm(denormalize(tidy(whole, stored)))
  // a note for a plan makes nobody a helper of the colleague who has carried it out
  const isRemark = stored && isOfPlanDone({ done: edits.done, opened }, stored)
  const work = { ...told, ...(!isRemark && finishedBy(currentCaller().userId, stored, told)) }
  mustBeHis(work, stored)
  mustBeOurs(work, stored)
  mustBeOffered(work, stored)

  const values = { ...turned, ...work, ...derivedFrom(work, stored) }
  const there = stored?.done === false ? onLandThere({ ...stored, ...values } as Activity, edits) : {}
  const saved = { ...stored, ...values, ...there }
  if (COUNTED.some(field => field in values && !same(values[field], stored?.[field]))) mustHaveLand(saved)
  mustHaveBeenThere(saved, stored)
  if (!stored) return Activities.findOne(Activities.insert({ ...values, ...part }))!
  if (edits.before) unchangedByOthers(stored, ...meantOfPlan(stored, opened, edits.before, { ...whole, ...values }))
  Activities.change(stored._id, { $set: { ...values, ...there } })
  return Activities.findOne(stored._id)!
}

/** What the former type alone has is put aside; what comes back of the new one the form has shown, and sends. */
export function turnedByForm(stored: Activity, code: string) {
  const { activity_type: former = '', activity_data, activity_data_history } = stored
  if (code === former) return undefined
  return {
    ...turnedInto(stored, code, false),
    activity_data_history: { ...activity_data_history, [former]: activity_data },
  }
}

/** What the record itself has kept for a type that it comes back to, for changes that come from no form. */
export function keptFor({ activity_data_history, ...stored }: Activity, code: string): ActivityDraft {
  if (code === stored.activity_type) return {}
  const { land_areas, inputs } = turnedInto(stored, code)
  const activity_data = activity_data_history?.[code] as Activity['activity_data']
  return { ...(land_areas && { land_areas }), ...(inputs && { inputs }), ...(activity_data && { activity_data }) }
}
