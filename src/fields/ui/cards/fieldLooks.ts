import { CropColors } from '../../../core/data/cropColours.ts'
import { formatHectares } from '../../../core/data/formatting.ts'
import { hectaresOfPart } from '../../../crops/data/enteredCrops.ts'
import type { PicturePolygon } from '../../../map/offers.ts'
import type { FieldCrop } from '../../data/fieldCrops.ts'
import type { Field } from '../../data/fields.ts'
import type { FieldsGroup } from '../../data/fieldsGroups.ts'

type Land = Pick<Field, 'polygon'> | undefined
type CropId = string | null | undefined

/** The outline as pictures take it. Cards of a farm without outlines show the sign of a field. */
export const drawn = (land: Land, crop_id?: CropId): PicturePolygon[] =>
  land?.polygon ? [{ coordinates: land.polygon.coordinates, crop_id: crop_id ?? 0 }] : []

export const drawnGroup = (
  group: FieldsGroup,
  cropOf: (fieldId: string) => CropId = () => undefined,
): PicturePolygon[] => group.land_areas.flatMap(member => drawn(member, cropOf(member.land_area_id)))

export const cropColour = (crop_id: CropId): string => `#${CropColors.getFieldColorByCropId(crop_id).fillColor}`

/** "560-1120 · 7204/3": the square of the map and the block in it. */
export const blockName = ({ land_area }: Pick<Field, 'land_area'>): string =>
  [land_area?.CTVEREC, land_area?.ZKOD].filter(Boolean).join(' - ')

export const hectaresText = (size: number | string | null | undefined): string =>
  `${formatHectares(size) || '0'}\u00a0ha`

/** ", 5,00 ha" behind the name of a crop that has a part of its field alone. */
export function partText(crop: FieldCrop, field: Field): string {
  const part = hectaresOfPart(crop, field)
  return part ? `, ${hectaresText(part)}` : ''
}
