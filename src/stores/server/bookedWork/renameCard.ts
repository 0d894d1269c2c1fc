import { Activities } from '../../../activities/data/activityRecords.ts'
import { ownedWhere } from '../../../platform/data.ts'
import { inPortions } from '../../../platform/server.ts'

const NAMED = ['inputs.store_item_id', 'fuel.store_item_id', 'activity_data.store_item_id']
/** Works of ten years are looked through, so many at once. */
const PORTION = 1000

/** All work that names the card, plans too. */
export async function worksNaming(card: string): Promise<string[]> {
  const works = Activities.find(ownedWhere(), { fields: { _id: 1 } }).frozen()
  const $or = NAMED.map(path => ({ [path]: card }))
  const naming: string[] = []
  for await (const portion of inPortions(works, { items: PORTION })) {
    const _id = { $in: [...portion].map(work => work._id) }
    naming.push(...Activities.find({ _id, $or }, { fields: { _id: 1 } }).map(work => work._id))
  }
  return naming
}

/** Has works name one card in place of the other. Their moves have gone over already, so no hook may run. */
export function renameCard(works: readonly string[], from: string, to: string): void {
  const _id = { $in: [...works] }
  for (const path of ['fuel.store_item_id', 'activity_data.store_item_id'])
    Activities.direct.update({ _id, [path]: from }, { $set: { [path]: to } }, { multi: true })
  for (const work of Activities.find({ _id, 'inputs.store_item_id': from }).fetch()) {
    const inputs = work.inputs!.map(input => (input.store_item_id === from ? { ...input, store_item_id: to } : input))
    Activities.direct.update(work._id, { $set: { inputs } })
  }
}
