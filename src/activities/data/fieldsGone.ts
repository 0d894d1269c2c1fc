import { dayOf } from '../../core/data/dates.ts'
import { isLandTaken } from '../../fields/data/endedFields.ts'
import { type Field, Fields, withoutOutline } from '../../fields/data/fieldRecords.ts'
import { owned } from '../../platform/data.ts'

/**
 * Whether a field was archived when a work began there. A phone may send later what was done before that, unless another field has
 * the land again.
 */
export const isArchivedBy = (field: Readonly<Field>, start: Date): boolean =>
  !!field.archived && (field.archived < start || isLandTaken(field))

/** Those of the fields that the farm had no more when a work began. */
export const fieldsGoneBy = (start: Date | null | undefined, ids: readonly string[]): readonly Readonly<Field>[] =>
  start && ids.length
    ? Fields.find(owned(ids), withoutOutline)
        .frozen()
        .filter(field => isArchivedBy(field, start) || (field.valid_to && dayOf(field.valid_to) < dayOf(start)))
    : []
