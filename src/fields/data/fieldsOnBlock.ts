import { dayOf } from '../../core/data/dates.ts'
import { as, date, type Doc, list, method, number, record, text } from '../../platform/data.ts'
import type { LandBelow } from './countedTwice.ts'
import type { LandArea } from './schemas/fields.ts'
import { Fields } from './fieldRecords.ts'
import { SEE_FIELDS } from './permissions.ts'
import { Refusals } from './refusals.ts'

/** A field as the editor of its soil block holds it. */
const FieldOnBlock = record({
  _id: text().optional(),
  name: text().max(200).label('packages.ui-fields.components.FormLightField.label.fieldName'),
  size: number().min(0.0001).label('packages.ui-fields.components.FormLightField.label.size'),
  water_length: number().min(0).optional().label('packages.ui-fields.components.FormLightField.label.waterLength'),
  valid_from: date().label('packages.ui-fields.components.FormLightField.label.validFrom'),
  valid_to: date().optional().label('packages.ui-fields.components.FormLightField.label.validTo'),
}).period('valid_from', 'valid_to')

export const FieldsOnBlockForm = record({
  _id: text().optional(),
  fields: list(FieldOnBlock).label('fields.blocks.fields'),
})

/** Today's land is what there is by now: it may have been divided or joined since the morning. */
export const momentOf = (day: Date | undefined, now = new Date()): Date =>
  day && dayOf(day) !== dayOf(now) ? day : now

/** What the editor of a block begins with. */
export const listedOnBlock = (iddpb: string, day: Date): Doc<typeof FieldOnBlock>[] =>
  Fields.findFieldsByIddpb(iddpb, day).map(({ _id, name, size, water_length, valid_from, valid_to }) => ({
    _id,
    name: name ?? '',
    size: size ?? 0,
    valid_from,
    ...(water_length !== undefined && { water_length }),
    ...(valid_to && { valid_to }),
  }))

export interface FieldsOnBlock {
  /** Empty, as `square` is, where the farm has no land of this number. */
  code: string
  square: string
  /** Those of the day. */
  fields: Doc<typeof FieldOnBlock>[]
  /** Those that begin after it, the first of them first. */
  later: { _id: string; name: string; size: number; valid_from: Date }[]
  /** Fields of other blocks, or of none, that have land of this one, as long as its own ones leave some. */
  taken: LandBelow[]
  /** The block as it was on that day; missing where the farm has none of this number. */
  eagriLandArea?: { land_area: LandArea }
}

export const getFieldsByIddpb = method('Orvana_EagriNG_GetFieldsByIddpb', {
  args: [text(), date().optional()],
  may: SEE_FIELDS,
  refused: Refusals.edit,
  on: 'server',
  gives: as<FieldsOnBlock>(),
})
