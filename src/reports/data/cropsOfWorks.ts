import type { FieldCrop } from '../../fields/data/fieldCrops.ts'
import { as, date, method, record } from '../../platform/data.ts'

/** Works that were done for a crop on one piece of land, which may be another field since. */
export interface CropOfWorks extends Pick<FieldCrop, '_id' | 'crop_id' | 'crop_name' | 'valid_from' | 'valid_to'> {
  land_area_id: string
  /** Each with how much of what was done there it is for: 1 is all of it. */
  works: readonly (readonly [activityId: string, part: number])[]
}

export const CropsOfWorksApi = {
  /** For which crops the works were done that began in a period, as the record books tell it. */
  getCropsOfWorks: method('Orvana_Reports_GetCropsOfWorks', {
    args: [record({ dateFrom: date(), dateTo: date() }).period('dateFrom', 'dateTo')],
    clean: true,
    may: 'business_economy.view',
    on: 'reader',
    gives: as<CropOfWorks[]>(),
  }),
}
