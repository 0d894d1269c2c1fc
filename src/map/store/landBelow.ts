import type { Land } from '../../core/data/geometry/index.ts'
import { mayCountTwice } from '../../fields/offers.ts'
import { t } from '../../platform/data.ts'
import { getLandBelow } from '../data/landBelow.ts'

/** Whether an outline may be stored, of a new field or of one that has been there. */
export const mayLieThere = async (
  outline: Land,
  field: { field_id?: string | undefined; since?: Date | undefined } = {},
): Promise<boolean> => mayCountTwice(await getLandBelow.call(outline, field), t('map.below.back'))
