import type { Land } from '../../core/data/geometry/index.ts'
import { namesOfLand } from '../../fields/data/countedTwice.ts'
import { t } from '../../platform/data.ts'
import { $dialog } from '../../shell/offers.ts'
import { getLandBelow } from '../data/landBelow.ts'

/**
 * Whether an outline may be stored, of a new field or of one that has been there: where it lies on others, whoever has
 * drawn it decides.
 */
export async function mayLieThere(
  outline: Land,
  field: { field_id?: string | undefined; since?: Date | undefined } = {},
): Promise<boolean> {
  const below = await getLandBelow.call(outline, field)
  if (!below.length) return true
  return new Promise(resolve => {
    $dialog.ConfirmationDialog({
      props: {
        title: t('map.below.title'),
        message: t('map.below.message', { fields: namesOfLand(below) }),
        buttonCancelText: t('map.below.back'),
        buttonConfirmationText: t('map.below.save'),
        persistent: true,
      },
      on: { 'on-confirm': () => resolve(true), 'close-dialog': () => resolve(false) },
    })
  })
}
