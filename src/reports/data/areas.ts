import { validOn } from '../../core/data/registry.ts'
import { EagriLandAreas } from '../../eagri/data/landBlockRecords.ts'
import type { Field } from '../../fields/data/fieldRecords.ts'
import { hectaresOn } from '../../fields/data/pastLand.ts'
import { ownedWhere } from '../../platform/data.ts'

/** What record books need to know of a field. */
export type Land = Pick<Field, '_id' | 'name' | 'size' | 'can_update' | 'parcel' | 'land_area'>

const hectares = (area: unknown): number | undefined => Number(area) || undefined
const nameOf = ({ ZKOD, CTVEREC }: NonNullable<Land['land_area']>) => `${CTVEREC} ${ZKOD}`

export interface AreasOnDay {
  /** Hectares of the field's soil block; those of the field itself where it lies on none. */
  getAreaByActivityDate(field: Land, day: Date): number | undefined
  getFieldAreaByActivityDate(field: Land, day: Date): number | undefined
}

/** Work is counted on the hectares that land had on its day. Reads the blocks of all the fields at once. */
export function areasOnDay(fields: readonly Land[]): AreasOnDay {
  const codes = [...new Set(fields.flatMap(field => field.land_area?.ZKOD ?? []))]
  const blocks = new Map(
    EagriLandAreas.find(ownedWhere({ 'land_area.ZKOD': { $in: codes } }), { sort: { last_updated: 1 } })
      .frozen()
      .map(block => [block.land_area && nameOf(block.land_area), block.land_area_hist]),
  )
  const pastBlock = ({ land_area }: Land, day: Date) =>
    hectares((land_area && blocks.get(nameOf(land_area)))?.filter(version => validOn(version, day)).at(-1)?.VYMERA)

  const getFieldAreaByActivityDate: AreasOnDay['getFieldAreaByActivityDate'] = (field, day) => {
    // what follows its block and is no parcel of its own has been as large as the block
    const isWholeBlock = field.can_update && !field.parcel?.PARCELAVERZE?.length
    return (isWholeBlock ? pastBlock(field, day) : hectares(hectaresOn(field, day))) ?? hectares(field.size)
  }
  return {
    getFieldAreaByActivityDate,
    getAreaByActivityDate: (field, day) =>
      pastBlock(field, day) ?? hectares(field.land_area?.VYMERA) ?? getFieldAreaByActivityDate(field, day),
  }
}

interface Covering {
  land_areas?: readonly { land_area_id?: string | null; covered_area?: number | null | undefined }[] | null | undefined
}

/** Hectares of the field that were worked. */
export const getCoveredArea = ({ land_areas }: Covering, fieldId: string): number =>
  (land_areas ?? []).reduce(
    (sum, { land_area_id, covered_area }) => (land_area_id === fieldId ? sum + (Number(covered_area) || 0) : sum),
    0,
  )
