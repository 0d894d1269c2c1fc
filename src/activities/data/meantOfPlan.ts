import { dayOf } from '../../core/data/dates.ts'
import { mayBeOtherLand } from '../../fields/data/sizeChange.ts'
import { currentCaller, only, same } from '../../platform/data.ts'
import type { Activity } from './activityRecords.ts'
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

/** Stands for what a plan had where a work has taken its place: equal to nothing that is stored. */
const ONLY_PLANNED = 'planned'

/**
 * What a change of a plan means beside the fields that it names. Whoever finishes a plan has done what he saw there. Whoever changes
 * what is to be done doesn't mean what somebody has done since.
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
  return [
    {
      ...before,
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
