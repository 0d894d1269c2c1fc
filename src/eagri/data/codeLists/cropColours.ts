/*
 * Keeps the colours in which a farm draws its crops, at most one for each crop. Submitting checks
 * the crop, clears the farm's other colours of it and then saves; deleting removes one entry. Both
 * go by what the farm owns, not by who added it.
 */
import {
  collection,
  type Doc,
  edited,
  Failure,
  method,
  owned,
  ownedWhere,
  publication,
  record,
  t,
  text,
} from '../../../platform/data.ts'
import { EagriCrops } from './crops.ts'
import { beforeField, EntryRefusals, mustFind, refusedAt, save } from './entries.ts'

export const CropsColorsSchema = record({
  _id: text().optional(),
  crop_id: text().label('eagri.codeLists.colour.crop'),
  color: text()
    .pattern(/^#[0-9a-f]{6}$/i)
    .label('eagri.codeLists.colour.colour'),
  user_id: text().optional(),
  company_id: text().optional(),
})

/** Crops that a farm wants drawn in a colour of its own. */
export const CropsColors = collection('Orvana.CropsColors', CropsColorsSchema, {
  indexes: ['company_id', 'user_id'],
  finders: { PUB: { ALL: publication('Eagri_CropsColors_All', { may: 'signedIn' }) } },
})

export type CropColour = Doc<typeof CropsColorsSchema> & { _id: string }

export const CropsColorsApi = {
  createOrUpdateCropColor: method('Orvana_CropsColors_Submit', {
    args: [CropsColorsSchema.pick('_id', 'crop_id', 'color').extend({ before: beforeField() })],
    may: 'enumerations.edit',
    clean: true,
    refused: EntryRefusals.remove,
    // The order matters: a refused crop throws before anything is removed, so the farm's earlier
    // colours stay.
    run({ _id, before: began, ...sent }): void {
      const stored = _id ? mustFind(CropsColors, owned(_id)) : undefined
      const { crop_id, color } = stored ? edited(stored, sent, began) : sent
      const colour = { crop_id, color }
      // The crop is looked up only when it is new or changed, so an entry whose crop has been
      // archived since can still get another colour.
      if (stored?.crop_id !== crop_id && !EagriCrops.findOne(ownedWhere({ _id: crop_id, archived: null }, true)))
        throw refusedAt('crop_id', t('eagri.codeLists.cropGone'))
      // a crop has one colour, the one that was chosen last
      CropsColors.remove(ownedWhere({ crop_id: colour.crop_id, _id: { $ne: _id ?? null } }))
      // the whole farm sees its fields in these colours, so colleagues change them too
      save(CropsColors, _id, colour, owned)
    },
  }),

  deleteCropColor: method('Orvana_CropsColors_Delete', {
    args: [CropsColorsSchema.pick('_id')],
    may: 'enumerations.edit',
    clean: true,
    refused: EntryRefusals.remove,
    run({ _id }): void {
      // Without an id nothing happens; an id that removes nothing is told as missing.
      if (_id && !CropsColors.remove(owned(_id))) throw new Failure(404, 'common.notFound')
    },
  }),
}
