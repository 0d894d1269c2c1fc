import { Activities } from '../../../activities/data/activityRecords.ts'
import { ownedWhere } from '../../../platform/data.ts'

/** Has all work that names one card name the other. Their moves have gone over already, so no hook may run. */
export function renameCard(from: string, to: string): void {
  const named = ['inputs.store_item_id', 'fuel.store_item_id', 'activity_data.store_item_id']
  const renamed = <H extends { store_item_id?: string | undefined }>(holder: H): H =>
    holder.store_item_id === from ? { ...holder, store_item_id: to } : holder
  for (const work of Activities.find(ownedWhere({ $or: named.map(path => ({ [path]: from })) })).fetch()) {
    const { inputs, fuel, activity_data } = work
    const changed = {
      ...(inputs && { inputs: inputs.map(renamed) }),
      ...(fuel && { fuel: renamed(fuel) }),
      ...(activity_data && { activity_data: renamed(activity_data) }),
    }
    Activities.direct.update(work._id, { $set: changed })
  }
}
