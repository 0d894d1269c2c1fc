import { as, date, free, list, method, publication, record, text, whole } from '../../platform/data.ts'
import type { LandStats } from '../../core/data/landBlocks.ts'
import type { LandBelow } from '../../fields/data/countedTwice.ts'
import type { Field } from '../../fields/data/fieldRecords.ts'
import type { LandBlock } from './landBlockRecords.ts'
import { SEE_FIELDS } from '../../fields/data/permissions.ts'
import { Refusals } from '../../fields/data/refusals.ts'
import { FieldsSchema } from '../../fields/data/schemas/fields.ts'

export { EagriLandAreas, type LandBlock } from './landBlockRecords.ts'

const reading = { may: SEE_FIELDS, on: 'server' } as const

/** What screens ask lists of blocks for; they send keys of their own along. */
const Filters = record({
  search: text().max(200).optional(),
  validIn: date().optional(),
  districts: list(text().max(100)).optional(),
  limit: whole().min(-1).optional(),
  skip: whole().min(0).optional(),
}).open()

/** Whole fields come back from the editor, of which `ListedField` is taken. No block is divided into nearly as many. */
const listOfBlock = list(free()).max(200)

/** What the editor of a block may say of a field: owner, record and outline are the server's business. */
export const ListedField = FieldsSchema.pick('_id', 'name', 'size', 'valid_from', 'valid_to', 'water_length').partial()
export type ListedField = ReturnType<typeof ListedField.clean>

export interface FieldsCheck {
  mismatchFields: {
    landArea: LandBlock
    fields: Field[]
    otherFields: Field[]
    fieldsArea: number
    /** Fields of other blocks, or of none, that have land which its own ones leave. */
    taken: LandBelow[]
  }[]
  validIn: Date
  activeFieldsArea: number
  activeFieldsCount: number
  landAreasCount: number
  landAreasArea: number
  missingLandAreas: Field[]
}

export const EagriLandAreasApi = {
  PUB: {
    ALL: publication('Orvana_EagriLandAreas_All', { may: SEE_FIELDS }),
    ALL_FILTERED: publication('Orvana_EagriLandAreas_AllFiltered', { args: [Filters.optional()], may: SEE_FIELDS }),
    ALL_HISTORY: publication('Orvana_EagriLandAreas_AllHistory', { may: SEE_FIELDS }),
    IDDPB: publication('Orvana_EagriLandAreas_IDDPB', { args: [text()], may: SEE_FIELDS }),
    CODE_SQUARE: publication('Orvana_EagriLandAreas_CODE_SQUARE', { args: [text(), text()], may: SEE_FIELDS }),
  },

  /** Keeps the corners around the farm's land, where its maps open. */
  getBoundaries: method('Orvana_EagriLandAreas_ResetBoundaries', {
    args: [],
    may: 'signedIn',
    on: 'server',
  }),

  updateFields: method('Orvana_EagriLandAreas_UpdateFieldsByList', {
    args: [
      record({
        code: text(),
        square: text(),
        fields: listOfBlock,
        validIn: date().optional(),
        /** The fields as they were when editing began. */
        before: record({ fields: listOfBlock.optional() }).open().optional(),
        /** From when fields have other hectares. Without it these were wrong, also in the past. */
        resizedSince: date().optional(),
      }),
    ],
    may: 'fields.edit',
    on: 'server',
    /** A field that has begun by it, if it is on the map today. */
    gives: as<string | undefined>(),
  }),

  getLandAreasFiltered: method('Orvana_EagriLandAreas_GetLandAreasFiltered', {
    args: [Filters.optional()],
    ...reading,
    on: 'reader',
    refused: Refusals.edit,
    gives: as<{ landAreas: LandBlock[]; allCount: number }>(),
  }),

  removeByFilters: method('Orvana_EagriLandAreas_RemoveByFilters', {
    args: [record({ source: text().optional(), source_id: text().optional() })],
    may: 'fields.edit',
    refused: Refusals.edit,
    on: 'server',
    gives: as<number>(),
  }),

  checkFields: method('Orvana_EagriLandAreas_CheckFields', {
    args: [record({ eagriUserName: text(), validIn: date() })],
    ...reading,
    gives: as<FieldsCheck>(),
  }),

  getStats: method('Orvana_EagriLandAreas_GetStats', {
    args: [Filters.optional()],
    ...reading,
    gives: as<{ allCount: number; detailed: LandStats }>(),
  }),
  getDistricts: method('Orvana_EagriLandAreas_GetDistricts', {
    args: [Filters.optional()],
    ...reading,
    gives: as<string[]>(),
  }),
  getLandAreasForDistrict: method('Orvana_EagriLandAreas_GetLandAreasForDistrict', {
    args: [Filters.optional()],
    ...reading,
    gives: as<{ districts: Record<string, { fields: LandBlock[]; count: number }> } | undefined>(),
  }),

  /** All blocks with their outlines, for the map. */
  getAll: method('Orvana_EagriNG_GetAll', {
    args: [text().optional()],
    ...reading,
    on: 'reader',
    gives: as<LandBlock[]>(),
  }),
}
