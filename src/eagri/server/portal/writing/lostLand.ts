import { union } from '../../../../core/data/geometry/clip.ts'
import type { Land } from '../../../../core/data/geometry/shapes.ts'
import { freeLand } from '../../../../fields/data/countedTwice.ts'
import { firstKnown } from '../../../../fields/data/endedFields.ts'
import type { Field } from '../../../../fields/data/fields.ts'
import { boxed, sharedLand } from '../../../../fields/data/sharedLand.ts'
import { ownedWhere, same } from '../../../../platform/data.ts'
import { EagriLandAreas, type LandBlock } from '../../../data/landBlocks.ts'
import { type OwnBlocks, reaches } from '../../landBlocks/landUnder.ts'
import type { MeasuredBlock } from './blockRecord.ts'
import { outlinesOf } from './partOfBlock.ts'
import { landOf } from './whoseLand.ts'

// Land that the registry has taken off the farm's blocks. Fields that follow their block have lost it too; under those that were
// drawn by hand it has to be found.

interface LostLand {
  polygon: Land
  at: Date
}

/** The block has another outline from now on, and nothing else knows the former one. */
export function keepLost({ record, polygon }: MeasuredBlock, before: LandBlock | undefined): void {
  if (record.customer || !before?.polygon || same(before.polygon, polygon)) return
  const gone = freeLand(before.polygon, [{ polygon }])
  if (!gone) return
  const lost = { polygon: before.lost ? union(before.lost.polygon, gone) : gone, at: new Date() }
  EagriLandAreas.update(before._id, { $set: { lost } })
}

export function lostLands(): LostLand[] {
  const isLess = { $or: [{ archived: { $ne: null } }, { lost: { $ne: null } }] }
  const former = ownedWhere({ ...landOf({}), $and: [isLess] })
  return EagriLandAreas.find(former, { fields: { polygon: 1, archived: 1, lost: 1 } })
    .frozen()
    .flatMap(({ polygon, archived, lost }) => [
      ...(polygon && archived ? [{ polygon, at: archived }] : []),
      ...(lost ? [lost] : []),
    ])
}

/** What of it has been under a field: the registry has changed its blocks since that was made. */
export function lostUnder(field: Readonly<Field>, lands: readonly LostLand[]): readonly LostLand[] {
  const { polygon } = field
  const under = polygon ? lands.filter(land => reaches(polygon, land.polygon)) : []
  const known = under.length ? firstKnown(field) : undefined
  return under.filter(({ at }) => at > known!)
}

/** Whether no other block of the farm has got it. */
export function hasLostLand(field: Readonly<Field>, blocks: OwnBlocks, lands: readonly LostLand[]): boolean {
  const under = lostUnder(field, lands)
  const gone = under.length ? freeLand(field.polygon!, outlinesOf([...blocks.values()])) : undefined
  return under.some(({ polygon }) => {
    const lost = gone && sharedLand(boxed(gone), boxed(polygon))
    return !!lost && reaches(field.polygon!, lost)
  })
}
