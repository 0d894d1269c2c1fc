import { type Land, outlineFault } from '../../core/data/geometry/index.ts'
import { mayCountTwice } from '../../fields/offers.ts'
import { Failure, t } from '../../platform/data.ts'
import { getLandBelow } from '../data/landBelow.ts'

/**
 * Whether an outline may be stored, of a new field or of one that has been there. Of what is no land nothing is asked, as
 * its hectares are wrong and the server would refuse it after all the answers.
 */
export async function mayLieThere(
  outline: Land,
  field: { field_id?: string | undefined; since?: Date | undefined } = {},
): Promise<boolean> {
  const fault = outlineFault(outline)
  if (fault) throw new Failure(501, fault)
  return mayCountTwice(await getLandBelow.call(outline, field), t('map.below.back'))
}
