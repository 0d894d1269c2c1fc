import { chosen } from '../../core/data/schemas/defs.ts'
import { dayOf, startOfDay } from '../../core/data/dates.ts'
import { FieldHelpers } from '../../core/data/fieldHelpers.ts'
import {
  anything,
  currentCaller,
  date,
  Failure,
  flag,
  free,
  latinise,
  list,
  method,
  owned,
  ownedAlive,
  ownedWhere,
  publication,
  record,
  same,
  text,
  unchangedSince,
} from '../../platform/data.ts'
import { UserFiltersSchema } from './fieldFilters.ts'
import { fieldQuestions } from './fieldQuestions.ts'
import { fieldToChange, mustHaveItsLand } from './endedFields.ts'
import { type Field, Fields } from './fieldRecords.ts'
import { idOrIds } from './ids.ts'
import { EagriLandAreas } from '../../eagri/data/landBlockRecords.ts'
import { fieldCorrected } from './hangsOnField.ts'
import type { Land } from '../../core/data/geometry/shapes.ts'
import { drawnHectares, hectaresOf, measuredHectares, mustHaveLand, soundOutline } from './outlineCheck.ts'
import { EDIT_ACTIVITIES, PICK_FIELDS, SEE_FIELDS } from './permissions.ts'
import { landUse, landUseOf, mayChooseLandUse } from './landUses.ts'
import { leavingBlock, measuredByFarmer } from './pastLand.ts'
import { Refusals } from './refusals.ts'
import { DrawnField, drawnOutline, fieldName } from './schemas/drawnOutline.ts'
import { FieldsSchema, type Outline, yieldLevel } from './schemas/fields.ts'

export { type Field, Fields, withOutline } from './fieldRecords.ts'
export { validAt } from './validity.ts'

const onlyId = record({ _id: text().optional() })
const editing = { may: 'fields.edit', refused: Refusals.edit } as const
/** What the changed fields were when editing began: who saves second is told, and chooses. */
const before = () => free<Partial<Field>>().optional()

/** A field that has not been saved; its land is named with empty texts, so that screens have something to show. */
export const createField = (name = 'Pole', size = 0, polygon?: Land, geometry?: Outline) => ({
  name,
  size,
  polygon,
  geometry,
  valid_from: new Date(),
  land_area: {
    ZKOD: '',
    CTVEREC: '',
    KULTURANAZEV: '',
    district: { KUNAZEV: '' },
    UZIVATEL: { OBCHODNIJMENO: '' },
  },
})

export const FieldsApi = {
  PUB: {
    /** Whole fields of these ids, or all with what maps and lists show. */
    ALL: publication('Orvana_Fields_All', { args: [idOrIds().optional()], may: SEE_FIELDS }),
    ALL_MAP: publication('Orvana_Fields_AllMap', { may: SEE_FIELDS }),
    ALL_REPORT: publication('Orvana_Fields_AllReport', { may: SEE_FIELDS }),
    ALL_CROPS: publication('Orvana_Fields_AllCrops', { may: SEE_FIELDS }),
    ALL_POLYGON: publication('Orvana_Fields_AllPolygon', {
      args: [record({ validIn: date().optional(), ids: chosen().optional() }).optional()],
      may: SEE_FIELDS,
    }),
    /** What lists say of a field, without its outline. */
    ALL_LIST: publication('Orvana_Fields_AllList', { args: [idOrIds().optional()], may: SEE_FIELDS }),
    ALL_LIST_POLYGON: publication('Orvana_Fields_AllListPolygon', { may: SEE_FIELDS }),
    /** For the picture of a field that a link shows to anybody: its outline, and its land use for the colour. */
    ALL_GEOMETRY: publication('Orvana_Fields_All_Geometry', { args: [text()], may: 'everyone' }),
    ALL_BY_EAGRI_IDDPB: publication('Orvana_Fields_All_Eagri_IDDPB', { args: [text()], may: SEE_FIELDS }),
    ALL_BY_EAGRI_CODE_SQUARE_VALIDIN: publication('Orvana_Fields_All_Eagri_Code_Square_ValidIn', {
      args: [text(), text(), date().optional()],
      may: SEE_FIELDS,
    }),
    LIST_FILTERED: publication('Orvana_Fields_ListFiltered', { args: [UserFiltersSchema], may: SEE_FIELDS }),
  },

  createField: method('Orvana_Fields_CreateField', {
    args: [DrawnField],
    ...editing,
    run(field) {
      const polygon = field.polygon && soundOutline(field.polygon)
      if (!polygon && field.size === 0) throw new Failure(501, 'fields.list.sizeMissing')
      const size = hectaresOf(polygon, field.size)
      mustHaveLand(size)
      return Fields.insert({
        ...field,
        ...(polygon && { polygon }),
        size,
        ...(field.name && { name_na: latinise(field.name) }),
        last_update: new Date(),
      })
    },
  }),

  updateFieldName: method('Orvana_Fields_UpdateFieldName', {
    args: [
      record({
        _id: text().optional(),
        name: fieldName(),
        before: before(),
      }),
    ],
    ...editing,
    run({ _id, name, before }) {
      if (!_id || !name) return
      unchangedSince(fieldToChange(_id), before, { name })
      Fields.change(ownedAlive(_id), { $set: { name, name_na: latinise(name) } })
    },
  }),

  updateFieldValidity: method('Orvana_Fields_UpdateFieldValidity', {
    args: [FieldsSchema.pick('_id', 'valid_from', 'valid_to').extend({ before: before() })],
    may: 'fields.edit',
    on: 'server',
  }),

  archiveField: method('Orvana_Fields_ArchiveField', {
    args: [onlyId],
    ...editing,
    run({ _id }) {
      if (_id) Fields.change(ownedAlive(_id), { $set: { archived: new Date() } })
    },
  }),

  unArchiveField: method('Orvana_Fields_UnArchiveField', {
    args: [onlyId],
    ...editing,
    run({ _id }) {
      if (!_id) return
      const field = Fields.findOne(owned(_id))
      if (field?.archived) mustHaveItsLand(field)
      Fields.change(owned(_id), { $unset: { archived: true } })
    },
  }),

  /** Archives the land of customers, named by their registration numbers; of persons by their ids in the land registry. */
  removeFields: method('Orvana_Fields_RemoveFields', {
    args: [record({ cids: list(text()), users: list(text()).optional() })],
    clean: true,
    ...editing,
    run({ cids, users = [] }) {
      const named = {
        $or: [{ 'land_area.UZIVATEL.IC': { $in: cids } }, { 'land_area.UZIVATEL.IDUZIVATELE': { $in: users } }],
      }
      const theirs = ownedWhere({ archived: null, 'land_area.customer': 1, $and: [named] })
      if (cids.length || users.length) Fields.change(theirs, { $set: { archived: new Date() } }, { multi: true })
    },
  }),

  /** Puts a field on another soil block; its outline, size and validity stay. */
  changeLandArea: method('Orvana_Fields_ChangeLandArea', {
    args: [record({ land_area_id: text(), _id: text() })],
    clean: true,
    may: 'fields.edit',
    run({ land_area_id, _id }) {
      const block = EagriLandAreas.findOne(owned(land_area_id))
      if (!block?.land_area) throw new Failure(404, 'common.notFound')
      const field = fieldToChange(_id)
      const [{ PLATNOSTOD: since } = block.land_area] = block.land_area_hist ?? []
      const made = since && dayOf(since) > dayOf(field.valid_from) ? startOfDay(since) : undefined
      // where it only was said to be on a wrong one, it has been on this one all the time
      const isGone = !!EagriLandAreas.findEagriLandAreaByIDDPB(field.land_area?.IDDPB ?? '')?.archived
      const former = (made || isGone) && leavingBlock(field, block.land_area, made)
      Fields.change(ownedAlive(_id), { $set: { land_area: block.land_area, ...former } })
    },
  }),

  /** Says what land is used for of which no register knows it. */
  setLandUse: method('Orvana_Fields_SetLandUse', {
    args: [record({ _id: text(), landUse: landUse() })],
    ...editing,
    run({ _id, landUse: use }) {
      if (!mayChooseLandUse(fieldToChange(_id))) throw new Failure(501, 'fields.landUse.registered')
      const said = Object.entries(landUseOf(use)).map(([key, value]) => [`land_area.${key}`, value])
      Fields.change(ownedAlive(_id), { $set: Object.fromEntries(said) as Record<string, string> })
    },
  }),

  /** Says how much land yields of which no register knows it; past seasons need it too, so the field may have ended. */
  setYieldLevel: method('Orvana_Fields_SetYieldLevel', {
    args: [record({ _id: text(), level: yieldLevel() })],
    ...editing,
    run: ({ _id, level }) => Fields.change(ownedAlive(_id), { $set: { yield_level: level } }),
  }),

  updateFieldGeometryPath: method('Orvana_Fields_UpdateFieldGeometryPath', {
    args: [FieldsSchema.pick('_id', 'size').extend({ polygon: drawnOutline().optional(), before: before() })],
    ...editing,
    run({ _id, polygon, size, before }) {
      if (!_id || !polygon) return
      const field = fieldToChange(_id)
      const outline = soundOutline(polygon)
      unchangedSince(field, before, { polygon: outline })
      const block = EagriLandAreas.findEagriLandAreaByIDDPB(field.land_area?.IDDPB ?? '')
      // whoever has put a corner back has drawn nothing of his own
      const can_update = same(block?.polygon, outline)
      const hectares = drawnHectares(field, outline, (can_update && block?.size) || measuredHectares(outline, size))
      const edited = { ...measuredByFarmer(field, hectares), can_update }
      mustHaveLand(edited.size)
      Fields.change(ownedAlive(_id), { $set: { polygon: outline, ...edited, last_updated: new Date() } })
      fieldCorrected({ field, size: edited.size })
    },
  }),

  changeCanUpdate: method('Orvana_Fields_ChangeCanUpdate', {
    args: [record({ _id: text(), can_update: flag() })],
    ...editing,
    run: ({ _id, can_update }) => Fields.change(ownedAlive(_id), { $set: { can_update } }),
  }),

  /** The forms of activities write these, often as typed; what is no number is left out. */
  updateWaterLengths: method('Orvana_Fields_UpdateWaterLengths', {
    // as many as one activity may have
    args: [list(record({ land_area_id: text(), water_length: anything().optional() }).open()).max(2000)],
    may: EDIT_ACTIVITIES,
    refused: Refusals.edit,
    run(rows) {
      // a field may stand in several rows, and is written once
      const lengths = new Map<string, number>()
      for (const { land_area_id, water_length: typed } of rows) {
        const metres = Number.parseFloat(String(typed))
        if (Number.isFinite(metres)) lengths.set(land_area_id, metres)
      }
      for (const [id, water_length] of lengths) Fields.change(owned(id), { $set: { water_length } })
    },
  }),

  getSelectOptions: method('Orvana_Fields_GetSelectOptions', {
    args: [record({ list: chosen().optional() })],
    clean: true,
    may: PICK_FIELDS,
    run({ list }) {
      currentCaller().unblock()
      return Fields.getSelectOptions({ list }).map(field => ({
        text: FieldHelpers.getName(field, true),
        value: field._id,
      }))
    },
  }),

  ...fieldQuestions,
}
