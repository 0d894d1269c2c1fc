import { EagriLandAreas } from '../../eagri/data/landBlockRecords.ts'
import { createQueryFromUserFilters } from '../../eagri/data/landBlockFilters.ts'
import type { LandBelow } from '../../fields/data/countedTwice.ts'
import { Fields } from '../../fields/data/fields.ts'
import { storedHectares } from '../../fields/data/outlineCheck.ts'
import { boxed, sharedHectares } from '../../fields/data/sharedLand.ts'
import { currentLand } from '../../fields/data/validity.ts'
import { currentCaller } from '../../platform/data.ts'

/** Hectares. Outlines drawn by hand reach over the edges of their blocks. */
const LEAST = 0.05

/** Fields that somebody has drawn where the farm had no block on the day: the registry, and the law, know nothing of them. */
export function landWithoutBlock(day: Date): LandBelow[] {
  const unnamed = { 'land_area.IDDPB': { $in: [null, ''] }, 'land_area.ZKOD': { $in: [null, ''] } }
  const drawn = Fields.find(
    { $and: [currentLand(day), unnamed] },
    { fields: { name: 1, polygon: 1, size: 1 } },
  ).frozen()
  if (!drawn.length) return []
  const listed = createQueryFromUserFilters({ validIn: day }, currentCaller().userId)
  const blocks = EagriLandAreas.find(listed, { fields: { polygon: 1 } })
    .frozen()
    .flatMap(({ polygon }) => (polygon ? boxed(polygon) : []))
  return drawn.flatMap(({ name, polygon, size = 0 }) => {
    const land = polygon && boxed(polygon)
    const counted = land ? blocks.reduce((sum, block) => sum + sharedHectares(block, land), 0) : 0
    const left = counted ? size * (1 - counted / storedHectares(land!.polygon)) : size
    return left >= LEAST ? { name, hectares: left } : []
  })
}
