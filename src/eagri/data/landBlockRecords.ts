import {
  collection,
  companyWiseIdQuery,
  currentCaller,
  type DocumentOf,
  type Options,
  securityQueryWrapper,
  type Selector,
} from '../../platform/data.ts'
import { createQueryFromUserFilters, findByKn, getSearchSubQuery, type LandBlockFilters } from './landBlockFilters.ts'
import { extractCurrentParcelVersion, extractLatestParcelVersion } from './landBlockVersions.ts'
import { LandBlocksSchema } from './schemas/landBlocks.ts'

type User = { _id: string } | undefined

const me = () => currentCaller().userId
/** The user's alone, not his colleagues'. */
const only = (userId: string | undefined) => ({ user_id: userId ?? { $in: [] } })
const byCode = (code: string, square: string) => ({ 'land_area.ZKOD': code, 'land_area.CTVEREC': square })
const byRegistryUser = (id: string) => ({ 'land_area.UZIVATEL.IDUZIVATELE': id })
const newest = { sort: { last_updated: -1 } } as const satisfies Options

const keys = ['ZAKLADNI', 'IDDPB', 'ZKOD', 'CTVEREC', 'PREKRYVKATUZE', 'KULTURA', 'KULTURANAZEV', 'VYMERA']
const DRAWN = Object.fromEntries(
  ['name', 'size', 'polygon', 'user_id', ...keys.map(key => `land_area.${key}`)].map(path => [path, 1 as const]),
)

/** The farm's copy of its soil blocks. Only updates and imports from the land registry write it. */
export const EagriLandAreas = collection('Orvana.EagriLandAreas', LandBlocksSchema, {
  indexes: ['company_id', 'user_id', 'land_area.IDDPB', 'land_area.ZKOD,land_area.CTVEREC'],
  finders: {
    findEagriLandAreaByIDDPB(iddpb: string, userId = me()) {
      return this.findOne(securityQueryWrapper({ 'land_area.IDDPB': iddpb }, userId))
    },
    findEagriLandAreaByCodeSquare(code: string, square: string, userId = me()) {
      return this.findOne({ ...byCode(code, square), ...only(userId) })
    },
    findEagriLandAreaByCodeSquareUser(code: string, square: string, user: User) {
      return this.findOne(securityQueryWrapper(byCode(code, square), user?._id), newest)
    },
    findEagriLandAreaByIddpbCodeSquare(iddpb: string, code: string, square: string, userId = me()) {
      return this.findOne({ 'land_area.IDDPB': iddpb, ...byCode(code, square), ...only(userId) })
    },
    findByIDDPBs(iddpbs: readonly string[], userId: string | undefined) {
      return this.find(securityQueryWrapper({ 'land_area.IDDPB': { $in: [...iddpbs] } }, userId))
    },
    findByIdAndUser(id: string, user: User) {
      return this.findOne(companyWiseIdQuery(id, user?._id))
    },
    /** Who a user is in the registry, in spite of the name. */
    findById(userId: string) {
      const fields = { 'land_area.UZIVATEL.IDUZIVATELE': 1, 'land_area.UZIVATEL.IC': 1 } as const
      return this.findOne({ user_id: userId }, { fields })
    },
    /** Blocks in force, the largest first, with what maps draw. */
    findAll(ids: string | readonly string[] | null | undefined, userId: string | undefined) {
      const chosen = ids ? companyWiseIdQuery(ids, userId) : securityQueryWrapper({}, userId)
      return this.find({ ...chosen, 'land_area.STAV': 'UCINNY' }, { fields: DRAWN, sort: { size: -1 } })
    },
    findByKn(district: string, number: string, part: string | null | undefined, user: User) {
      return this.find(findByKn(district, number, part, user))
    },
    findByGeoJson({ type, coordinates }: { type: string; coordinates: unknown }, user: User) {
      const touches: Selector = { polygon: { $geoIntersects: { $geometry: { type, coordinates } } } }
      return this.find(securityQueryWrapper(touches, user?._id))
    },

    findMyLandAreas(registryUser: string) {
      return this.find({ ...only(me()), ...byRegistryUser(registryUser), 'land_area.customer': { $ne: 1 } })
    },
    findCustomersLandAreas() {
      return this.find({ ...only(me()), 'land_area.customer': 1 })
    },
    findCustomersLandAreasByEagriUser(registryUser: string, userId: string | undefined) {
      return this.find(securityQueryWrapper({ ...byRegistryUser(registryUser), 'land_area.customer': 1 }, userId))
    },

    removeEagriLandAreaByIddpbCodeSquare(iddpb: string, code: string, square: string) {
      return this.remove({ 'land_area.IDDPB': iddpb, ...byCode(code, square), ...only(me()) })
    },
    removeEagriLandAreaByCodeSquare(code: string, square: string) {
      return this.remove({ ...byCode(code, square), ...only(me()) })
    },
    removeCustomerLandAreas(registryUser: string, district: string) {
      if (!registryUser || !district) return 0
      const theirs = { ...byRegistryUser(registryUser), 'land_area.district.KUKOD': district }
      return this.remove({ ...only(me()), ...theirs, 'land_area.customer': 1 })
    },
    removeLandAreas(registryUser: string) {
      return registryUser ? this.remove(securityQueryWrapper(byRegistryUser(registryUser), me())) : 0
    },

    createQueryFromUserFilters,
    getSearchSubQuery,
    getLandAreasFiltered(filters: LandBlockFilters, user: User) {
      return this.find(createQueryFromUserFilters(filters, user?._id))
    },
    extractCurrentParcelVersion,
    extractLatestParcelVersion,
  },
})

export type LandBlock = DocumentOf<typeof EagriLandAreas>
