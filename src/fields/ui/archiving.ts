import { yearOf } from '../../core/data/clock.ts'
import { formatHectares } from '../../core/data/formatting.ts'
import { t } from '../../platform/data.ts'
import { askToDelete } from '../../widgets/offers.ts'
import type { Field } from '../data/fields.ts'

type Land = Pick<Field, 'name' | 'size' | 'valid_from'>

/** What archiving takes from the records, and what it leaves there. */
export const landLost = ({ size, valid_from }: Omit<Land, 'name'>): string =>
  t('fields.archive.lost', { size: formatHectares(Number(size) || 0), year: yearOf(valid_from) })

/** Land that is archived has never been there, in no season; whoever only gives it up ends it. */
export function askToArchive(field: Land, archive: () => Promise<unknown>): void {
  askToDelete({
    title: t('fields.archive.title', { name: field.name || t('fields.list.unnamed') }),
    message: `${landLost(field)} ${t('fields.archive.orEnd')}`,
    button: t('fields.archive.confirm'),
    remove: archive,
    done: 'fields.page.archived',
  })
}
