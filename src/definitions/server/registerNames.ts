import { Activities, type Activity } from '../../activities/data/activityRecords.ts'
import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'
import { offered } from '../../eagri/data/codeLists/entries.ts'
import { EagriFertilizersNitro } from '../../eagri/data/codeLists/fertilizers.ts'
import { EagriPlantsProtections } from '../../eagri/data/codeLists/protections.ts'
import { FieldCrops } from '../../fields/data/fieldCrops.ts'
import { type Collection, type Document, ownedWhere } from '../../platform/data.ts'
import { job, Places, readInTurns, transact } from '../../platform/server.ts'
import { type ItemMove, ItemMoves } from '../../stores/data/itemMoves.ts'
import { StoreItems } from '../../stores/data/storeItems.ts'
import { mustBeNew } from './records.ts'

// Of what farms add to the registers the names stand in many records, which are looked for by them: what was renamed, or
// named as something else is, would be two. The state's own entries come as they are.

type OnCard = 'fertilizer_id' | 'plants_protection_id' | 'crop_id'

const fertilizers = () => EagriFertilizersNitro.find(offered()).map(({ NAZ }) => NAZ)
EagriFertilizersNitro.before.insert.push(({ user_id, NAZ }) => user_id && mustBeNew('NAZ', NAZ, undefined, fertilizers))
EagriFertilizersNitro.before.update.push(
  ({ user_id, NAZ }, before) => user_id && mustBeNew('NAZ', NAZ, before.NAZ, fertilizers),
)
whenRenamed(EagriFertilizersNitro, ({ NAZ }) => NAZ, 'fertilizer_id')

const protections = () => EagriPlantsProtections.find(offered(), { fields: { OJP: 1 } }).map(({ OJP }) => OJP)
EagriPlantsProtections.before.insert.push(
  ({ user_id, OJP }) => user_id && mustBeNew('OJP', OJP, undefined, protections),
)
EagriPlantsProtections.before.update.push(
  ({ user_id, OJP }, before) => user_id && mustBeNew('OJP', OJP, before.OJP, protections),
)
whenRenamed(EagriPlantsProtections, ({ OJP }) => OJP, 'plants_protection_id')

whenRenamed(EagriCrops, crop => crop['lpi:NAZEV'], 'crop_id')

/** The new name comes to work and to the cards of the stores, of a crop also to where it grows. A card that the farm calls its own way stays. */
function whenRenamed<D extends Document>(
  register: Collection<D, never>,
  nameOf: (entry: Readonly<D>) => string | undefined,
  onCard: OnCard,
): void {
  register.after.update.push((entry, before) => {
    const [{ _id }, name] = [entry, nameOf(entry)]
    if (!entry.user_id || !name || name === nameOf(before)) return
    StoreItems.update(ownedWhere({ [onCard]: _id, name: nameOf(before) }), { $set: { name } }, { multi: true })
    if (onCard === 'crop_id') renameGrown(_id, name)
    // its former names needn't come to any more work
    for (const { id, given } of renaming.unfinished()) if (given._id === _id) renaming.stop(id)
    renaming.start({ _id, name, onCard })
  })
}

function renameGrown(crop_id: string, crop_name: string): void {
  FieldCrops.update(ownedWhere({ crop_id }), { $set: { crop_name } }, { multi: true })
  for (const { _id, crops } of FieldCrops.find(ownedWhere({ 'crops.crop_id': crop_id })).fetch()) {
    const named = (crops as { crop_id?: string }[]).map(crop =>
      crop.crop_id === crop_id ? { ...crop, crop_name } : crop,
    )
    FieldCrops.update(_id, { $set: { crops: named } })
  }
}

/** A farm may have renamed hundreds of entries at once, and each takes a place for as long as its work is looked through. */
const places = new Places(4)

/** All that a farm has done in ten years is looked through, so the name follows there a moment later, and others are served meanwhile. */
const renaming = job(
  'definitions.renaming',
  ({ _id, name, onCard }: { _id: string; name: string; onCard: OnCard }, running) =>
    places.take(async () => {
      const stopped = () => running.stopped()
      await renameInEach(Activities, work => renamedInWork(work, _id, name), stopped)
      const grown = onCard === 'crop_id' ? FieldCrops.find(ownedWhere({ crop_id: _id })).map(crop => crop._id) : []
      if (grown.length) await renameInEach(ItemMoves, move => renamedInMove(move, grown, name), stopped)
    }),
)

/** `renamed` gives what changes of a record, if anything does. */
async function renameInEach<D extends Document>(
  records: Collection<D, never>,
  renamed: (record: Readonly<D>) => Partial<D> | undefined,
  stopped: () => boolean,
): Promise<void> {
  if (stopped()) return
  for await (const record of readInTurns(records.find(ownedWhere()))) {
    if (stopped()) return
    if (!renamed(record)) continue
    transact(() => {
      // somebody may have changed it since it was read
      const now = records.findOne(record._id)
      const changed = now && renamed(now)
      // no stock moves by it
      if (changed) records.direct.update(record._id, { $set: changed })
    })
  }
}

function renamedInWork({ inputs, activity_data }: Readonly<Activity>, id: string, name: string) {
  const isInput = inputs?.some(({ input_id, input_name }) => input_id === id && input_name !== name)
  const isCarried = activity_data?.fertilizer_id === id && activity_data.fertilizer_name !== name
  if (!isInput && !isCarried) return undefined
  return {
    ...(isInput && { inputs: inputs!.map(input => (input.input_id === id ? { ...input, input_name: name } : input)) }),
    ...(isCarried && { activity_data: { ...activity_data, fertilizer_name: name } }),
  }
}

function renamedInMove({ crop_areas = [] }: Readonly<ItemMove>, crops: readonly string[], crop_name: string) {
  if (!crop_areas.some(area => crops.includes(area.crop_id) && area.crop_name !== crop_name)) return undefined
  return { crop_areas: crop_areas.map(area => (crops.includes(area.crop_id) ? { ...area, crop_name } : area)) }
}
