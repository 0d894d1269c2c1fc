import { instantAt, yearOf } from '../../core/data/clock.ts'
import { currentCaller, ownedWhere } from '../../platform/data.ts'
import { FieldCrops } from '../data/cropRecords.ts'
import { countsInReport } from '../data/cropReports.ts'
import type { CropCoverage, CropsCoverages } from '../data/fieldCrops.ts'
import { createQueryFromUserFilters, type UserFilters } from '../data/fieldFilters.ts'
import { Fields } from '../data/fields.ts'
import { FieldsGroups } from '../data/fieldsGroups.ts'
import { alive, overlapping } from '../data/validity.ts'

const SHOWN = {
  previous_field_id: 1,
  name: 1,
  size: 1,
  'land_area.ZKOD': 1,
  'land_area.CTVEREC': 1,
  'land_area.district': 1,
} as const

/**
 * The crops of a season with their land; one sown in autumn belongs to the year of its harvest. Land that was divided in
 * the season is there as the field that it was and as its parts, and counts once.
 */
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

  const coverages = new Map<string, CropCoverage>()
  const grown = new Set<string>()
  for (const { crop_id, crop_name, covered_area, land_area_id, land_areas_group_id } of crops) {
    const places = land_area_id ? [{ land_area_id, covered_area }] : (groups.get(land_areas_group_id ?? '') ?? [])
    for (const place of places) {
      const field = fields.get(place.land_area_id)
      if (!field) continue
      const size = place.covered_area ?? field.size ?? 0
      const coverage = coverages.get(crop_id) ?? {
        crop_id,
        crop_name,
        crop_group_name: undefined,
        fields_sum: 0,
        land_area_ha: 0,
        land_areas: [],
      }
      coverages.set(crop_id, coverage)
      coverage.fields_sum++
      coverage.land_area_ha += size
      coverage.land_areas.push({ _id: field._id, name: field.name, size, land_area: field.land_area ?? {} })
      grown.add(field._id)
    }
  }
  const former = (id: string) => fields.get(id)?.previous_field_id
  function isPartOfGrown(id: string): boolean {
    for (let whole = former(id); whole; whole = former(whole)) if (grown.has(whole)) return true
    return false
  }
  const land = [...grown].filter(id => !isPartOfGrown(id))
  const hectares = land.reduce((sum, id) => sum + (fields.get(id)?.size ?? 0), 0)
  const largestFirst = [...coverages.values()].sort((one, other) => other.land_area_ha - one.land_area_ha)
  return { crops: largestFirst, fields_sum: land.length, land_area_ha_sum: hectares }
}
