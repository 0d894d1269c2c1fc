import { Units } from '../../core/data/units.ts'
import { type ChangedMeanwhile, currentCaller, Failure, idFrom, owned } from '../../platform/data.ts'
import { Activities, type Activity, type ActivityDraft } from './activityRecords.ts'
import { withBothNotes } from './bothNotes.ts'
import { asCarriedOut, isOfPlanDone, remarksOn } from './carriedOut.ts'
import {
  asFinished,
  changesOfRest,
  dividedFor,
  fieldsIn,
  firstWorkOf,
  inWhatIsLeft,
  keepPlanned,
  leftToDo,
  partsOf,
  takeFromPlans,
} from './dividedPlan.ts'
import { onFields } from './filterQuery.ts'
import { ofEachPiece } from './joiningRules.ts'
import { withoutUntold } from './meantOfPlan.ts'
import { type ActivityEdits, mayChange, type Part, saveActivity, writable } from './saving.ts'

// What one form tells may be several works. A record has one product, and each crop its own card, so what was harvested of two
// crops is written down as two; and what somebody has left out of a plan is still to be done.

/** The next work: the same people and machines went on where they had ended, and took as much diesel for each hectare. */
export function nextHarvest(work: ActivityDraft, land_areas: ActivityDraft['land_areas']): ActivityDraft {
  const { consumed, unit, store_item_id } = work.fuel ?? {}
  return {
    ...ofEachPiece(work),
    ...(unit === Units.L_HA.value && { fuel: { consumed, unit, store_item_id } }),
    from_date: work.to_date,
    to_date: work.to_date,
    land_areas,
    inputs: [],
    activity_data: { yield_unit: work.activity_data?.yield_unit },
  }
}

/** `next` is what else was harvested, and `rest` what is still to be done of a plan. */
export type SavedWork = Activity & { next?: Activity; rest?: Activity }

/** Tells which fields somebody else has divided off since a work had this land: they have a record already. */
export function dividedOff(had: unknown, has: unknown): (row: { land_area_id?: string | null | undefined }) => boolean {
  const [before, now] = [had, has].map(
    areas => new Set(((areas ?? []) as { land_area_id?: unknown }[]).map(area => area.land_area_id)),
  )
  return ({ land_area_id: id }) => before!.has(id) && !now!.has(id)
}

/**
 * Whoever divides a work makes the same record of the rest. What a colleague without a signal has written about it
 * belongs there, too.
 */
function idOfNext(workId: string, field: string | undefined): string {
  const id = idFrom(workId, field)
  return Activities.findOne(id) ? idOfNext(id, field) : id
}

/** A part of a work. A device without a signal knows it by the record `seen` there, and by the fields that this had then. */
const partOf = (work: Activity, seen: string, field: string | null | undefined): Part => ({
  _id: idOfNext(seen, field ?? undefined),
  divided_from: firstWorkOf(work),
})

/** What somebody has written of a rest can't be stored, as the work has not been divided after all. */
export const NOT_DIVIDED = 'activities.form.notDivided'

/** The work that still has the fields of a rest that was to be divided off it. */
function undivided(rest: string, land_areas: ActivityDraft['land_areas']): Activity | undefined {
  const fields = land_areas?.flatMap(({ land_area_id: id }) => id ?? []) ?? []
  return dividedFor(rest, fields, onFields(fields))
}

/** A work that is a colleague's by now, or gone, with all that it was divided into. */
function withOthers(id: string): { whole: string; parts: Activity[] } {
  const work = Activities.findOne(owned(id)) ?? { _id: id }
  return { whole: firstWorkOf(work), parts: mayChange(id) ? [] : partsOf(work) }
}
/** On one of these fields, if any are named. A plan is no work yet: whoever has carried it out writes that down. */
export const isDoneByOthers = (id: string, fields: readonly string[] = []): boolean =>
  withOthers(id).parts.some(
    ({ done, land_areas }) =>
      done !== false && (!fields.length || fieldsIn(land_areas).some(id => fields.includes(id))),
  )

/** Saves a work that the device knew by an id of which there is no record. The rest of another divides that now. */
function saveAnew({ known_as: id = '', beside, ...work }: ActivityEdits): SavedWork {
  // a colleague may have divided it since
  if (mayChange(id) && !beside) return saveWithNext({ ...work, _id: id })
  const whole = undivided(id, work.land_areas)
  if (!whole) {
    // what he has done of a colleague's plan is a part of that all the same
    const { whole: divided_from, parts } = withOthers(id)
    return saveWithNext(work, beside || parts.length ? { divided_from } : undefined)
  }
  const fields = new Set(work.land_areas?.map(area => area.land_area_id))
  const land_areas = whole.land_areas?.filter(area => !fields.has(area.land_area_id))
  // a colleague has kept these fields in it, and divided off the others
  if (!land_areas?.length) return saveWithNext({ ...work, _id: whole._id })
  saveActivity({ _id: whole._id, before: {}, land_areas })
  return saveWithNext(work, { _id: id, divided_from: firstWorkOf(whole) })
}

/** What a refusal over land that two have changed tells beside that: the fields that have records of their own by now. */
export interface Divided {
  divided?: readonly string[]
}

/** Saves a work. Whoever wants his own land in it is told what of that a colleague has divided off meanwhile. */
function saveOwnPart(edits: ActivityEdits, part?: Part): Activity {
  try {
    return saveActivity(edits, part)
  } catch (refusal) {
    const { error, reason, details } = refusal as Failure
    const had = fieldsIn(edits.before?.land_areas)
    if (error !== 'common.changedMeanwhile' || !edits._id || !had.length) throw refusal
    const stored = Activities.findOne(edits._id)!
    const has = fieldsIn(stored.land_areas)
    const divided = partsOf(stored)
      // what was only planned there is done by now
      .filter(part => !edits.done || part.done !== false)
      .flatMap(part => fieldsIn(part.land_areas))
      .filter(field => !has.includes(field))
    const wanted = fieldsIn(edits.land_areas)
    if (wanted.length && wanted.every(field => divided.includes(field)))
      throw new Failure('activity.not_saved', 'activities.form.dividedMeanwhile')
    throw new Failure(error, reason, { ...(details as ChangedMeanwhile), divided } satisfies Divided)
  }
}

/** Saves what somebody has changed in a plan that a colleague has carried out by then. */
function saveInRest(edits: ActivityEdits, work: Activity): SavedWork {
  writable(work._id)
  const changes = changesOfRest(edits, work)
  const done = partsOf(work).filter(part => part.done !== false && mayChange(part._id))
  const remarks = done.map(part => remarksOn(part, edits, !!changes.length || part._id !== work._id))
  const saved = changes.flatMap(change => {
    const { _id, land_areas } = change
    if (!_id) return saveActivity(change, partOf(work, work._id, fieldsIn(land_areas)[0]))
    if (!land_areas || land_areas.length) return saveActivity(change)
    Activities.remove(_id)
    return []
  })
  const remarked = remarks.flatMap(remark => (Object.keys(remark.before!).length ? saveActivity(remark) : []))
  return saved[0] ?? remarked[0] ?? work
}

/** Saves a work and the records of what it leaves out, or none of them. */
export function saveWithNext(given: ActivityEdits, part?: Part): SavedWork {
  if (given.known_as) return saveAnew(given)
  const recordOf = ({ _id }: ActivityEdits) => (_id ? Activities.findOne(owned(_id)) : undefined)
  const own = inWhatIsLeft(given, recordOf(given))
  const stored = recordOf(own)
  if (stored && isOfPlanDone(own, stored)) return saveInRest(own, stored)
  const told = withBothNotes(asCarriedOut(asFinished(own, stored), stored), stored)
  const { other_crops, ...edits } = withoutUntold(told, stored)
  if (edits._id && !stored && undivided(edits._id, edits.opened?.land_areas))
    throw new Failure('activity.not_saved', NOT_DIVIDED)
  const isGone = dividedOff(stored && edits.before?.land_areas, stored && stored.land_areas)
  const land_areas = other_crops?.flatMap(crop => crop.rows).filter(row => !isGone(row))
  const left = leftToDo({ ...edits, other_crops }, stored)
  // a page can have it open without having its record
  const isHere = !edits._id || !currentCaller().isSimulation || !!stored || !(left.length || land_areas?.length)
  const saved = isHere ? saveOwnPart(edits, part) : ({ ...edits.opened, ...edits } as Activity)
  takeFromPlans(saved, stored)

  const partWith = (field: string | null | undefined) => partOf(saved, given._id ?? saved._id, field)
  const plan = isHere ? stored : edits.opened
  const [first = left[0]] = leftToDo(given, undefined)
  const rest = left.length && plan?.done === false ? keepPlanned(plan, left, partWith(first)) : undefined
  const next = land_areas?.length
    ? saveActivity(nextHarvest(saved, land_areas), partWith(other_crops?.[0]?.rows[0]?.land_area_id))
    : undefined
  return { ...saved, ...(next && { next }), ...(rest && { rest }) }
}
