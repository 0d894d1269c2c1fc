import { instantAt, yearOf } from '../../core/data/clock.ts'
import { currentCaller, ownedWhere } from '../../platform/data.ts'
import { FieldCrops } from '../data/cropRecords.ts'
import { countsInReport } from '../data/cropReports.ts'
import type { CropCoverage, CropsCoverages } from '../data/fieldCrops.ts'
import { createQueryFromUserFilters, type UserFilters } from '../data/fieldFilters.ts'
import { type Field, Fields } from '../data/fields.ts'
import { FieldsGroups } from '../data/fieldsGroups.ts'
import { alive, overlapping } from '../data/validity.ts'

const SHOWN = {
  previous_field_id: 1,
  name: 1,
  size: 1,
  valid_from: 1,
  valid_to: 1,
  'land_area.ZKOD': 1,
  'land_area.CTVEREC': 1,
  'land_area.district': 1,
} as const

/** The crops of a season with their land; one sown in autumn belongs to the year of its harvest. */
export function cropsCoverages({ season, ...filters }: UserFilters & { season?: number | undefined }): CropsCoverages {
  const { userId } = currentCaller()
  const year = season ?? yearOf(filters.validIn)
  const [from, to] = [instantAt(year, 1), instantAt(year, 12, 31, 23, 59, 59, 999)]
  const fields = new Map(
    Fields.find(createQueryFromUserFilters(filters, userId, undefined, overlapping(from, to)), { fields: SHOWN })
      .fetch()
      .map(field => [field._id, field]),
  )
  const groups = new Map(
    FieldsGroups.find(ownedWhere(alive))
      .frozen()
      .map(group => [group._id, group.land_areas]),
  )
  const crops = FieldCrops.find(ownedWhere({ ...alive, parent_id: null, ...overlapping(from, to) }))
    .frozen()
    .filter(crop => !(crop.passed_on && crop.valid_to! <= to) && countsInReport(crop, from, to))

  const coverages = new Map<string, Pick<CropCoverage, 'crop_id' | 'crop_name'> & { land: Map<string, Grown> }>()
  const grown = new Map<string, Grown>()
  for (const { crop_id, crop_name, covered_area, land_area_id, land_areas_group_id } of crops) {
    const places = land_area_id ? [{ land_area_id, covered_area }] : (groups.get(land_areas_group_id ?? '') ?? [])
    for (const place of places) {
      const field = fields.get(place.land_area_id)
      if (!field) continue
      const whole = field.size ?? 0
      const size = place.covered_area ?? whole
      const coverage = coverages.get(crop_id) ?? { crop_id, crop_name, land: new Map<string, Grown>() }
      coverages.set(crop_id, coverage)
      // entered twice, also once for the field and once for its group, a crop has no more than the field
      const before = coverage.land.get(field._id)?.size ?? 0
      coverage.land.set(field._id, { field, size: Math.min(before + size, Math.max(before, size, whole)) })
      grown.set(field._id, { field, size: whole })
    }
  }
  const landOf = (land: Map<string, Grown>) => atOneTime([...land.values()], id => fields.get(id))
  const byCrop = [...coverages.values()].map(({ land, ...crop }): CropCoverage => {
    const places = landOf(land)
    return {
      ...crop,
      crop_group_name: undefined,
      fields_sum: places.length,
      land_area_ha: hectaresOf(places),
      land_areas: places.map(({ field: { _id, name, land_area = {} }, size }) => ({ _id, name, size, land_area })),
    }
  })
  const all = landOf(grown)
  return {
    crops: byCrop.sort((one, other) => other.land_area_ha - one.land_area_ha),
    fields_sum: all.length,
    land_area_ha_sum: hectaresOf(all),
  }
}

type CoveredField = Pick<Field, '_id' | 'name' | 'size' | 'land_area' | 'previous_field_id' | 'valid_from' | 'valid_to'>
interface Grown {
  field: CoveredField
  size: number
}
const hectaresOf = (land: readonly Grown[]) => land.reduce((sum, { size }) => sum + size, 0)

/**
 * Land that was divided or merged in the season is there as what it was and as what it became. Of each piece, which is a
 * soil block or a field drawn beside them, the most counts that there was at one time.
 */
function atOneTime(land: readonly Grown[], fieldOf: (id: string) => CoveredField | undefined): Grown[] {
  function pieceOf(field: CoveredField): string {
    let whole = field
    for (let former; (former = fieldOf(whole.previous_field_id ?? ''));) whole = former
    const { ZKOD, CTVEREC } = whole.land_area ?? {}
    return ZKOD ? `${ZKOD} ${CTVEREC}` : whole._id
  }
  const pieces = new Map<string, Grown[]>()
  for (const grown of land) {
    const piece = pieceOf(grown.field)
    pieces.set(piece, [...(pieces.get(piece) ?? []), grown])
  }
  return [...pieces.values()].flatMap(piece => {
    const times = piece.map(({ field: { valid_from: at } }) =>
      piece.filter(({ field }) => field.valid_from <= at && !(field.valid_to && field.valid_to <= at)),
    )
    return times.reduce((most, each) => (hectaresOf(each) > hectaresOf(most) ? each : most))
  })
}
