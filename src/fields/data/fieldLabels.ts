import { FieldHelpers } from '../../core/data/fieldHelpers.ts'
import { type DateLike } from '../../core/data/dates.ts'
import { formatDatesFromToShort } from '../../core/data/formatting.ts'
import { isOpenEnd } from '../../core/data/registry.ts'
import { t } from '../../platform/data.ts'
import { Fields } from './fieldRecords.ts'

/** `12,50 ha Lhota "Za humny"`; nothing for a field that is not here. */
export const getFieldLabelById = (id: string | null | undefined): string =>
  FieldHelpers.getName(Fields.findOne(id ?? undefined), true)

/** "od 01.05.2015", or both days of what has an end. */
export const validityText = (from: DateLike, to?: DateLike): string =>
  (isOpenEnd(to) ? `${t('packages.ui-fields-lib.components.Field_card.from')} ` : '') + formatDatesFromToShort(from, to)
