import {
  collection,
  companyIdByUser,
  companyWiseIdQuery,
  currentCaller,
  type DocumentOf,
  Failure,
  owned,
  ownedWhere,
  securityQueryWrapper,
  type Selector,
  userIsInGroup,
} from '../../platform/data.ts'
import { createQueryFromUserFilters, getSearchSubQuery } from './fieldFilters.ts'
import { findMainDistrict } from './mainDistrict.ts'
import { FieldsSchema, type LandArea, type Outline, outlineOf } from './schemas/fields.ts'
import { alive, currentLand } from './validity.ts'

const only = (...paths: string[]) => Object.fromEntries(paths.map(path => [path, 1 as const]))
const ofLand = (...keys: string[]) => keys.map(key => `land_area.${key}`)

/** A field without its outline and the registry's longer records. */
export const LIGHT_FIELDS = only(
  'name',
  'user_id',
  'size',
  'can_update',
  'parcel',
  'yield_level',
  ...ofLand('IDDPB', 'ZKOD', 'CTVEREC', 'STAV', 'VYMERA', 'PLATNOSTOD', 'PLATNOSTDO', 'KULTURA', 'KULTURAID'),
  ...ofLand('KULTURANAZEV', 'UZIVATEL', 'ZAKLADNI', 'VYNOSHLADINA', 'UDAJENS', 'OPATRENINS', 'district', 'BPEJ'),
)

/** An outline is most of a field. */
export const withoutOutline = { fields: { polygon: 0 } } as const

const ON_BLOCK = only('name', 'size', 'valid_from', 'valid_to')
const newestFirst = { valid_from: -1, valid_to: -1 } as const
const me = () => currentCaller().userId

/** Land of customers, whom the farm works for, is shown when it is asked for by its user in the registry, or to sales. */
export function customerRule(registryUser: string | undefined, hideCustomers: boolean): Selector {
  const hidden = hideCustomers || (!registryUser && !userIsInGroup('sales'))
  return {
    ...(registryUser && { 'land_area.UZIVATEL.IDUZIVATELE': registryUser }),
    ...(hidden && { 'land_area.customer': { $ne: 1 } }),
  }
}

/** Fields of a block on a day. A colleague's count too: left out, their land would be counted twice. */
function current(block: Record<string, unknown>, day: unknown, userId: string | undefined): Selector {
  if (!(day instanceof Date) || Object.values(block).some(value => typeof value !== 'string'))
    throw new Failure(501, 'common.badArguments')
  return { ...block, $and: [currentLand(day, userId)] }
}

/** Fields change only through the methods of `FieldsApi` and the updates from the registry. */
export const Fields = collection('Orvana.Fields', FieldsSchema.omit('geometry'), {
  grows: true,
  indexes: [
    'company_id,valid_from',
    'user_id',
    'source.id',
    'previous_field_id',
    'joined_into',
    'land_area.IDDPB',
    'land_area.ns2:IDDPB',
    'land_area.ZKOD,land_area.CTVEREC',
    'land_area.district.KUNAZEV',
  ],
  helpers: {
    laInfo<K extends keyof LandArea>(key: K): LandArea[K] {
      return this.land_area?.[key]
    },
    /** The polygon as maps take it: worked out, as an outline kept twice would be read, sent and changed twice. */
    get geometry(): Outline | undefined {
      return this.polygon && outlineOf(this.polygon)
    },
    set geometry(outline) {
      Object.defineProperty(this, 'geometry', { value: outline, writable: true, enumerable: true, configurable: true })
    },
  },
  finders: {
    findOneById(id: string, registryUser?: string, hideCustomers = false) {
      const land = { ...(registryUser && { 'land_area.UZIVATEL.IDUZIVATELE': registryUser }) }
      return this.findOne({ ...owned(id), ...land, ...(hideCustomers && { 'land_area.customer': { $ne: 1 } }) })
    },
    findByIdAndUser(id: string, user: { _id: string } | undefined) {
      return this.findOne(companyWiseIdQuery(id, user?._id))
    },
    /** The caller's own alone, not his colleagues'. */
    findByIds(ids: readonly string[], registryUser?: string, hideCustomers = false) {
      const own = { _id: { $in: [...ids] }, user_id: me() ?? { $in: [] } }
      return this.find({ ...own, ...customerRule(registryUser, hideCustomers) })
    },

    /** The last one that the block had. */
    findFieldByIDDPB(iddpb: string, userId = me()) {
      // some records keep the prefix that the registry's answer had
      const block = { $or: [{ 'land_area.IDDPB': iddpb }, { 'land_area.ns2:IDDPB': iddpb }] }
      return this.findOne(securityQueryWrapper(block, userId), { sort: { valid_from: -1 } })
    },
    findFieldsByCodeSquare(code: string, square: string, day = new Date(), userId = me()) {
      const fields = current({ 'land_area.ZKOD': code, 'land_area.CTVEREC': square }, day, userId)
      return this.find(fields, { fields: ON_BLOCK, sort: newestFirst })
    },
    findFieldsByIddpb(iddpb: string, day = new Date(), userId = me()) {
      const fields = current({ 'land_area.IDDPB': iddpb }, day, userId)
      return this.find(fields, { fields: { ...ON_BLOCK, water_length: 1 }, sort: newestFirst })
    },

    /** What pickers offer: the fields that are valid now, the smallest first. */
    getSelectOptions({ list }: { list?: readonly string[] | undefined } = {}) {
      const listed = list?.length ? { _id: { $in: [...list] } } : {}
      return this.find(
        { ...listed, $and: [currentLand()] },
        {
          fields: only('name', 'size', ...ofLand('ZKOD', 'CTVEREC')),
          sort: { size: 1 },
        },
      )
    },

    archiveFields(ids: readonly string[]) {
      return this.update(owned(ids), { $set: { archived: new Date() } }, { multi: true })
    },
    /** Takes the fields of a registry user out of the farm for good. */
    removeFields(registryUser: string) {
      const userId = me()
      if (!registryUser || !userId) return 0
      const companyId = companyIdByUser(userId)
      const gone = { user_id: `${userId}_DELETED`, ...(companyId && { company_id: `${companyId}_DELETED` }) }
      return this.update(
        ownedWhere({ 'land_area.UZIVATEL.IDUZIVATELE': registryUser }),
        { $set: gone },
        { multi: true },
      )
    },
    updateValidTo(userId: string | undefined, id: string, end: Date) {
      return this.update(companyWiseIdQuery(id, userId), { $set: { valid_to: end } })
    },
    /** The user has fields of this registry user, and none of them wants new neighbours. */
    updateOnlyExisting(registryUser: string, userId: string | undefined): boolean {
      const theirs = securityQueryWrapper({ 'land_area.UZIVATEL.IDUZIVATELE': registryUser }, userId)
      const id = { fields: { _id: 1 } } as const
      return !this.findOne({ ...theirs, update_only_existing: { $ne: true } }, id) && !!this.findOne(theirs, id)
    },
    /** Archives what an import has brought. Without a filter that would be every field, so one is needed. */
    removeByFilters(filters: { source?: string | undefined; source_id?: string | undefined }, user: { _id: string }) {
      const { source, source_id } = filters
      if (!source && !source_id) throw new Failure(501, 'common.badArguments')
      const from = { ...(source && { 'source.name': source }), ...(source_id && { 'source.id': source_id }) }
      return this.update(
        securityQueryWrapper({ ...from, ...alive }, user._id),
        { $set: { archived: new Date() } },
        { multi: true },
      )
    },

    findMainDistrict,
    getSearchSubQuery,
    createQueryFromUserFilters,
  },
})

export type Field = DocumentOf<typeof Fields>

/** For an answer, which takes along only what a field holds itself. */
export const withOutline = (field: Field): Field => ({ ...field, geometry: field.geometry })
