import type { Land } from '../../core/data/geometry/index.ts'
import { formatHectares } from '../../core/data/formatting.ts'
import { t } from '../../platform/data.ts'
import { $dialog } from '../../shell/offers.ts'
import { getLandBelow } from '../data/landBelow.ts'
import { nameOf } from './farmFields.ts'

/** As many as a question can name. */
const NAMED = 5

/** Whether a new field may be stored: where it lies on others, whoever has drawn it decides. */
export async function mayLieThere(outline: Land): Promise<boolean> {
  const below = await getLandBelow.call(outline)
  if (!below.length) return true
  const named = below.slice(0, NAMED).map(field => `${nameOf(field)} (${formatHectares(field.hectares)}\u00a0ha)`)
  const fields = [...named, ...(below.length > NAMED ? ['…'] : [])].join(', ')
  return new Promise(resolve => {
    $dialog.ConfirmationDialog({
      props: {
        title: t('map.below.title'),
        message: t('map.below.message', { fields }),
        buttonCancelText: t('map.below.back'),
        buttonConfirmationText: t('map.below.save'),
        persistent: true,
      },
      on: { 'on-confirm': () => resolve(true), 'close-dialog': () => resolve(false) },
    })
  })
}
