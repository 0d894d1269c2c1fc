import { addDays } from '../../../core/data/dates.ts'
import { ActivityType } from '../../../core/data/tables/activityTypes.ts'
import { minutesBetween } from '../workTime.ts'

type Land = readonly { land_area_id?: string | null | undefined }[] | undefined
interface Driven {
  activity_type?: string | undefined
  driver_id?: string | null | undefined
  coworkers?: readonly string[] | undefined
  land_areas?: Land
  length_told?: Date | null | undefined
  proposed_by_scout?: boolean | undefined
  user_confirmed?: boolean | undefined
  rewritten?: object | undefined
}
/** Days after which books may be printed, and wages paid. */
const MAKES_ROOM_FOR = 7
/** Minutes in which somebody writes down his whole day. */
const IN_ONE_GO = 30
/**
 * Works as they stand in the days of one person who writes down another one. What a colleague has driven or helped with stays where it is,
 * and so does what was confirmed, has come back out of a merge, or was told long ago. So does a spraying on other land that was told by
 * itself: its hours are printed, and whoever sprays in the evening, for the bees, may write down the rest of his day after that.
 * What a machine has found is most likely the same work, unless both lie on other land.
 */
export function asHoursOf(person: string | null | undefined, written: Driven) {
  const { land_areas: land = [], length_told: told, proposed_by_scout: isFound } = written
  const first = addDays(new Date(), -MAKES_ROOM_FOR)
  const fields = new Set(land.map(({ land_area_id }) => land_area_id))
  const isToldAlone = (time: Date) => minutesBetween(time, told ?? new Date()) > IN_ONE_GO
  return <W extends Driven>(work: W): W => {
    const { activity_type, driver_id, coworkers, land_areas, length_told, user_confirmed, rewritten } = work
    const isElsewhere = !land_areas?.some(({ land_area_id }) => fields.has(land_area_id))
    const isSame = isFound && !(isElsewhere && fields.size && land_areas?.length)
    const isFree =
      driver_id === person &&
      !coworkers?.length &&
      !!length_told &&
      length_told >= first &&
      !user_confirmed &&
      !rewritten &&
      !isSame &&
      !(activity_type === ActivityType.SPRAYING && isElsewhere && isToldAlone(length_told))
    return isFree ? work : { ...work, length_told: undefined }
  }
}
