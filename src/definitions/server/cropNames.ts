import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'
import { FieldCrops } from '../../fields/data/fieldCrops.ts'
import { ownedWhere } from '../../platform/data.ts'

// Fields keep the name of what grows on them, and are looked for by it: a crop that was renamed would be two.
EagriCrops.after.update.push(({ _id, user_id, 'lpi:NAZEV': crop_name }, before) => {
  if (!user_id || !crop_name || crop_name === before['lpi:NAZEV']) return
  FieldCrops.update(ownedWhere({ crop_id: _id }), { $set: { crop_name } }, { multi: true })
  for (const { _id: mixture, crops } of FieldCrops.find(ownedWhere({ 'crops.crop_id': _id })).fetch()) {
    const named = (crops as { crop_id?: string }[]).map(crop => (crop.crop_id === _id ? { ...crop, crop_name } : crop))
    FieldCrops.update(mixture, { $set: { crops: named } })
  }
})
