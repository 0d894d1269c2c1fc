import { dayOf } from '../../core/data/dates.ts'
import { mayBeOtherLand } from '../../fields/data/sizeChange.ts'
import { currentCaller, only, same } from '../../platform/data.ts'
import type { Activity, ActivityDraft } from './activityRecords.ts'
import type { Work } from './bothChanged.ts'
import { finishedBy } from './finishing.ts'
import type { ActivityEdits } from './saving.ts'
import { isDayAlone } from './toldTime.ts'

/** What a plan says of the work itself. What the office, the stores and the registers add to it is nobody's work. */
const said = {
  activity_type: ({ activity_type }) => [activity_type],
  machine_id: ({ machine_id }) => [machine_id],
  // in whatever order
  land_areas: ({ land_areas }) =>
    (land_areas ?? []).map(({ land_area_id, covered_area }) => `${land_area_id || ''} ${covered_area || ''}`).sort(),
  inputs: ({ inputs }) =>
    (inputs ?? []).flatMap(({ input_id, input_name, dose, dose_unit, livestock }) => [
      input_id || input_name,
      dose,
      dose_unit,
      livestock?.number,
    ]),
  activity_data({ activity_data }) {
    const { tilling_type, crop_id, fertilizer_id, amount, unit, ...data } = activity_data ?? {}
    return [tilling_type, crop_id, fertilizer_id, amount, unit, data.yield, data.yield_unit]
  },
} satisfies Record<string, (work: Partial<Activity>) => unknown[]>
type Said = keyof typeof said
export const SAID = Object.keys(said) as readonly Said[]

export const isOther = (one: Work, other: Work) => (field: Said) => {
  const [first, second] = [one, other].map(work => said[field](work as Partial<Activity>).map(value => value || null))
  return !same(first, second)
}

/** Whether one says something in a field that the other doesn't. What nobody has filled in is said by nobody. */
const saysMore = (one: Work, other: Work) => (field: Said) => {
  const [first, second] = [one, other].map(work => said[field](work as Partial<Activity>))
  return first!.some(value => value && !second!.includes(value))
}

type Opened = Partial<Activity> | undefined

/** Whether a plan names other fields than somebody saw in it only because those were divided or joined since. */
function isSameLand(
  { land_areas: now = [], former_land }: Partial<Activity>,
  { land_areas: seen = [] }: Partial<Activity>,
) {
  if (!former_land) return false
  const { before, since } = former_land
  const saidOf = (areas: typeof before) => said.land_areas({ land_areas: areas })
  const isIn = (areas: typeof before) => (area: (typeof before)[number]) =>
    areas.some(other => same(saidOf([other]), saidOf([area])))
  const hectares = (areas: typeof before) => areas.reduce((sum, { covered_area = 0 }) => sum + covered_area, 0)
  return (
    same(saidOf(now), saidOf(since)) &&
    before.every(isIn(seen)) &&
    seen.every(area => isIn(before)(area) || isIn(now)(area)) &&
    !mayBeOtherLand(hectares(seen), hectares(now))
  )
}

/** What has been changed in a plan since somebody opened it who says by now that it is done. */
export const changedInFinished = (stored: Work, opened: Opened, before: Work, { done }: Work): readonly Said[] =>
  opened?.done === false && 'done' in before && done !== false
    ? SAID.filter(field => !(field in before))
        .filter(stored.done === false ? isOther(stored, opened) : saysMore(opened, stored))
        .filter(field => field !== 'land_areas' || !isSameLand(stored as Partial<Activity>, opened))
    : []

/**
 * How a work was done is known to whoever has done it, whatever the office has made of its plan meanwhile. To which store its crop
 * goes the office may have chosen.
 */
const HOW: readonly (keyof Activity)[] = [
  'activity_type',
  'application_type',
  'inputs',
  'water',
  'machine_id',
  'implements',
  'driver_id',
  'coworkers',
  'fuel',
]

/** The products that somebody has used, with the dose or the reason that only the office has told. */
function withAdded({ inputs }: ActivityDraft, seen: ActivityDraft, stored: ActivityDraft): ActivityDraft['inputs'] {
  return inputs?.map(input => {
    const isSame = ({ id, input_id, input_name }: typeof input) =>
      id === input.id && (input_id || input_name) === (input.input_id || input.input_name)
    const [before, now] = [seen, stored].map(plan => plan.inputs?.find(isSame))
    if (!now) return input
    const isDoseAdded = !input.dose && !before?.dose && now.dose
    const isReasonAdded = !input.protection?.reason && !before?.protection?.reason && now.protection?.reason
    return {
      ...input,
      ...(isDoseAdded && only(now, ['dose', 'dose_unit'])),
      ...(isReasonAdded && {
        protection: { ...input.protection, ...only(now.protection, ['reason', 'targetOrganism']) },
      }),
    }
  })
}

/**
 * Whoever has carried out a plan that the office has changed meanwhile did it as he says, and otherwise as he saw it there. What he
 * neither saw nor told is a question.
 */
export function asCarriedOut(edits: ActivityEdits, stored: Activity | undefined): ActivityEdits {
  const { before, opened, done, activity_type = opened?.activity_type } = edits
  if (!before || !done || opened?.done !== false || stored?.done !== false) return edits
  // with another kind of work the office has changed what belongs to that
  const isOtherKind = ![opened.activity_type, activity_type].includes(stored.activity_type)
  const [had, has] = [opened, stored].map(plan => plan.activity_data?.store_item_id || null)
  const his = had === has ? [...HOW, 'activity_data' as const] : HOW
  const seen = changedInFinished(stored, opened, before, edits).filter(
    field => field !== 'land_areas' && (isOtherKind || (his.includes(field) && said[field](opened).some(Boolean))),
  )
  const values = { ...Object.fromEntries(seen.map(field => [field, opened[field] ?? null])), ...edits }
  const known = [...seen, ...his.filter(field => field in before)]
  return {
    ...values,
    ...(known.includes('inputs') && values.inputs && { inputs: withAdded(values, opened, stored) }),
    before: { ...before, ...Object.fromEntries(known.map(field => [field, stored[field]])) },
  }
}

/** Stands for what a plan had where a work has taken its place: equal to nothing that is stored. */
const ONLY_PLANNED = 'planned'

/**
 * What a change of a plan means beside the fields that it names. Whoever finishes a plan has done what he saw there, and at
 * his own time, whenever it was planned by then. Whoever changes what is to be done doesn't mean what somebody has done since.
 */
export function meantOfPlan(
  stored: Activity,
  opened: Opened,
  before: Work,
  wanted: Work,
): [before: Work, wanted: Work] {
  if (opened?.done !== false) return [before, wanted]
  const isCarriedOut = stored.done !== false
  // on the day of the work a plan may have the land that he saw, though it has less by now
  const seen = changedInFinished(stored, opened, before, wanted).filter(isOther(wanted, opened))
  const changed = isCarriedOut ? SAID.filter(field => field in before).filter(saysMore(stored, wanted)) : []
  const isTimed = !isCarriedOut && wanted.done !== false && ENDS.some(end => !same(wanted[end], opened[end]))
  return [
    {
      ...before,
      ...(isTimed && only(stored, ENDS)),
      ...only(opened, seen),
      ...Object.fromEntries(changed.map(field => [field, ONLY_PLANNED])),
    },
    { ...wanted, ...only(opened, seen) },
  ]
}
const ENDS = ['from_date', 'to_date'] as const

/** What is left of some edits once these fields are settled otherwise. */
export const without = <V extends object>(edits: V, fields: readonly string[]): V =>
  Object.fromEntries(Object.entries(edits).filter(([field]) => !fields.includes(field))) as V

/**
 * Whoever ticks off a plan that a colleague has carried out by then needn't have said more than that: the form fills in when it
 * was planned, who does it and from which tank. What the colleague has told of these stands.
 */
export function withoutUntold(edits: ActivityEdits, stored: Activity | undefined): ActivityEdits {
  const { before, opened, from_date, to_date, driver_id, coworkers, fuel } = edits
  if (!stored || stored.done === false || !before || !edits.done || opened?.done !== false) return edits
  const { userId } = currentCaller()
  const isTimeOfPlan = ENDS.every(end => same(edits[end], opened[end]))
  // who ticks it off ahead of its day has done it by that moment
  const isAhead = same(from_date, to_date) && !!from_date && !!opened.from_date && opened.from_date > from_date
  const isHisDay = (isDayAlone(edits) || isAhead) && dayOf(from_date) === dayOf(stored.from_date)
  const isDriverOfPlan =
    !!stored.driver_id && driver_id === finishedBy(userId, opened as Activity, { done: true }).driver_id
  const untold = [
    ...(isTimeOfPlan || isHisDay ? ENDS : []),
    ...(driver_id && isDriverOfPlan ? ['driver_id'] : []),
    ...(fuel && !fuel.consumed && !opened.fuel?.consumed && stored.fuel ? ['fuel'] : []),
  ]
  // who drove by the colleague's word hasn't helped him
  const helpers = coworkers && { coworkers: coworkers.filter(id => id !== stored.driver_id) }
  return {
    ...without(edits, untold),
    ...helpers,
    // he was there too
    ...(untold.includes('driver_id') && finishedBy(userId, { ...stored, done: false }, { done: true, ...helpers })),
    before: without(before, untold),
  }
}
