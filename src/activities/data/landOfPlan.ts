import { addDays, dayOf, toDate } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { isForAnInstant } from '../../fields/data/endedFields.ts'
import { type Field, Fields, withoutOutline } from '../../fields/data/fieldRecords.ts'
import { onResized } from '../../fields/data/listedFields.ts'
import { hectaresOn } from '../../fields/data/pastLand.ts'
import { owned } from '../../platform/data.ts'
import type { Activity, ActivityDraft } from './activityRecords.ts'
import { isArchivedBy } from './fieldsGone.ts'

// A plan goes on with its land: 12 ha were to be fertilised in March, in May the registry took half of them, and in June somebody
// writes down that it was done in March. That was on 12 ha.

type Land = NonNullable<Activity['land_areas']>
type Area = Land[number]

/** A field that was divided at noon has ended on the day on which its parts began: only these have the land then. */
function hasEnded({ valid_to }: Readonly<Field>, day: Date, others: readonly Readonly<Field>[]): boolean {
  if (!valid_to || dayOf(valid_to) > dayOf(day)) return false
  const hasFollowed = ({ valid_from }: Readonly<Field>) => valid_from >= valid_to && dayOf(valid_from) === dayOf(day)
  return dayOf(valid_to) < dayOf(day) || others.some(hasFollowed)
}

const wasThere = (field: Readonly<Field>, day: Date, others: readonly Readonly<Field>[]) =>
  dayOf(field.valid_from) <= dayOf(day) &&
  !hasEnded(field, day, others) &&
  !isForAnInstant(field) &&
  !isArchivedBy(field, day)

const isOn = (areas: readonly Area[]) => (area: Area) =>
  areas.some(({ land_area_id }) => land_area_id === area.land_area_id)
const isSameIn = (areas: readonly Area[]) => (area: Area) =>
  areas.some(other => isOn([other])(area) && round((other.covered_area ?? 0) - (area.covered_area ?? 0), 2) === 0)

/**
 * The land that a plan, or the work that it has become, has `to` a day, given what it has on another: the fields that were there
 * then, as large as they were. Where somebody has changed its hectares since, its fields stay.
 */
function landOnDay(
  { land_areas = [], former_land }: Pick<Activity, 'land_areas' | 'former_land'>,
  from: Date,
  to: Date,
): Land {
  const { before = [], since = [] } = former_land ?? {}
  // of a field that has become smaller, what the plan had before tells more
  const known = [...new Map([...since, ...before].map(area => [area.land_area_id, area])).values()]
  const ids = [...land_areas, ...known].map(({ land_area_id }) => land_area_id)
  const fields = new Map(
    Fields.find(owned(ids), withoutOutline)
      .frozen()
      .map(field => [field._id, field]),
  )
  /** What was for all that a field `had` is for all of it on the day. */
  function measured(area: Area, day: Date, had: (field: Readonly<Field>) => number | undefined): Area {
    const field = fields.get(area.land_area_id)
    const [size, hectares] = field ? [had(field), hectaresOn(field, day)] : []
    return field && hectares && hectares !== size
      ? onResized([area], { field: { ...field, size }, size: hectares })[0]!
      : area
  }
  const knownOn = (day: Date) =>
    known
      .filter(area => {
        const field = fields.get(area.land_area_id)
        return field ? wasThere(field, day, [...fields.values()]) : isOn(land_areas)(area)
      })
      .map(area => measured(area, day, ({ size }) => area.full_area ?? size))

  const isUnchanged = [since, knownOn(from)].some(areas => areas.length && areas.every(isSameIn(land_areas)))
  const land = isUnchanged ? knownOn(to) : []
  if (!land.length) return land_areas.map(area => measured(area, to, field => hectaresOn(field, from)))
  const others = land_areas.filter(area => !isOn(known)(area))
  return [...land.map(area => ({ ...land_areas.find(isOn([area])), ...area })), ...others]
}

export const wasPlanned = ({ planned, done }: Partial<Activity>): boolean => !!planned || done === false

/** What is still to be done has the land that is left after all changes of today. */
const dayOfLand = ({ done, from_date }: ActivityDraft): Date =>
  (done !== false && toDate(from_date)) || addDays(new Date(), 1)

/**
 * What changes in the land of a `stored` plan that is carried out, or whose work was on another day than it said first, where
 * nobody says a word of it.
 */
export function onLandOfDay(stored: Partial<Activity> | undefined, work: ActivityDraft): Pick<Activity, 'land_areas'> {
  const { land_areas } = work as Activity
  if (!stored || !land_areas?.length || !wasPlanned(stored)) return {}
  const [from, to] = [dayOfLand(stored), dayOfLand(work)]
  if (dayOf(from) === dayOf(to)) return {}
  const land = landOnDay({ ...stored, land_areas }, from, to)
  // whoever puts the day right has worked as much as he said, unless it was on other fields then
  const isDone = stored.done !== false && work.done !== false
  return isDone && land.length === land_areas.length && land.every(isOn(land_areas)) ? {} : { land_areas: land }
}

/** Whether two lists name the same fields with the same hectares. */
export const areOnSameLand = (one: Land = [], other: Land = []): boolean =>
  one.length === other.length && one.every(isSameIn(other))
