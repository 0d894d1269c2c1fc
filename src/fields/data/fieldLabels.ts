import { FieldHelpers } from '../../core/data/fieldHelpers.ts'
import { Fields } from './fieldRecords.ts'

/** `12,50 ha Lhota "Za humny"`; nothing for a field that is not here. */
export const getFieldLabelById = (id: string | null | undefined): string =>
  FieldHelpers.getName(Fields.findOne(id ?? undefined), true)
