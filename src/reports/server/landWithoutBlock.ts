import { difference } from '../../core/data/geometry/clip.ts'
import { hectares } from '../../core/data/geometry/index.ts'
import type { LandBelow } from '../../fields/data/countedTwice.ts'
import { Fields } from '../../fields/data/fields.ts'
import { boxed, sharedLand } from '../../fields/data/sharedLand.ts'
import { currentLand } from '../../fields/data/validity.ts'
import { ownBlocksOn } from './ownLandOn.ts'

/** Hectares. Outlines drawn by hand reach over the edges of their blocks. */
const LEAST = 0.05

const READ = {
  name: 1,
  polygon: 1,
  size: 1,
  'land_area.IDDPB': 1,
  'land_area.ZKOD': 1,
  'land_area.CTVEREC': 1,
} as const

interface OnBlock {
  land_area?: { IDDPB?: string | undefined; ZKOD?: string | undefined; CTVEREC?: string | undefined } | undefined
}
const codesOf = ({ land_area: { IDDPB, ZKOD, CTVEREC } = {} }: OnBlock) => [
  ...(IDDPB ? [IDDPB] : []),
  ...(ZKOD && CTVEREC ? [`${CTVEREC} ${ZKOD}`] : []),
]

/** Fields where the farm had no block on the day: somebody has drawn them, or they came from a file without their blocks. */
export function landWithoutBlock(day: Date): LandBelow[] {
  // one that was divided since lies under its parts
  const blocks = Object.values(ownBlocksOn(day)).flat()
  const known = new Set(blocks.flatMap(codesOf))
  const fields = Fields.find(
    { $and: [currentLand(day), { 'land_area.customer': { $ne: 1 } }] },
    { fields: READ },
  ).frozen()
  const unknown = fields.filter(field => !codesOf(field).some(code => known.has(code)))
  if (!unknown.length) return []

  const outlines = blocks.flatMap(({ polygon }) => (polygon ? boxed(polygon) : []))
  return unknown.flatMap(({ name, polygon, size = 0 }) => {
    const land = polygon && boxed(polygon)
    const counted = land ? outlines.flatMap(block => sharedLand(block, land) ?? []) : []
    const left = counted.length ? (size * hectares(difference(polygon, ...counted))) / hectares(polygon) : size
    return left >= LEAST ? { name, hectares: left } : []
  })
}
