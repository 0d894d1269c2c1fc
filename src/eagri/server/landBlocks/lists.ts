import { sortedInCzech } from '../../../core/data/czech.ts'
import { FieldHelpers } from '../../../core/data/fieldHelpers.ts'
import { currentCaller, Failure, type Selector, securityQueryWrapper } from '../../../platform/data.ts'
import { answer, inTurns, publish } from '../../../platform/server.ts'
import { EagriLandAreas, EagriLandAreasApi, type LandBlock } from '../../data/landBlocks.ts'
import { createQueryFromUserFilters } from '../../data/landBlockFilters.ts'
import { alive } from '../../../fields/data/validity.ts'
import { dayOf } from '../../../core/data/dates.ts'
import { begunBy, lostSince, onDay } from './blocksOnDay.ts'

type User = { _id: string } | undefined

/** What other parts of the server do with a farm's soil blocks. */
export const EagriLandAreasManager = {
  getLandAreasFiltered(filters: Parameters<typeof createQueryFromUserFilters>[0], user: User) {
    const landAreas = EagriLandAreas.find(asked(filters, user)).map(asOn(filters.validIn))
    return { landAreas, allCount: landAreas.length }
  },
  /** Without a filter all blocks would go, so one is needed. */
  removeByFilters({ source, source_id }: { source?: string | undefined; source_id?: string | undefined }, user: User) {
    if (!source && !source_id) throw new Failure(501, 'common.badArguments')
    const from = { ...(source && { 'source.name': source }), ...(source_id && { 'source.id': source_id }) }
    return EagriLandAreas.remove(securityQueryWrapper(from, user?._id))
  },
}

const me = () => currentCaller().user
const now = () => ({ ...alive })
function asked(filters?: Parameters<typeof createQueryFromUserFilters>[0] | null, user = me()): Selector {
  const { validIn } = filters ?? {}
  const day = dayOf(validIn ?? new Date())
  const begun = begunBy(day)
  const lost = lostSince(day, { $and: [createQueryFromUserFilters({ validIn }, user?._id), begun] })
  return { $and: [createQueryFromUserFilters(filters ?? {}, user?._id, lost), begun] }
}
/** The outline goes as `polygon`; in national coordinates it would go twice. */
const withoutPast = { fields: { land_area_hist: 0, kn: 0, lost: 0, 'land_area.GEOMETRIE': 0 } } as const

/** Lists show the hectares that their sums count. */
const asOn = (validIn?: Date | string | null) => {
  const day = dayOf(validIn ?? new Date())
  return (block: LandBlock) => onDay(block, day)
}

const { PUB } = EagriLandAreasApi
publish(PUB.ALL, () => EagriLandAreas.find(now(), withoutPast))
publish(PUB.ALL_FILTERED, filters => EagriLandAreas.find(asked(filters), withoutPast))
publish(PUB.ALL_HISTORY, () => EagriLandAreas.find(now()))
publish(PUB.IDDPB, iddpb => EagriLandAreas.find({ 'land_area.IDDPB': iddpb }))
publish(PUB.CODE_SQUARE, (code, square) => EagriLandAreas.find({ 'land_area.ZKOD': code, 'land_area.CTVEREC': square }))

answer(EagriLandAreasApi.getLandAreasFiltered, filters => {
  currentCaller().unblock()
  return EagriLandAreasManager.getLandAreasFiltered(filters ?? {}, me())
})
answer(EagriLandAreasApi.removeByFilters, filters => {
  currentCaller().unblock()
  return EagriLandAreasManager.removeByFilters(filters, me())
})

answer(EagriLandAreasApi.getStats, filters => {
  const blocks = EagriLandAreas.find(asked(filters), { fields: { polygon: 0, kn: 0 } }).fetch()
  const detailed = FieldHelpers.createStats(blocks, filters?.validIn ?? new Date())
  return { allCount: blocks.length, detailed }
})
answer(EagriLandAreasApi.getDistricts, filters => {
  const names = EagriLandAreas.distinct('land_area.district.KUNAZEV', asked(filters)) as string[]
  return sortedInCzech(names, name => name)
})
answer(EagriLandAreasApi.getLandAreasForDistrict, async filters => {
  if (!filters?.districts) return undefined
  const { limit, skip = 0 } = filters
  const fields = { kn: 0, 'land_area.GEOMETRIE': 0, 'land_area_hist.GEOMETRIE': 0 } as const
  const page = { sort: { size: -1 }, limit: limit === -1 ? 0 : limit || 10, skip, fields } as const
  const of = asOn(filters.validIn)
  // to look through all of them for each district would hold up everybody
  const all = EagriLandAreas.find(asked(filters), { fields: { 'land_area.district.KUNAZEV': 1 } }).frozen()
  const listed: [string, { fields: LandBlock[]; count: number }][] = []
  for await (const name of inTurns(new Set(filters.districts))) {
    const here = all.filter(({ land_area }) => land_area?.district?.KUNAZEV === name).map(({ _id }) => _id)
    const found = here.length ? EagriLandAreas.find({ _id: { $in: here } }, page).fetch() : []
    const blocks = found.map(block => ({ ...of(block), land_area_hist: undefined }))
    listed.push([name, { fields: blocks, count: Math.max(0, here.length - skip) }])
  }
  return { districts: Object.fromEntries(listed) }
})
answer(EagriLandAreasApi.getAll, () => EagriLandAreas.find(asked({}), withoutPast).fetch())
