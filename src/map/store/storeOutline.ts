import { dayOf } from '../../core/data/dates.ts'
import type { Land } from '../../core/data/geometry/index.ts'
import { FieldsApi } from '../../fields/data/fields.ts'
import { mayBeOtherLand, type SizeMeaning } from '../../fields/data/sizeChange.ts'
import { mayLieThere } from './landBelow.ts'
import type { FieldOnMap } from './screen.ts'
import { askAboutSize } from './sizeQuestion.ts'

export interface Outline {
  field: FieldOnMap
  polygon: Land
  /** Hectares. */
  size: number
  /** The outline when editing began. */
  before: Land | undefined
  /** What has been answered; the same outline sent again asks no more. */
  meaning?: SizeMeaning | undefined
}

/**
 * Gives a field another outline. Land that would count twice, and land that has come or gone, is asked about first. The
 * answer is the field that has the outline now, another one if the former ended; nothing if somebody wants to go on
 * drawing.
 */
export async function storeOutline(outline: Outline): Promise<FieldOnMap | undefined> {
  const { field, polygon, size, before } = outline
  const meaning = (outline.meaning ??= await meaningOf(outline))
  if (!meaning) return undefined
  if (meaning === 'correction') {
    await FieldsApi.updateFieldGeometryPath.call({ _id: field._id, polygon, size, before: { polygon: before } })
    return { ...field, polygon, size, geometry: undefined }
  }
  const made = await FieldsApi.reshapeField.call({ _id: field._id, polygon, ...meaning, before: { polygon: before } })
  return { ...made, fieldCrop: field.fieldCrop }
}

async function meaningOf({ field, polygon, size, before }: Outline): Promise<SizeMeaning | undefined> {
  if (!(await mayLieThere(polygon, { field_id: field._id }))) return undefined
  const had = field.size ?? 0
  const hasPast = dayOf(field.valid_from) < dayOf(new Date())
  const change = { _id: field._id, name: field.name, valid_from: field.valid_from, before: had, after: size }
  // until its first outline the hectares were what somebody has typed, and the land is the same
  return before && hasPast && mayBeOtherLand(had, size) ? askAboutSize(change) : 'correction'
}
