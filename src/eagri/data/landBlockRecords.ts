import {
  collection,
  companyWiseIdQuery,
  currentCaller,
  type DocumentOf,
  type Options,
  ownedWhere,
  securityQueryWrapper,
  type Selector,
} from '../../platform/data.ts'
import { addDays } from '../../core/data/dates.ts'
import { createQueryFromUserFilters, findByKn, getSearchSubQuery, type LandBlockFilters } from './landBlockFilters.ts'
import { extractCurrentParcelVersion, extractLatestParcelVersion } from './landBlockVersions.ts'
import { LandBlocksSchema } from './schemas/landBlocks.ts'

type User = { _id: string } | undefined

const me = () => currentCaller().userId
export const byCode = (code: string, square: string) => ({ 'land_area.ZKOD': code, 'land_area.CTVEREC': square })
const newest = { sort: { last_updated: -1 } } as const satisfies Options

/** The farm's copy of its soil blocks. Only updates and imports from the land registry write it. */
export const EagriLandAreas = collection('Orvana.EagriLandAreas', LandBlocksSchema, {
  grows: true,
  indexes: ['company_id', 'user_id', 'land_area.IDDPB', 'land_area.ZKOD,land_area.CTVEREC'],
  finders: {
    findEagriLandAreaByIDDPB(iddpb: string, userId = me()) {
      return this.findOne(securityQueryWrapper({ 'land_area.IDDPB': iddpb }, userId))
    },
    findEagriLandAreaByCodeSquareUser(code: string, square: string, user: User) {
      return this.findOne(securityQueryWrapper(byCode(code, square), user?._id), newest)
    },
    findByIdAndUser(id: string, user: User) {
      return this.findOne(companyWiseIdQuery(id, user?._id))
    },
    /** Who a user is in the registry, in spite of the name. */
    findById(userId: string) {
      const fields = { 'land_area.UZIVATEL.IDUZIVATELE': 1, 'land_area.UZIVATEL.IC': 1 } as const
      return this.findOne({ user_id: userId }, { fields })
    },
    findByKn(district: string, number: string, part: string | null | undefined, user: User) {
      return this.find(findByKn(district, number, part, user))
    },
    findByGeoJson({ type, coordinates }: { type: string; coordinates: unknown }, user: User) {
      const touches: Selector = { polygon: { $geoIntersects: { $geometry: { type, coordinates } } } }
      return this.find(securityQueryWrapper(touches, user?._id))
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

/** Until when the farm's very first blocks came. What later ones were made of, it knows by those that it had. */
export function firstBlocksUntil(): Date | undefined {
  const first = EagriLandAreas.findOne(ownedWhere(), { sort: { created: 1 }, fields: { created: 1 } })
  return first && addDays(first.created, 1)
}
