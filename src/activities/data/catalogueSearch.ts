/*
 * Declares the server methods that search the registers of products, crops and fertilizers, and
 * what was sown on given fields. Each pairs a check of its arguments with the type of its answer;
 * the checks and options they share stand first.
 */
import type { FoundCrop, FoundFertilizer } from './inputSearch.ts'
import { as, list, method, record, text, whole } from '../../platform/data.ts'
import { EDIT_ACTIVITIES, SEE_ACTIVITIES } from './rights.ts'

const search = text().max(200).optional()
const limit = whole().min(0).max(1000).optional()
/**
 * The searches that take this also answer with allCount, so a caller can tell how far to skip on.
 */
const page = record({ search, limit, skip: whole().min(0).optional() })
/**
 * Spread ahead of a method's own keys: searchLandAreaCrops replaces may and on after it, which
 * would be undone in the other order.
 */
const searching = { may: 'signedIn', clean: true, on: 'server' } as const
/**
 * Both ids may be absent, so one shape serves fields and groups alike.
 */
const optional = { land_area_id: text().optional(), land_areas_group_id: text().optional() }

/** Entries of the registers in their own order, for selects that load a long list at once. */
export const catalogueSearches = {
  searchPlantsProtections: method('Orvana_Activities_SearchPlantsProtections', {
    args: [record({ search, limit })],
    ...searching,
    gives: as<{ results: { _id: string; OJP?: string }[] }>(),
  }),
  searchCrops: method('Orvana_Activities_SearchCrops', {
    args: [page],
    ...searching,
    gives: as<{ results: FoundCrop[]; allCount: number }>(),
  }),
  searchFertilizers: method('Orvana_Activities_SearchFertilizers', {
    args: [page],
    ...searching,
    gives: as<{ results: Omit<FoundFertilizer, 'CH_C'>[]; allCount: number }>(),
  }),
  /** What was sown on these fields: {value: the activity's id, label: crop and day}. */
  searchLandAreaCrops: method('Orvana_Activities_SearchLandAreaCrops', {
    args: [
      record({
        land_areas: list(record(optional)).max(2000).optional(),
        land_areas_groups: list(record(optional)).optional(),
      }),
    ],
    ...searching,
    may: [...SEE_ACTIVITIES, ...EDIT_ACTIVITIES],
    on: 'reader',
    gives: as<{ results: { value: string; label: string }[] }>(),
  }),
}
