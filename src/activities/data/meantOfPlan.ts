import { mayBeOtherLand } from '../../fields/data/sizeChange.ts'
import { only, same } from '../../platform/data.ts'
import type { Activity } from './activityRecords.ts'
import type { Work } from './bothChanged.ts'
import { partsOfTime } from './timeOfWork.ts'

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
        .filter(isOther(stored, opened))
        .filter(field => field !== 'land_areas' || !isSameLand(stored as Partial<Activity>, opened))
    : []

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
  const changed = isCarriedOut ? SAID.filter(field => field in before).filter(isOther(stored, wanted)) : []
  const isTimed = !isCarriedOut && wanted.done !== false && ENDS.some(end => !same(wanted[end], opened[end]))
  const time = changed.length && !('done' in before) ? only(opened, partsOfTime) : {}
  return [
    {
      ...time,
      ...before,
      ...(isTimed && only(stored, ENDS)),
      ...only(opened, seen),
      ...Object.fromEntries(changed.map(field => [field, ONLY_PLANNED])),
    },
    { ...wanted, ...time, ...only(opened, seen) },
  ]
}
const ENDS = ['from_date', 'to_date'] as const
