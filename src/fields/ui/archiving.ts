import { yearOf } from '../../core/data/clock.ts'
import { formatHectares } from '../../core/data/formatting.ts'
import { t } from '../../platform/data.ts'
import { askToDelete } from '../../widgets/offers.ts'
import type { Field } from '../data/fields.ts'

/** Land that is archived has never been there, in no season; whoever only gives it up ends it. */
export function askToArchive(
  { name, size, valid_from }: Pick<Field, 'name' | 'size' | 'valid_from'>,
  archive: () => Promise<unknown>,
): void {
  askToDelete({
    title: t('fields.archive.title', { name: name || t('fields.list.unnamed') }),
    message: t('fields.archive.question', { size: formatHectares(Number(size) || 0), year: yearOf(valid_from) }),
    button: t('fields.archive.confirm'),
    remove: archive,
    done: 'fields.page.archived',
  })
}
