import { Activities } from '../../activities/data/activityRecords.ts'
import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'
import { offered } from '../../eagri/data/codeLists/entries.ts'
import { EagriFertilizersNitro } from '../../eagri/data/codeLists/fertilizers.ts'
import { EagriPlantsProtections } from '../../eagri/data/codeLists/protections.ts'
import { FieldCrops } from '../../fields/data/fieldCrops.ts'
import { ownedWhere } from '../../platform/data.ts'
import { ItemMoves } from '../../stores/data/itemMoves.ts'
import { StoreItems } from '../../stores/data/storeItems.ts'
import { mustBeNew } from './records.ts'

// Of what farms add to the registers the names stand in many records, which are looked for by them: what was renamed, or
// named as something else is, would be two. The state's own entries come as they are.

interface Renamed {
  _id: string
  name: string | undefined
  before: string | undefined
}

const fertilizers = () => EagriFertilizersNitro.find(offered()).map(({ NAZ }) => NAZ)
EagriFertilizersNitro.before.insert.push(({ user_id, NAZ }) => user_id && mustBeNew('NAZ', NAZ, undefined, fertilizers))
EagriFertilizersNitro.before.update.push(
  ({ user_id, NAZ }, before) => user_id && mustBeNew('NAZ', NAZ, before.NAZ, fertilizers),
)
EagriFertilizersNitro.after.update.push(({ _id, user_id, NAZ: name }, before) => {
  if (user_id) rename({ _id, name, before: before.NAZ }, 'fertilizer_id')
})

const protections = () => EagriPlantsProtections.find(offered(), { fields: { OJP: 1 } }).map(({ OJP }) => OJP)
EagriPlantsProtections.before.insert.push(
  ({ user_id, OJP }) => user_id && mustBeNew('OJP', OJP, undefined, protections),
)
EagriPlantsProtections.before.update.push(
  ({ user_id, OJP }, before) => user_id && mustBeNew('OJP', OJP, before.OJP, protections),
)
EagriPlantsProtections.after.update.push(({ _id, user_id, OJP: name }, before) => {
  if (user_id) rename({ _id, name, before: before.OJP }, 'plants_protection_id')
})

EagriCrops.after.update.push(({ _id, user_id, 'lpi:NAZEV': name }, before) => {
  if (user_id) rename({ _id, name, before: before['lpi:NAZEV'] }, 'crop_id')
})

/** In work and on the cards of the stores, and of a crop also where it grows. A card that the farm calls its own way stays. */
function rename(entry: Renamed, onCard: 'fertilizer_id' | 'plants_protection_id' | 'crop_id'): void {
  const { _id, name, before } = entry
  if (!name || name === before) return
  const used = [{ 'inputs.input_id': _id }, { 'activity_data.fertilizer_id': _id }]
  for (const { _id: work, inputs, activity_data } of Activities.find(ownedWhere({ $or: used })).fetch()) {
    const renamed = {
      ...(inputs && { inputs: inputs.map(input => (input.input_id === _id ? { ...input, input_name: name } : input)) }),
      ...(activity_data?.fertilizer_id === _id && { activity_data: { ...activity_data, fertilizer_name: name } }),
    }
    // no stock moves by it
    Activities.direct.update(work, { $set: renamed })
  }
  StoreItems.update(ownedWhere({ [onCard]: _id, name: before }), { $set: { name } }, { multi: true })
  if (onCard === 'crop_id') renameGrown(_id, name)
}

function renameGrown(crop_id: string, crop_name: string): void {
  const grown = FieldCrops.find(ownedWhere({ crop_id })).map(({ _id }) => _id)
  FieldCrops.update(ownedWhere({ crop_id }), { $set: { crop_name } }, { multi: true })
  for (const { _id, crops } of FieldCrops.find(ownedWhere({ 'crops.crop_id': crop_id })).fetch()) {
    const named = (crops as { crop_id?: string }[]).map(crop =>
      crop.crop_id === crop_id ? { ...crop, crop_name } : crop,
    )
    FieldCrops.update(_id, { $set: { crops: named } })
  }
  for (const { _id, crop_areas = [] } of ItemMoves.find(ownedWhere({ 'crop_areas.crop_id': { $in: grown } })).fetch()) {
    const named = crop_areas.map(area => (grown.includes(area.crop_id) ? { ...area, crop_name } : area))
    ItemMoves.direct.update(_id, { $set: { crop_areas: named } })
  }
}
