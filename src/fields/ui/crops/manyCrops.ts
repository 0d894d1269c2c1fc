import { endOfDay, startOfDay } from '../../../core/data/dates.ts'
import { failureText } from '../../../platform/browser.ts'
import { Failure, t } from '../../../platform/data.ts'
import { type FieldCrop, FieldCropsApi } from '../../data/fieldCrops.ts'
import type { Field } from '../../data/fields.ts'

/** A field in a season, with what grows there: its own crop, or that of a group that it belongs to. */
export interface CropPlace {
  year: number
  landArea: Pick<Field, '_id' | 'name' | 'size' | 'land_area'>
  fieldCrop?: FieldCrop | undefined
}
/** What is left empty stays as each field has it. */
export interface CropChange {
  crop_id?: string | null | undefined
  valid_from?: Date | null | undefined
  valid_to?: Date | null | undefined
}

/** Of a group's crop a field can be given its own in place, but it can't be changed or removed for one field. */
export const ownCrop = ({ fieldCrop, landArea }: CropPlace): FieldCrop | undefined =>
  fieldCrop?.land_area_id === landArea._id ? fieldCrop : undefined

const periodOf = ({ fieldCrop }: CropPlace, { valid_from, valid_to }: CropChange) => ({
  valid_from: valid_from ? startOfDay(valid_from) : fieldCrop!.valid_from,
  valid_to: valid_to ? endOfDay(valid_to) : fieldCrop?.valid_to,
})

/** A crop chosen anew has nothing of what was sown before it. */
const sown = ({ fieldCrop }: CropPlace, { crop_id }: CropChange) =>
  crop_id
    ? {
        crop_id,
        fertilizer: false,
        mixture: false,
        show_first_year_in_report: false,
        varieties: [],
        nitro: {},
        crops: [],
      }
    : { ...fieldCrop!, crops: fieldCrop!.crops ?? [] }

/** Runs it for each, and tells how many have failed, and why the first one did. */
async function forEach(places: readonly CropPlace[], work: (place: CropPlace) => Promise<unknown>): Promise<void> {
  const done = await Promise.allSettled(places.map(work))
  const failed = done.filter(each => each.status === 'rejected')
  if (!failed.length) return
  const told = { failed: failed.length, count: places.length, why: failureText(failed[0]!.reason) }
  throw new Failure(400, t('fields.bulk.someFailed', told))
}

/** Refuses a period in which one of the fields grows something else, and names the fields. */
async function mustBeFree(places: readonly CropPlace[], change: CropChange): Promise<void> {
  const others = await Promise.all(
    places.map(async place => {
      const own = ownCrop(place)
      // a field that keeps its days has been told of its overlaps already
      if (own && !change.valid_from && !change.valid_to) return undefined
      const land_area_id = place.landArea._id
      return FieldCropsApi.hasCrop.call({ ...(own && { _id: own._id }), land_area_id, ...periodOf(place, change) })
    }),
  )
  const clashes = places.flatMap(({ landArea }, i) =>
    others[i] ? [`${landArea.name || t('fields.list.unnamed')} (${others[i].crop_name ?? ''})`] : [],
  )
  if (clashes.length) throw new Failure(400, t('fields.crop.clashes', { fields: clashes.join(', ') }))
}

export async function saveCrops(places: readonly CropPlace[], change: CropChange): Promise<void> {
  await mustBeFree(places, change)
  await forEach(places, place =>
    FieldCropsApi.createOrUpdateFieldsCrop.call({
      ...sown(place, change),
      ...periodOf(place, change),
      _id: ownCrop(place)?._id,
      land_area_id: place.landArea._id,
      land_areas_group_id: undefined,
      parent_id: undefined,
    }),
  )
}

/** Only what the fields have of their own; a group's crop goes on growing on all of its fields. */
export const removeCrops = (places: readonly CropPlace[]): Promise<void> =>
  forEach(
    places.filter(place => ownCrop(place)),
    place => FieldCropsApi.removeFieldsCrop.call({ _id: ownCrop(place)!._id }),
  )
