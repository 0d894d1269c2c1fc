// Farms add fertilisers, products for plants and crops of their own to the registers, whose names stand in many records, too.
// Whenever such an entry is stored, its name must be new: of two with one name nobody would know which he chooses. That of a crop
// is checked by the method that stores it. Once an entry is renamed, the new name comes to all that names it: at once to cards of
// the stores, and by a job to works, to crops on fields and to moves of goods. The state's own entries come as they are.

import { Activities, type Activity } from '../../activities/data/activityRecords.ts'
import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'
import { offered } from '../../eagri/data/codeLists/entries.ts'
import { EagriFertilizersNitro } from '../../eagri/data/codeLists/fertilizers.ts'
import { EagriPlantsProtections } from '../../eagri/data/codeLists/protections.ts'
import { type FieldCrop, FieldCrops } from '../../fields/data/fieldCrops.ts'
import { type Collection, type Document, ownedWhere, same, type Selector } from '../../platform/data.ts'
import { callersFarm, inPortions, type Job, job, Places, type Running, transact } from '../../platform/server.ts'
import { type ItemMove, ItemMoves } from '../../stores/data/itemMoves.ts'
import { StoreItems } from '../../stores/data/storeItems.ts'
import { mustBeNew } from './records.ts'

/** Where a card of a store names the entry. */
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
    // its former names needn't come to any more work
    for (const { id, given } of renaming.unfinished()) if (given._id === _id) renaming.stop(id)
    renaming.start({ _id, name, onCard, farm: callersFarm() })
  })
}

interface Renamed {
  _id: string
  name: string
  onCard: OnCard
  /** Whose it is. */
  farm: string
}

/** All that a farm has done in ten years is looked through, so the name follows there a moment later, and others are served meanwhile. */
const renaming: Job<Renamed> = job(
  'definitions.renaming',
  async (_, running) => {
    // a farm may have renamed hundreds at once, and to look through its work for each by itself would take minutes
    const all = renaming.unfinished().filter(({ id, given }) => id === running.id || given.farm === callersFarm())
    const names = new Map(all.map(({ given: { _id, name } }) => [_id, name]))
    const ids = { $in: [...names.keys()] }
    const isCrop = all.some(({ given }) => given.onCard === 'crop_id')
    const ofCrops = { $or: [{ crop_id: ids }, { 'crops.crop_id': ids }] }
    if (isCrop) await renameInEach(FieldCrops, ofCrops, crop => renamedInCrop(crop, names), running)
    const named = { $or: [{ 'inputs.input_id': ids }, { 'activity_data.fertilizer_id': ids }] }
    await renameInEach(Activities, named, work => renamedInWork(work, names), running)
    const grown = new Map(
      isCrop ? FieldCrops.find(ownedWhere({ crop_id: ids })).map(crop => [crop._id, names.get(crop.crop_id)!]) : [],
    )
    const ofGrown = { 'crop_areas.crop_id': { $in: [...grown.keys()] } }
    if (grown.size) await renameInEach(ItemMoves, ofGrown, move => renamedInMove(move, grown), running)
    if (running.stopped()) return
    for (const { id } of all) if (id !== running.id) renaming.stop(id)
  },
  { places: new Places(4) },
)

/** So many records are looked through at once, in some milliseconds. */
const PORTION = 500

/** `renamed` gives what changes of a record that names the entry, if anything does. */
async function renameInEach<D extends Document>(
  records: Collection<D, never>,
  named: Selector,
  renamed: (record: Readonly<D>) => Partial<D> | undefined,
  running: Running<object>,
): Promise<void> {
  const rename = ({ _id }: { _id: string }) => {
    const now = records.findOne(_id)
    const changed = now && renamed(now)
    // no stock moves by it
    if (changed) records.direct.update(_id, { $set: changed })
    return !!changed
  }
  for await (const portion of inPortions(idsOf(records, ownedWhere()), { items: PORTION })) {
    const _id = { $in: [...portion].map(record => record._id) }
    for await (const some of inPortions(idsOf(records, { _id, ...named }))) {
      if (running.stopped()) return
      transact(() => {
        let count = 0
        for (const record of some) if (rename(record)) count++
        // what has the new name keeps it, so whoever goes on after a restart is further
        if (count) running.reach({})
      })
    }
  }
}

const idsOf = <D extends Document>(records: Collection<D, never>, selector: Selector) =>
  records.find(selector, { fields: { _id: 1 } }).frozen()

type Names = ReadonlyMap<string | undefined, string>

function renamedInWork({ inputs, activity_data }: Readonly<Activity>, names: Names) {
  const isOld = (id: string | undefined, name: string | undefined) => names.has(id) && names.get(id) !== name
  const isInput = inputs?.some(({ input_id, input_name }) => isOld(input_id, input_name))
  const carried = activity_data?.fertilizer_id
  const isCarried = isOld(carried, activity_data?.fertilizer_name)
  if (!isInput && !isCarried) return undefined
  const renamed = (input: NonNullable<typeof inputs>[number]) => ({
    ...input,
    input_name: names.get(input.input_id) ?? input.input_name,
  })
  return {
    ...(isInput && { inputs: inputs!.map(renamed) }),
    ...(isCarried && { activity_data: { ...activity_data, fertilizer_name: names.get(carried) } }),
  }
}

function renamedInCrop({ crop_id, crop_name, crops = [] }: Readonly<FieldCrop>, names: Names) {
  const renamed = <C extends { crop_id?: string; crop_name?: string }>(crop: C): C => ({
    ...crop,
    crop_name: names.get(crop.crop_id) ?? crop.crop_name,
  })
  const now = { crop_name: names.get(crop_id) ?? crop_name, crops: crops.map(renamed) }
  return same(now, { crop_name, crops }) ? undefined : now
}

function renamedInMove({ crop_areas = [] }: Readonly<ItemMove>, names: Names) {
  const renamed = crop_areas.map(area => ({ ...area, crop_name: names.get(area.crop_id) ?? area.crop_name }))
  return renamed.some(({ crop_name }, i) => crop_name !== crop_areas[i]!.crop_name)
    ? { crop_areas: renamed }
    : undefined
}
