/*
 * Answers searches for plant protection products, crops, fertilisers and the sowings on chosen
 * land. The handlers build a query, read the matching rows and return them under `results`; they
 * write nothing and keep no state between calls. Crops and fertilisers come in pages, so the same
 * query is counted once more without limit and skip, which tells the caller how many there are in
 * total.
 */
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { formatDate } from '../../core/data/formatting.ts'
import { called } from '../../core/data/saidNames.ts'
import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'
import { offered } from '../../eagri/data/codeLists/entries.ts'
import { EagriFertilizersNitro } from '../../eagri/data/codeLists/fertilizers.ts'
import { EagriPlantsProtections } from '../../eagri/data/codeLists/protections.ts'
import { currentCaller } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { Activities, ActivitiesApi } from '../data/activities.ts'
import { visible } from '../data/rights.ts'
import { heldBy } from './inputSearch.ts'

const PAGE = 30
const MOST_PRODUCTS = 50
const byId = { _id: 1 } as const

answer(ActivitiesApi.searchPlantsProtections, ({ search, limit }) => {
  const { userId } = currentCaller()
  // Without a search text the name sets no condition, and the first products by `_id` are
  // returned.
  const named = search ? { $or: [called(search, 'OJP_na'), heldBy(search)] } : {}
  // a colleague's own products aren't among them
  const mine = { user_id: { $in: [null, userId] }, archived: null }
  // A limit of 0 falls back to 50 just as a missing one does, so this list is never asked for
  // without a bound.
  const found = EagriPlantsProtections.find(
    { $and: [named, mine] },
    { fields: { OJP: 1 }, sort: byId, limit: limit || MOST_PRODUCTS },
  )
  return { results: found.fetch() }
})

answer(ActivitiesApi.searchCrops, ({ search, limit = PAGE, skip = 0 }) => {
  const query = { $and: [offered(), called(search, 'lpi:NAZEV_na')] }
  const found = EagriCrops.find(query, { fields: { 'lpi:NAZEV': 1 }, sort: byId, limit, skip })
  return { results: found.fetch(), allCount: EagriCrops.find(query).count() }
})

answer(ActivitiesApi.searchFertilizers, ({ search, limit = PAGE, skip = 0 }) => {
  const named = called(search, 'NAZ_na', 'VYR_na', 'ZAD_na')
  const query = { $and: [offered(), named, { VYHLASKA: { $ne: '277' } }] }
  const contents = { CH_N: 1, CH_P: 1, CH_K: 1, CH_CA: 1, CH_MG: 1 } as const
  const found = EagriFertilizersNitro.find(query, {
    fields: { NAZ: 1, VYR: 1, ZAD: 1, ...contents },
    sort: { VYR_na: 1, ZAD_na: 1, NAZ_na: 1 },
    limit,
    skip,
  })
  return { results: found.fetch(), allCount: EagriFertilizersNitro.find(query).count() }
})

answer(ActivitiesApi.searchLandAreaCrops, ({ land_areas = [], land_areas_groups = [] }) => {
  // Entries without an id drop out. Where no field and no group is left, both `$in` lists are
  // empty and match nothing, so the answer is an empty list.
  const fields = land_areas.flatMap(area => area.land_area_id ?? [])
  const groups = land_areas_groups.flatMap(group => group.land_areas_group_id ?? [])
  const there = [
    { 'land_areas.land_area_id': { $in: fields } },
    { 'land_areas_groups.land_areas_group_id': { $in: groups } },
  ]
  const sown = Activities.find(visible({ activity_type: ActivityType.PLANTING, $or: there }), {
    sort: { from_date: 1 },
  })
  return {
    results: sown.map(work => {
      // A sowing whose crop has no name keeps its row, but with an empty label rather than a date
      // alone.
      const crop = work.crop()?.['lpi:NAZEV']
      return { value: work._id, label: crop ? `${crop} (z ${formatDate(work.from_date)})` : '' }
    }),
  }
})
