import { getUserName } from '../../accounts/data/userNames.ts'
import { Users } from '../../accounts/data/users.ts'
import { Failure, only, same, t } from '../../platform/data.ts'
import type { Activity, ActivityDraft } from './activityRecords.ts'
import { partsInWords, type Work } from './bothChanged.ts'
import { bothNotes } from './bothNotes.ts'
import { fieldsIn, planOn } from './dividedPlan.ts'
import { isOther, SAID } from './meantOfPlan.ts'
import type { ActivityEdits } from './saving.ts'
import { timeInWords } from './timeOfWork.ts'

// One carries out a plan while another changes it, and either may have no signal. How it was done is known to whoever has done it; what
// the office alone has said, as the store or the price, stands in his work, whichever of them is heard first.

/** Whether somebody changes a plan, and doesn't tick it off, that is carried out by then. */
export const isOfPlanDone = (
  { done, opened }: Pick<ActivityEdits, 'done' | 'opened'>,
  stored: Partial<Activity>,
): boolean => opened?.done === false && !done && stored.done !== false

export const CARRIED_OUT = 'activity.carried_out'
/** Tells who has carried out the plan that was to be changed, and with what. */
export function carriedOut(work: Activity): Failure {
  const who = getUserName(Users.findOne(work.driver_id ?? ''))
  const what = [who, ...partsInWords('inputs', work)].filter(Boolean).join(', ') || timeInWords(work)
  return new Failure(CARRIED_OUT, t('activities.form.carriedOut', { what }))
}

/** Refuses what somebody wanted of a plan, as his page had it `before`, that is carried out by then. */
export function mustBeOpen(work: Activity, before: Pick<Partial<Activity>, 'done'> | undefined): void {
  if (isOfPlanDone({ opened: before }, work)) throw carriedOut(work)
}

/** When a plan was to be done doesn't matter any more once it is. */
const TERM = ['done', 'from_date', 'to_date', 'deadline']
/** What may be added to a work without saying how it was done. */
const REMARKS = ['note', 'assignees', 'custom_attributes']
/** How a work was done is known to whoever has done it. Its land is told by itself. */
const HOW = [
  ...SAID.filter(field => field !== 'land_areas'),
  ...(['application_type', 'water', 'implements', 'driver_id', 'coworkers', 'fuel'] as const),
]

const isOfWork = (field: string): field is (typeof SAID)[number] => SAID.some(each => each === field)

type Part = Readonly<Record<string, unknown>>
const isSame = (field: string, one: Part, other: Part) => same(one[field] ?? null, other[field] ?? null)
/** What the office alone has said in these fields since somebody saw them in the plan. */
const added = (fields: readonly string[], own: Part, seen: Part, office: Part): Part =>
  only(
    office,
    fields.filter(field => office[field] && !isSame(field, office, seen) && isSame(field, own, seen)),
  )

/**
 * A product, diesel or a crop as it was used or brought in, with its store and its amount where the office alone has told these: the
 * office has named the store of a product since Petr `saw` it in the plan, and he has used it without a word of that.
 */
function withOffice<P extends object>(done: P, saw?: object | null, plan?: object | null, amount = '', unit = ''): P {
  const [own, seen, office] = [done, saw ?? {}, plan ?? {}] as [Part, Part, Part]
  // what a form has filled in nobody has chosen
  const chosen = own.store_filled_in ? seen : own
  const isStored = !!added(['store_item_id'], chosen, seen, office).store_item_id
  const isUntold = !!office[amount] && !own[amount] && !seen[amount]
  return {
    ...done,
    ...(isStored && only(office, ['store_item_id', 'store_filled_in'])),
    ...added(['new_in'], own, seen, office),
    ...(isUntold && only(office, [amount, unit])),
  } as P
}

/** The products, the diesel and the crop of a work, with what the office alone has said of them. */
function partsWithOffice(work: ActivityDraft, seen: ActivityDraft, office: ActivityDraft): ActivityDraft {
  const { inputs, fuel, activity_data: data } = work
  function product(input: Input): Input {
    const isSameInput = (other: Input) => other.id === input.id && nameOf(other) === nameOf(input)
    const [saw, plan] = [seen.inputs?.find(isSameInput), office.inputs?.find(isSameInput)]
    const own = input.protection ?? {}
    const reason = added(['reason', 'targetOrganism'], own, saw?.protection ?? {}, plan?.protection ?? {})
    return {
      ...withOffice(input, saw, plan, 'dose', 'dose_unit'),
      ...(Object.keys(reason).length && { protection: { ...own, ...reason } }),
    }
  }
  return {
    ...(inputs && { inputs: inputs.map(product) }),
    ...((fuel || !isSame('fuel', seen, office)) && {
      fuel: withOffice(fuel ?? {}, seen.fuel, office.fuel, 'consumed', 'unit'),
    }),
    ...(data && { activity_data: withOffice(data, seen.activity_data, office.activity_data) }),
  }
}
type Input = NonNullable<ActivityDraft['inputs']>[number]
const nameOf = ({ input_id, input_name }: Partial<Input>) => input_id || input_name

/** A plan for the fields of a work alone. */
const planOf = (work: ActivityDraft, plan: Partial<Activity>): ActivityDraft => {
  const fields = fieldsIn(work.land_areas)
  const isWhole = !fields.length || fieldsIn(plan.land_areas).every(field => fields.includes(field))
  return isWhole ? plan : planOn(plan, work.land_areas as NonNullable<Activity['land_areas']>)
}

/**
 * Whoever has carried out a plan that the office has changed meanwhile did it as he says, and otherwise as he saw it there: with 2 l/ha,
 * though the office wants 3 l/ha by now. A product that he neither saw nor told is a question.
 */
export function asCarriedOut(edits: ActivityEdits, stored: Activity | undefined): ActivityEdits {
  const { before, opened, done } = edits
  if (!before || !done || opened?.done !== false || stored?.done !== false) return edits
  const work = { land_areas: opened.land_areas, ...edits }
  const [seen, office] = [planOf(work, opened), planOf(work, stored)]
  // with another kind of work the office has changed what belongs to that
  const isOtherKind = !isSame('activity_type', opened, stored) && !isSame('activity_type', work, stored)
  const isChangedSince = (field: string) =>
    isOfWork(field)
      ? isOther(seen, office)(field) && (isOtherKind || isOther(seen, {})(field))
      : !isSame(field, seen, office)
  const asSeen = HOW.filter(field => !(field in edits) && isChangedSince(field))
  // a machine that the office alone has named is most likely the one
  const machine = !seen.machine_id && !!office.machine_id && only(office, ['machine_id'])
  const values = { ...machine, ...only(seen, asSeen), ...edits } as ActivityEdits
  return {
    ...values,
    ...partsWithOffice(values, seen, office),
    ...(!('price' in before) && !isSame('price', opened, stored) && only(office, ['price'])),
    before: { ...before, ...only(stored, [...HOW.filter(field => field in values), 'from_date', 'to_date']) },
  }
}

/** Whether the work was done like that anyway, or nobody has changed that. A tank without litres is what the form has proposed. */
function isMet(field: string, work: Work, told: Work, opened: Work): boolean {
  if (isOfWork(field)) return [work, opened].some(other => !isOther(other, told)(field))
  if (field !== 'fuel') return same(only(work, [field]), only(told, [field]))
  const known = [work, opened].flatMap(other => partsInWords(field, other))
  return partsInWords(field, told).every(litres => !litres || known.includes(litres))
}

/**
 * What the office has said of a plan and stands in this work all the same, which has carried it out by then. Where nothing of the plan
 * `isLeft`, whoever wanted more is told that it is done.
 */
export function remarksOn(
  work: Activity,
  { before = {}, opened = {}, ...told }: ActivityEdits,
  isLeft: boolean,
): ActivityEdits {
  const wanted = { ...opened, ...told } as Activity
  const [seen, office] = [planOf(work, opened), planOf(work, wanted)]
  const parts = partsWithOffice(work, seen, office)
  if (!isLeft) {
    const isDoneSo = (field: string) =>
      field === 'land_areas' ? isMet(field, work, wanted, opened) : isMet(field, { ...work, ...parts }, office, seen)
    const changesOfWork = Object.keys(before).filter(field => ![...TERM, ...REMARKS, 'price'].includes(field))
    if (!changesOfWork.every(isDoneSo)) throw carriedOut(work)
  }
  const changed = Object.keys(parts).filter(field => !isSame(field, parts, work))
  // where some of the plan is left, the new ones stand there, and those that the colleague has written stay with his part
  const remarks = REMARKS.filter(field => field in before && (!isLeft || isSame(field, work, seen)))
  const price = 'price' in before && isSame('price', work, seen) ? ['price'] : []
  const isNoted = 'note' in before && !isSame('note', work, seen)
  const notes = isNoted ? { note: bothNotes(work.note, told.note, opened.note) } : {}
  return {
    _id: work._id,
    opened,
    ...only(told, remarks),
    ...notes,
    ...only(office, price),
    ...only(parts, changed),
    before: { ...only(before, remarks), ...only(work, [...price, ...changed, ...Object.keys(notes)]) },
  }
}
