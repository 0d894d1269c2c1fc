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

/** Whether a block was the farm's own on the day. It names whose it is now; what it was before, its fields know. */
function ownOn(day: Date): (block: Block) => boolean {
  const fields = Fields.find(currentLand(day), { fields: { 'land_area.IDDPB': 1, 'land_area.customer': 1 } }).frozen()
  const customers = new Map(fields.map(({ land_area }) => [land_area?.IDDPB, land_area?.customer]))
  return ({ land_area }) => {
    const iddpb = land_area?.IDDPB
    return (iddpb && customers.has(iddpb) ? customers.get(iddpb) : land_area?.customer) !== 1
  }
}

/** Blocks that the farm had on the day, and of these the ones that the registry has taken off its list since. */
export function ownBlocksOn(day: Date, whose: object = {}): { blocks: Block[]; lost: Block[] } {
  const isOwn = ownOn(day)
  const listed = createQueryFromUserFilters({ validIn: day }, currentCaller().userId)
  const gone = EagriLandAreas.find(ownedWhere({ archived: { $gt: day }, $and: [whose] }), READ).frozen()
  const lost = gone.filter(({ land_area, land_area_hist: versions }) =>
    (versions?.length ? versions : [land_area ?? {}]).some(version => validOn(version, day)),
  )
  const blocks = EagriLandAreas.find({ $and: [listed, whose] }, READ).frozen()
  return { blocks: blocks.filter(isOwn), lost: lost.filter(isOwn) }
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
  const { blocks, lost } = ownBlocksOn(day, company && { 'land_area.UZIVATEL.IC': company.id ?? '' })
  return createStats([...blocks, ...lost.flatMap(block => restOf(block, day, blocks))], day)
}

/** The same by the farm's fields, where no register has told of its blocks. */
export function ownFieldsOn(day: Date): LandStats {
  const own = { 'land_area.customer': { $ne: 1 } }
  return createStats(Fields.find({ $and: [currentLand(day), own] }, { fields: { polygon: 0 } }).frozen(), day)
}
