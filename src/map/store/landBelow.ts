import { type Land, outlineFault } from '../../core/data/geometry/index.ts'
import { KnownLand, type LandBelow } from '../../fields/data/countedTwice.ts'
import { mayCountTwice } from '../../fields/offers.ts'
import { Failure, t } from '../../platform/data.ts'
import { getLandBelow } from '../data/landBelow.ts'
import type { FarmFields } from './farmFields.ts'
import type { FieldOnMap } from './screen.ts'
import { withSignal } from './withSignal.ts'

interface Drawn {
  /** The field whose outline this is to be. */
  field_id?: string | undefined
  since?: Date | undefined
}
type Neighbour = Pick<FieldOnMap, 'name' | 'polygon' | 'size'>

/**
 * Whether an outline may be stored, of a new field or of one that has been there. Of what is no land nothing is asked, as
 * its hectares are wrong and the server would refuse it after all the answers. `unsent` are outlines of which the server
 * doesn't know yet, or maybe does.
 */
export async function mayLieThere(
  farm: FarmFields,
  outline: Land,
  field: Drawn = {},
  unsent: readonly Neighbour[] = [],
): Promise<boolean> {
  const fault = outlineFault(outline)
  if (fault) throw new Failure(501, fault)
  const told = await withSignal(getLandBelow.call(outline, field))
  const known = told ? [] : await farm.knownFields()
  if (!known) throw new Failure('link.lost', 'map.below.unknown')
  const own = below(outline, [...known, ...unsent], field.field_id)
  return mayCountTwice([...(told ?? []), ...own], t('map.below.back'))
}

function below(polygon: Land, others: readonly (Neighbour & { _id?: string })[], fieldId?: string): LandBelow[] {
  const land = new KnownLand()
  for (const other of others) if (!fieldId || other._id !== fieldId) land.add(other)
  const before = fieldId ? others.find(({ _id }) => _id === fieldId) : undefined
  return land.under({ polygon }, before?.polygon && { polygon: before.polygon, size: before.size })
}
