import { type Day, dayOf } from '../../core/data/dates.ts'
import { EagriLandAreas } from '../../eagri/data/landBlockRecords.ts'
import type { Field } from '../../fields/data/fieldRecords.ts'
import { blockOn, hectaresOn } from '../../fields/data/pastLand.ts'
import type { LandArea } from '../../fields/data/schemas/fields.ts'
import { ownedWhere } from '../../platform/data.ts'

/** What record books need to know of a field. */
export type FieldInBook = Pick<
  Field,
  '_id' | 'name' | 'size' | 'can_update' | 'parcel' | 'land_area' | 'former_blocks' | 'former_users'
> &
  Partial<Pick<Field, 'valid_from'>>

const hectares = (area: unknown): number | undefined => Number(area) || undefined
const nameOf = ({ ZKOD, CTVEREC }: NonNullable<FieldInBook['land_area']>) => `${CTVEREC} ${ZKOD}`

/** A version of a block as it is compared with the days of works, of which there may be thousands. */
const versionOf = ({ PLATNOSTOD, PLATNOSTDO, VYMERA }: LandArea) => ({
  from: dayOf(PLATNOSTOD),
  to: PLATNOSTDO ? dayOf(PLATNOSTDO) : '9999-12-31',
  size: hectares(VYMERA),
})

export interface AreasOnDay {
  /** Hectares of the field's soil block, or those of the field itself where none is known of that day. */
  getAreaByActivityDate(field: FieldInBook, day: Date): number | undefined
  getFieldAreaByActivityDate(field: FieldInBook, day: Date): number | undefined
}

/** Work is counted on the hectares that land had on its day. Reads the blocks of all the fields at once. */
export function areasOnDay(fields: readonly FieldInBook[]): AreasOnDay {
  const on = fields.flatMap(({ land_area, former_blocks = [] }) => [land_area, ...former_blocks])
  const codes = [...new Set(on.flatMap(block => block?.ZKOD ?? []))]
  const blocks = new Map(
    EagriLandAreas.find(ownedWhere({ 'land_area.ZKOD': { $in: codes } }), {
      sort: { last_updated: 1 },
      fields: { polygon: 0, kn: 0 },
    })
      .frozen()
      .map(block => [block.land_area && nameOf(block.land_area), block.land_area_hist?.map(versionOf)]),
  )
  const today = new Map(fields.map(({ _id, land_area }) => [_id, land_area]))
  function pastBlock({ _id }: FieldInBook, block: LandArea | undefined, asked: Day): number | undefined {
    // one that only has another code since has its past there
    const known = [block, today.get(_id)].find(each => each && blocks.has(nameOf(each)))
    const versions = known && blocks.get(nameOf(known))
    return versions?.filter(({ from, to }) => from <= asked && asked <= to).at(-1)?.size
  }

  const getFieldAreaByActivityDate: AreasOnDay['getFieldAreaByActivityDate'] = (field, day) =>
    hectares(hectaresOn(field, day))
  return {
    getFieldAreaByActivityDate,
    getAreaByActivityDate(field, day) {
      const asked = dayOf(day)
      // whose it was makes no difference to its size
      const { land_area, former_blocks } = field
      const block = blockOn({ land_area, former_blocks }, asked)
      const { VYMERA, PLATNOSTOD: since } = block ?? {}
      // before that the land has been on other blocks
      const isLater = !!since && dayOf(since) > asked
      const own = hectares(!isLater && VYMERA)
      const past = () => pastBlock(field, block, asked)
      // what has become of a block since the field left it says nothing of then
      const ofBlock = block === land_area ? (past() ?? own) : (own ?? past())
      return ofBlock ?? getFieldAreaByActivityDate(field, day)
    },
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
