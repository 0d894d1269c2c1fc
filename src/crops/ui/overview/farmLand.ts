import type { LandStats } from '../../../core/data/landBlocks.ts'

/** All fields that an overview is about, with a crop or without one. */
export interface FarmLand {
  allCount: number
  detailed: Pick<LandStats, 'land_area_ha'>
}
