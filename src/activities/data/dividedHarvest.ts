import { Units } from '../../core/data/units.ts'
import { currentCaller, newId } from '../../platform/data.ts'
import { Activities, type Activity, type ActivityDraft } from './activityRecords.ts'
import { ofEachPiece } from './joiningRules.ts'
import { type ActivityEdits, saveActivity } from './saving.ts'

// A record has one product, and each crop its own card: what was harvested of two crops is written down as two works.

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

/** `next` has the fields that the form has left out. */
export type SavedWork = Activity & { next?: Activity }

/** Somebody else has divided the same work meanwhile, so that the field has a record already. */
function wasDividedOff(field: string, { _id, before }: ActivityEdits): boolean {
  const has = (areas: unknown) =>
    ((areas ?? []) as { land_area_id: string }[]).some(area => area.land_area_id === field)
  const stored = _id && Activities.findOne(_id)
  return !!stored && has(before?.land_areas) && !has(stored.land_areas)
}

/** Saves a work and the record of what it leaves out, or neither. */
export function saveWithNext({ other_crops, ...edits }: ActivityEdits): SavedWork {
  const land_areas = other_crops?.flatMap(crop => crop.rows).filter(row => !wasDividedOff(row.land_area_id, edits))
  if (!land_areas?.length) return saveActivity(edits)
  // ahead of what the server alone makes: the device knows the record by this id too
  const id = newId()
  // a page can have it open without having its record
  const isHere = !edits._id || !currentCaller().isSimulation || !!Activities.findOne(edits._id)
  const saved = isHere ? saveActivity(edits) : ({ ...edits.opened, ...edits } as Activity)
  return { ...saved, next: saveActivity(nextHarvest(saved, land_areas), id) }
}
