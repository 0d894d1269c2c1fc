import { difference } from '../../core/data/geometry/clip.ts'
import { hectares } from '../../core/data/geometry/index.ts'
import { createStats, type LandStats, transformFieldByDate } from '../../core/data/landBlocks.ts'
import { validOn } from '../../core/data/registry.ts'
import { createQueryFromUserFilters } from '../../eagri/data/landBlockFilters.ts'
import { EagriLandAreas, type LandBlock } from '../../eagri/data/landBlockRecords.ts'
import type { CompanyItem } from '../../eagri/data/portal/companiesApi.ts'
import { Fields } from '../../fields/data/fields.ts'
import { currentLand } from '../../fields/data/validity.ts'
import { currentCaller, ownedWhere } from '../../platform/data.ts'

type Block = Readonly<LandBlock>

const READ = { fields: { kn: 0 } } as const

/** Blocks that the farm had on the day, and that were taken off its list since, as the registry no longer gives them to it. */
export function lostSince(day: Date, whose: object): Block[] {
  const found = EagriLandAreas.find(ownedWhere({ archived: { $gt: day }, $and: [whose] }), READ).frozen()
  return found.filter(({ land_area, land_area_hist: versions }) =>
    (versions?.length ? versions : [land_area ?? {}]).some(version => validOn(version, day)),
  )
}

/**
 * A block that was divided or joined has its land in others now. Those whose past nobody knows count for every day as they
 * are, and of the lost one only the rest is missing.
 */
function restOf(lost: Block, day: Date, counted: readonly Block[]): LandBlock[] {
  const { polygon, land_area } = lost
  const isNear = (each: Block) => each.land_area?.CTVEREC === land_area?.CTVEREC
  const near = counted.filter(each => !each.land_area_hist?.length && isNear(each))
  const outlines = near.flatMap(each => each.polygon ?? [])
  const left = polygon && outlines.length ? hectares(difference(polygon, ...outlines)) / hectares(polygon) : 1
  const covered_area = left * (transformFieldByDate({ ...lost }, day).size ?? 0)
  return covered_area ? [{ ...lost, covered_area } as LandBlock] : []
}

/** How much land of its own the farm had on a day, or one of its companies. */
export function ownLandOn(day: Date, company: CompanyItem | undefined): LandStats {
  const whose = { 'land_area.customer': { $ne: 1 }, ...(company && { 'land_area.UZIVATEL.IC': company.id ?? '' }) }
  const listed = createQueryFromUserFilters({ validIn: day }, currentCaller().userId)
  const blocks = EagriLandAreas.find({ $and: [listed, whose] }, READ).frozen()
  const lost = lostSince(day, whose).flatMap(block => restOf(block, day, blocks))
  return createStats([...blocks, ...lost], day)
}

/** The same by the farm's fields, where no register has told of its blocks. */
export function ownFieldsOn(day: Date): LandStats {
  const own = { 'land_area.customer': { $ne: 1 } }
  return createStats(Fields.find({ $and: [currentLand(day), own] }, { fields: { polygon: 0 } }).frozen(), day)
}
