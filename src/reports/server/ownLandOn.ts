import { difference } from '../../core/data/geometry/clip.ts'
import { hectares } from '../../core/data/geometry/index.ts'
import type { Land } from '../../core/data/geometry/shapes.ts'
import { dayOf } from '../../core/data/dates.ts'
import { createStats, type LandStats, transformFieldByDate } from '../../core/data/landBlocks.ts'
import { validOn } from '../../core/data/registry.ts'
import { createQueryFromUserFilters } from '../../eagri/data/landBlockFilters.ts'
import { EagriLandAreas, firstBlocksUntil, type LandBlock } from '../../eagri/data/landBlockRecords.ts'
import type { CompanyItem } from '../../eagri/data/portal/companiesApi.ts'
import { Fields } from '../../fields/data/fields.ts'
import { formerUserOn } from '../../fields/data/pastLand.ts'
import { type BoxedLand, boxed, sharedLand } from '../../fields/data/sharedLand.ts'
import { MEASURED } from '../../fields/data/sizeChange.ts'
import { currentLand } from '../../fields/data/validity.ts'
import { currentCaller, ownedWhere } from '../../platform/data.ts'

type Block = Readonly<LandBlock>

const READ = { fields: { kn: 0 } } as const

/** Whether a block was there on the day, as far as it knows. */
const isSince = ({ land_area, land_area_hist: versions }: Block, day: Date): boolean =>
  !!versions?.length || dayOf(land_area?.PLATNOSTOD) <= dayOf(day)

const USER = { 'land_area.IDDPB': 1, 'land_area.customer': 1, former_users: 1 } as const

/**
 * Whether a block's land was the farm's own on the day, or that of one of its companies. It names whose it is now; whose it was,
 * its fields know.
 */
function ownOn(day: Date, company?: Partial<CompanyItem>): (block: Block) => boolean {
  const fields = Fields.find(currentLand(day), { fields: USER }).frozen()
  const known = new Map(fields.map(field => [field.land_area?.IDDPB, field]))
  return block => {
    const { IDDPB, customer, UZIVATEL } = block.land_area ?? {}
    const field = known.get(IDDPB)
    const user = (field && formerUserOn(field, dayOf(day))) ?? UZIVATEL
    if (company && user?.IC !== (company.id ?? '')) return false
    return field ? field.land_area?.customer !== 1 : customer !== 1 && isSince(block, day)
  }
}

/**
 * Blocks that the farm had on the day, those that the registry has taken off its list since, and younger ones that have the
 * land of fields of that day.
 */
export function ownBlocksOn(
  day: Date,
  company?: Partial<CompanyItem>,
): { blocks: Block[]; lost: Block[]; younger: Block[] } {
  const isOwn = ownOn(day, company)
  const listed = createQueryFromUserFilters({ validIn: day }, currentCaller().userId)
  const gone = EagriLandAreas.find(ownedWhere({ archived: { $gt: day } }), READ).frozen()
  const lost = gone.filter(({ land_area, land_area_hist: versions }) =>
    (versions?.length ? versions : [land_area ?? {}]).some(version => validOn(version, day)),
  )
  const own = EagriLandAreas.find(listed, READ).frozen().filter(isOwn)
  const wasThere = (block: Block) => isSince(block, day)
  return { blocks: own.filter(wasThere), lost: lost.filter(isOwn), younger: own.filter(block => !wasThere(block)) }
}

/** Whether a block had the land on the day that it has now, but for what a new measuring gives or takes. */
function wasAsNow(block: Block, day: Date): boolean {
  const [then = 0, now = 0] = [transformFieldByDate({ ...block }, day).size, block.size]
  return Math.min(then, now) >= MEASURED * Math.max(then, now)
}

/** What a block has of a lost one, unless that is a strip that it has by measuring. */
function landOfBoth(lost: BoxedLand, block: BoxedLand): Land | undefined {
  const shared = sharedLand(block, lost)
  return shared && hectares(shared) > (1 - MEASURED) * hectares(block.polygon) ? shared : undefined
}

/** A block that was divided or joined has its land in others now. Of one that is lost only the rest is missing. */
function restOf(lost: Block, day: Date, counted: readonly Block[]): LandBlock[] {
  const { polygon, land_area } = lost
  const isNear = (each: Block) => each.land_area?.CTVEREC === land_area?.CTVEREC
  const land = polygon && boxed(polygon)
  const near = land ? counted.filter(each => isNear(each) && wasAsNow(each, day)) : []
  const there = near.flatMap(each => (each.polygon && landOfBoth(land!, boxed(each.polygon))) ?? [])
  const left = there.length ? hectares(difference(polygon, ...there)) / hectares(polygon) : 1
  const then = transformFieldByDate({ ...lost }, day).size ?? 0
  // what others have of it may be what it has got since
  const covered_area = left * (lost.size ?? then) >= MEASURED * then ? then : left * then
  return covered_area ? [{ ...lost, covered_area } as LandBlock] : []
}

/** Of those that came with the farm's very first blocks nobody knows what they were made of. */
function withoutPast(younger: readonly Block[]): Block[] {
  const until = younger.length && firstBlocksUntil()
  return until ? younger.filter(({ created }) => created < until) : []
}

/** How much land of its own the farm had on a day, or one of its companies. */
export function ownLandOn(day: Date, company: Partial<CompanyItem> | undefined): LandStats {
  const { younger, lost, ...had } = ownBlocksOn(day, company)
  const blocks = [...had.blocks, ...withoutPast(younger)]
  // what a lost block was divided into may be lost by now too
  const latest = lost.toSorted((one, other) => Number(other.archived) - Number(one.archived))
  const rests = latest.flatMap((block, i) => restOf(block, day, [...blocks, ...latest.slice(0, i)]))
  return createStats([...blocks, ...rests], day)
}

/** The same by the farm's fields, where no register has told of its blocks. */
export function ownFieldsOn(day: Date): LandStats {
  const own = { 'land_area.customer': { $ne: 1 } }
  return createStats(Fields.find({ $and: [currentLand(day), own] }, { fields: { polygon: 0 } }).frozen(), day)
}
