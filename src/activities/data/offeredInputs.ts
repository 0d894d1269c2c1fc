import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'
import { EagriFertilizersNitro } from '../../eagri/data/codeLists/fertilizers.ts'
import { EagriPlantsProtections } from '../../eagri/data/codeLists/protections.ts'
import { currentCaller, Failure, ownedWhere, t } from '../../platform/data.ts'
import type { Activity, ActivityDraft } from './activityRecords.ts'

const deleted = (id: string) => ownedWhere({ _id: id, archived: { $ne: null } }, true)
const deletedName: Readonly<Record<string, (id: string) => string | undefined>> = {
  fertilizer: id => EagriFertilizersNitro.findOne(deleted(id))?.NAZ,
  protection: id => EagriPlantsProtections.findOne(deleted(id))?.OJP,
  crop: id => EagriCrops.findOne(deleted(id))?.['lpi:NAZEV'],
}

const chosen = ({ inputs, activity_data }: Pick<ActivityDraft, 'inputs' | 'activity_data'>) => [
  ...(inputs ?? []).map(({ input_type, input_id }) => ({ type: input_type, id: input_id })),
  { type: 'fertilizer', id: activity_data?.fertilizer_id },
]

/** A page that was left open still offers what the farm has deleted since. Records that hold it keep it. */
export function mustBeOffered(work: ActivityDraft, stored: Activity | undefined): void {
  // the page holds no more of the registers than it shows
  if (currentCaller().isSimulation) return
  const held = new Set(
    [stored, ...Object.values(stored?.left_behind ?? {})].flatMap(part => chosen(part ?? {}).map(({ id }) => id)),
  )
  for (const { type, id } of chosen(work)) {
    const name = id && !held.has(id) && deletedName[type]?.(id)
    if (name) throw new Failure('incorect_form', t('activities.form.inputDeleted', { name }))
  }
}
