import { chosen } from '../../core/data/schemas/defs.ts'
import type { LandStats } from '../../core/data/landBlocks.ts'
import { as, date, flag, free, list, method, number, record, text } from '../../platform/data.ts'
import type { LandBelow } from './countedTwice.ts'
import type { FieldCrop } from './cropRecords.ts'
import { UserFiltersSchema } from './fieldFilters.ts'
import type { Field } from './fieldRecords.ts'
import { idOrIds } from './ids.ts'
import { EDIT_ACTIVITIES, SEE_FIELDS } from './permissions.ts'
import { Refusals } from './refusals.ts'
import { DrawnField, drawnOutline } from './schemas/drawnOutline.ts'

const reading = { may: SEE_FIELDS, refused: Refusals.edit, on: 'server' } as const
const sortKey = () => text().optional()

/** A field with what grows on it. */
export type FieldWithCrop = Field & { fieldCrop: FieldCrop | undefined }

export interface FieldsPage {
  fields: Field[]
  /** Of all pages together. */
  allCount: number
}

/** What the server alone answers. */
export const fieldQuestions = {
  getFieldsForSelect: method('Orvana_Fields_GetFieldsForSelect', { args: [], ...reading, gives: as<Field[]>() }),
  getFieldsByIds: method('Orvana_Fields_GetFieldsByIds', {
    args: [record({ ids: chosen() })],
    ...reading,
    gives: as<Field[]>(),
  }),
  getWaterLengths: method('Orvana_Fields_GetWaterLengths', {
    args: [idOrIds()],
    ...reading,
    may: [...SEE_FIELDS, ...EDIT_ACTIVITIES],
    gives: as<Pick<Field, '_id' | 'water_length'>[]>(),
  }),
  removeByFilters: method('Orvana_Fields_RemoveFieldsByFilters', {
    args: [record({ source: text().optional(), source_id: text().optional() })],
    may: 'fields.edit',
    on: 'server',
    gives: as<number>(),
  }),

  getById: method('Orvana_Fields_GetById', {
    args: [text(), date().optional()],
    ...reading,
    gives: as<FieldWithCrop | undefined>(),
  }),
  getByIds: method('Orvana_Fields_GetByIds', {
    args: [chosen(), date().optional()],
    ...reading,
    gives: as<FieldWithCrop[]>(),
  }),
  /** The fields whose land this one would count a second time in other years, or once it is out of the archive. */
  getLandBelow: method('Orvana_Fields_GetLandBelow', {
    args: [record({ _id: text(), valid_from: date().optional(), valid_to: date().optional() })],
    may: 'fields.edit',
    refused: Refusals.edit,
    on: 'reader',
    gives: as<LandBelow[]>(),
  }),
  /** What the land of these fields was before it was divided or joined, the latest first, and how much of each is theirs. */
  getFormerLand: method('Orvana_Fields_GetFormerLand', {
    args: [chosen()],
    ...reading,
    on: 'reader',
    gives: as<{ _id: string; share: number }[]>(),
  }),
  getListWithBoundaries: method('Orvana_Fields_GetListWithBoundaries', {
    args: [date().optional()],
    ...reading,
    gives: as<string[]>(),
  }),
  getEagriLandAreaByFieldId: method('Orvana_Fields_GetEagriLandAreaByFieldId', { args: [text()], ...reading }),
  /** Whose land can be looked at by itself: customers', and that of each firm where the farm has several. */
  getCustomers: method('Orvana_Fields_GetCustomers', { args: [], ...reading, gives: as<string[]>() }),
  getCustomersCid: method('Orvana_Fields_GetCustomersCid', {
    args: [],
    ...reading,
    /** A person has no registration number, and is known by his id in the land registry. */
    gives: as<{ name: string; cid: string | undefined; user?: string }[]>(),
  }),
  getCustomersLandAreas: method('Orvana_Fields_GetCustomers_LandAreas', {
    args: [text().optional()],
    ...reading,
    gives: as<string[]>(),
  }),

  createNewFieldsFromPolygons: method('Orvana_Fields_CreateNewFieldsFromPolygons', {
    args: [text().optional(), list(drawnOutline()).max(500)],
    may: 'fields.edit',
    refused: Refusals.edit,
    on: 'server',
    gives: as<Field[]>(),
  }),
  /** The border between a field and those that were made together with it in the list of their block: all of them stay. */
  drawBorder: method('Orvana_Fields_DrawBorder', {
    args: [text(), list(drawnOutline()).max(500)],
    may: 'fields.edit',
    refused: Refusals.edit,
    on: 'server',
    gives: as<Field[]>(),
  }),
  /** The field with less or more land from a day on; until then it stays as it was, with all its years. */
  reshapeField: method('Orvana_Fields_ReshapeField', {
    args: [
      record({
        _id: text(),
        polygon: drawnOutline(),
        since: date(),
        before: free<Partial<Field>>().optional(),
      }),
    ],
    may: 'fields.edit',
    refused: Refusals.edit,
    on: 'server',
    gives: as<Field>(),
  }),
  /** Other hectares for a field that has only these: since a day, or from its beginning, as what was typed was wrong. */
  resizeField: method('Orvana_Fields_ResizeField', {
    args: [
      record({
        _id: text(),
        size: number().min(0),
        since: date().optional(),
        before: free<Partial<Field>>().optional(),
      }),
    ],
    may: 'fields.edit',
    refused: Refusals.edit,
    on: 'server',
    gives: as<Field>(),
  }),
  /** Keeps what was drawn on the map. */
  createDrawnField: method('Orvana_Eagri_CreateField', {
    args: [DrawnField],
    clean: true,
    may: 'fields.edit',
    refused: Refusals.edit,
    on: 'server',
    gives: as<Field>(),
  }),

  getFieldsFilteredList: method('Orvana_Fields_GetFieldsFilteredList', {
    args: [UserFiltersSchema],
    ...reading,
    gives: as<FieldsPage>(),
  }),
  getFieldsFiltered: method('Orvana_Fields_GetFieldsFiltered', {
    args: [UserFiltersSchema, sortKey()],
    ...reading,
    gives: as<Field[]>(),
  }),
  getStats: method('Orvana_Fields_GetStats', {
    args: [UserFiltersSchema],
    ...reading,
    gives: as<{ allCount: number; detailed: LandStats }>(),
  }),
  getDistricts: method('Orvana_Fields_GetDistricts', { args: [UserFiltersSchema], ...reading, gives: as<string[]>() }),
  getFieldsForDistrict: method('Orvana_Fields_GetFieldsForDistrict', {
    args: [UserFiltersSchema, flag().optional(), sortKey()],
    ...reading,
    gives: as<{ districts: Record<string, { fields: Field[]; count: number }> } | undefined>(),
  }),
}
