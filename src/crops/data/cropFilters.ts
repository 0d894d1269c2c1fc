import { yearOf } from '../../core/data/clock.ts'
import { endOfDay } from '../../core/data/dates.ts'
import type { UserFilters } from '../../fields/data/fieldFilters.ts'
import type { Filters } from '../../widgets/data/filters.ts'

/** What the crop plan shows. Its season is the year of the day. */
export interface CropFilters extends Filters {
  search: string
  /** Only fields where crops overlap. */
  cropsOverlay: boolean
  showOnlyFilteredCrops: boolean
  /** A crop of the register; "0" asks for fields without one. */
  crop: string | null
  /** Code of the area. */
  cadastral_area: string | null
  /** Registration number of who uses the land. */
  customer: string | null
  /** Fields count as they are at the end of this day. */
  date: Date
  /** Codes of land uses. */
  cultures: string[]
}

export const NO_CROP = '0'

export const noCropFilters = (now = new Date()): CropFilters => ({
  search: '',
  cropsOverlay: false,
  showOnlyFilteredCrops: false,
  crop: null,
  cadastral_area: null,
  customer: null,
  date: endOfDay(now),
  cultures: [],
})

export const seasonOf = ({ date }: Pick<CropFilters, 'date'>): number => yearOf(date)

/** Which land is counted: overview and sums hold for all of it, whatever is looked for in the plan. */
export const landAsked = ({ date, customer, cadastral_area, cultures }: CropFilters) => ({
  validIn: date,
  ...(customer && { customer_cid: customer }),
  ...(cadastral_area && { cadastral_area }),
  ...(cultures.length && { cultures }),
})

/** A crop is looked for in the whole season, as the overview counts it. A field that this names is shown though it has ended. */
export const fieldsAsked = (filters: CropFilters): UserFilters => ({
  ...landAsked(filters),
  ...(filters.search.startsWith('id:') && { ids: [filters.search.slice(3).trim()] }),
  ...(filters.search && { search: filters.search }),
  ...(filters.crop && { search_crop_id: filters.crop, season: seasonOf(filters) }),
  ...(filters.cropsOverlay && { crops_overlay: true }),
})

/** Whether another crop can take a field in or out. */
export const isByCrops = ({ search_crop_id, crops_overlay }: UserFilters): boolean =>
  !!search_crop_id || !!crops_overlay

/** By what a season is ticked as a whole. */
export type SeasonFilters = UserFilters & { showOnlyFilteredCrops?: boolean }

/** The only crop that cells show, if they are to leave out the others. */
export const onlyCrop = ({ crop, showOnlyFilteredCrops }: CropFilters): string | undefined =>
  (showOnlyFilteredCrops && crop !== NO_CROP && crop) || undefined
