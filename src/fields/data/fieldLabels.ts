import { type DateLike } from '../../core/data/dates.ts'
import { formatDatesFromToShort } from '../../core/data/formatting.ts'
import { isOpenEnd } from '../../core/data/registry.ts'
import { t } from '../../platform/data.ts'

/** "od 01.05.2015", or both days of what has an end. */
export const validityText = (from: DateLike, to?: DateLike): string =>
  (isOpenEnd(to) ? `${t('packages.ui-fields-lib.components.Field_card.from')} ` : '') + formatDatesFromToShort(from, to)
