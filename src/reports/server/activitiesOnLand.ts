/*
 * Answers two report calls about works on land: the rows of fields and crops with their works, and
 * an overview made with `sumsOfWork`. Both go through `wholeBook`, so a change to its rows reaches
 * both. It turns the asked types into a selector for `cropBook` and gives it a callback that
 * builds each row, where `timesOf` works out the minutes.
 */
import { ActivityFilters } from '../../activities/data/activities.ts'
import { picked } from '../../activities/data/filterQuery.ts'
import { typeQuestions } from '../../activities/data/typesOfWork.ts'
import { minutesBetween, minutesWorked, shiftsOf } from '../../activities/data/workTime.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import type { Selector } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import {
  ActivitiesReportApi,
  type LandActivitiesRow,
  type LandActivity,
  type LandWorkAsked,
  sharesOf,
  sumsOfWork,
} from '../data/activitiesOnLand.ts'
import { activityRow, cropRow, type ActivityShare } from '../data/commonRows.ts'
import { cropBook, type OnLand, openedBook } from './cropBook.ts'

const { GROUP, ALL_TYPES } = ActivityFilters

/** A group of types goes before single ones. */
function typesAsked(types: readonly string[] | undefined, group: string | undefined): Selector {
  if (group === GROUP.ANIMALS) return { activity_type: { $in: typeQuestions.getAllAnimalActivityTypes() } }
  if (group === GROUP.PLANTS) return { activity_type: { $in: typeQuestions.getAllPlantsActivityTypes() } }
  // `ALL_TYPES` beside a single type doesn't widen the choice: that type alone is still asked for.
  // Left alone it gives an empty list, which `$in` would match with nothing, hence the other
  // branch, where scouts are left out.
  const chosen = picked(types).filter(type => type !== ALL_TYPES)
  return { activity_type: chosen.length ? { $in: chosen } : { $nin: [...ActivityType.SCOUTS] } }
}

/** Each part of a merged work took its time on its own fields, as long as the work still names them. */
function timesOf({ activity, land }: ActivityShare): Pick<LandActivity, 'duration' | 'fieldDuration'> {
  const { land_areas = [] } = activity
  let fieldDuration = 0
  for (const shift of shiftsOf(activity)) {
    const there = shift.land_areas?.filter(one => land_areas.some(area => area.land_area_id === one.land_area_id))
    // A shift on fields A and B of a work that now has B and C counts for B only. If it named just
    // A, or nothing, B and C share its time.
    const areas = there?.length ? there : land_areas
    const shares = sharesOf(
      Math.max(0, minutesBetween(shift.from_date, shift.to_date)),
      areas.map(area => Number(area.covered_area) || 0),
    )
    // `shares` follows the order of `areas`, so the index pairs them. A shift without this field
    // adds 0.
    areas.forEach((area, i) => (fieldDuration += area.land_area_id === land._id ? shares[i]! : 0))
  }
  // `duration` is of the whole work and comes again with each of its fields, so it can't be summed
  // over them.
  return { duration: Math.max(0, minutesWorked(activity)), fieldDuration }
}

function landActivity(work: ActivityShare, common: ReturnType<typeof activityRow>): LandActivity {
  const { activity, part } = work
  const { duration, fieldDuration } = timesOf(work)
  const { activity_type, activity_data } = activity
  // With 60 minutes on the field and a `part` of 0.5, the row gets 30.
  return {
    ...common,
    completeArea: computeActivityCompleteArea(activity),
    duration,
    activity_type,
    fieldDuration: fieldDuration * part,
    ...(activity_type === ActivityType.TILLING && { tilling_type: activity_data?.tilling_type }),
  }
}

/**
 * A row whose works are all filtered out by `shown` still comes back, with empty `activities`.
 */
const wholeBook = ({ activityTypes, activityGroup, ...asked }: OnLand<LandWorkAsked>): Promise<LandActivitiesRow[]> =>
  cropBook(asked, typesAsked(activityTypes, activityGroup), (_, areas) => ({ field, crop }, works, shown) => ({
    ...cropRow(field, crop),
    activities: works
      .filter(work => shown(work.activity))
      .map(work => landActivity(work, activityRow(field, work, areas))),
  }))
answer(ActivitiesReportApi.getReport, wholeBook)
answer(ActivitiesReportApi.getOverview, asked => openedBook(wholeBook, asked, sumsOfWork))
