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

/** Tells which fields somebody else has divided off since a work had this land: they have a record already. */
export function dividedOff(had: unknown, has: unknown): (row: { land_area_id?: string | null | undefined }) => boolean {
  const [before, now] = [had, has].map(
    areas => new Set(((areas ?? []) as { land_area_id?: unknown }[]).map(area => area.land_area_id)),
  )
  return ({ land_area_id: id }) => before!.has(id) && !now!.has(id)
}

/** Saves a work and the record of what it leaves out, or neither. */
export function saveWithNext({ other_crops, ...edits }: ActivityEdits): SavedWork {
  const stored = edits._id && Activities.findOne(edits._id)
  const isGone = dividedOff(stored && edits.before?.land_areas, stored && stored.land_areas)
  const land_areas = other_crops?.flatMap(crop => crop.rows).filter(row => !isGone(row))
  if (!land_areas?.length) return saveActivity(edits)
  // ahead of what the server alone makes: the device knows the record by this id too
  const id = newId()
  // a page can have it open without having its record
  const isHere = !edits._id || !currentCaller().isSimulation || !!stored
  const saved = isHere ? saveActivity(edits) : ({ ...edits.opened, ...edits } as Activity)
  return { ...saved, next: saveActivity(nextHarvest(saved, land_areas), id) }
}
