import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { UnitTable } from '../../core/data/tables/units.ts'
import { textTable } from '../../platform/data.ts'
import { UserActivities } from './userActivities.ts'

interface Beginning {
  machine_id?: string | null | undefined
  activity_type?: string | null | undefined
  land_areas_ids?: readonly string[] | null | undefined
  from_date?: Date | null | undefined
  to_date?: Date | null | undefined
  done?: boolean | undefined
  feeding_category_id?: string | undefined
}

const dataOf: Partial<Record<string, object>> = {
  [ActivityType.HARVESTING]: { yield_unit: UnitTable.T_HA.value },
  [ActivityType.MOVINGTOFIELD]: { unit: UnitTable.T.value },
}
const herdOf: Partial<Record<string, string>> = {
  [ActivityType.PASTURING]: 'pasture',
  [ActivityType.STALLING]: 'stalling',
}

/** An activity to begin a form with. */
export function createActivity(given: Beginning) {
  const now = new Date()
  // its seconds tell it from a time that somebody has typed
  now.setUTCSeconds(now.getUTCSeconds() || 1, 0)
  const { from_date, to_date, machine_id = null, land_areas_ids, feeding_category_id, done } = given
  const activity_type = given.activity_type ?? ActivityType.NOT_SELECTED
  const herd = herdOf[activity_type]
  return {
    year: now.getFullYear(),
    machine_id,
    land_areas: (land_areas_ids ?? []).map(land_area_id => ({ land_area_id, covered_area: 0, field_crop_id: '' })),
    from_date: from_date ?? now,
    // work that began on a former day didn't go on until now
    to_date: to_date ?? from_date ?? now,
    duration: from_date && to_date ? to_date.getTime() - from_date.getTime() : 0,
    done,
    activity_type,
    activity_data: { ...dataOf[activity_type] },
    inputs: herd ? [{ input_type: herd, livestock: { feeding_category_id } }] : [],
  }
}

interface OnLand {
  land_areas?: readonly { covered_area?: number | null }[] | null
  land_areas_groups?: readonly { covered_area?: number | null }[] | null
}

/** Whether every field, or older group, says how much of it was worked. */
export function areCoveredAreasSetProperly({ land_areas, land_areas_groups }: OnLand): boolean {
  const places = [...(land_areas ?? []), ...(land_areas_groups ?? [])]
  return places.length > 0 && places.every(({ covered_area }) => !!covered_area)
}

const BASE = [
  'fertilizing',
  'spraying',
  'planting',
  'harvesting',
  'tilling',
  'pasturing',
  'irrigating',
  'stalling',
] as const
const nameOf = textTable('activities.base.', BASE)

/** Types for a generated form: the base ones, then the user's own. */
export const getAllActivityTypesOptions = (): { value: string; label: string }[] => [
  ...BASE.map(value => ({ value, label: nameOf(value) })),
  ...UserActivities.mine().map(type => ({ value: type.type_id, label: type.name })),
]
