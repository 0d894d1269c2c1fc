import { ownerOfFarm } from '../../accounts/data/farmOwner.ts'
import { Activities } from '../../activities/data/activities.ts'
import { Rules } from '../../activities/data/decreeRules.ts'
import { picked } from '../../activities/data/filterQuery.ts'
import { AnimalHelpers } from '../../core/data/feeding.ts'
import { createStats } from '../../core/data/landBlocks.ts'
import { EagriFeedingCategories } from '../../eagri/data/codeLists/codeLists.ts'
import { EagriFertilizersNitro } from '../../eagri/data/codeLists/fertilizers.ts'
import { createQueryFromUserFilters } from '../../eagri/data/landBlockFilters.ts'
import { EagriLandAreas } from '../../eagri/data/landBlockRecords.ts'
import type { CompanyItem } from '../../eagri/data/portal/companiesApi.ts'
import { companiesOf } from '../../eagri/data/portal/portalAccounts.ts'
import { EagriIZR } from '../../fields/data/feedingDays.ts'
import { currentCaller, ownedWhere } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { ALWAYS } from '../data/harvests.ts'
import {
  type ManureRow,
  manureRow,
  ManuresReportApi,
  manureSums,
  type ManureTables,
  type UncountedHerd,
} from '../data/manures.ts'
import { decimal } from '../data/nutrients.ts'

function tables(): ManureTables {
  const animals = Rules.r377.a1A
  const ids = animals.flatMap(each => each.fertilizer.map(({ fertilizer_id }) => fertilizer_id))
  const manures = EagriFertilizersNitro.find(ownedWhere({ _id: { $in: ids } }, true)).frozen()
  const nitrogen = new Map(manures.map(({ _id, CH_N }) => [_id, decimal(CH_N)]))
  return {
    animals,
    stalls: Rules.r377.a1A_types,
    feedingCategory: Kod => EagriFeedingCategories.findOne({ Kod }),
    nitrogenIn: id => nitrogen.get(id),
  }
}

/** Stalls of a company by the state's register; none where it gives no answer. */
async function barnsOf({ eagri }: CompanyItem, from: Date, to: Date): Promise<ReadonlySet<string>> {
  if (!eagri?.username) return new Set()
  try {
    const found = await EagriIZR.getFeedingDays(eagri, from, to)
    const premises = AnimalHelpers.getNormalizedFeedingDaysResponse(found)
    return new Set(
      premises.flatMap(premise => premise.Staj?.map(({ Staj }) => `${premise.RegistracniCislo}/${Staj}`) ?? []),
    )
  } catch (fault) {
    console.error('The register of animals told no stalls:', fault)
    return new Set()
  }
}

/** The farm's own land of today, or that of one of its companies. */
function landOf(company: CompanyItem | undefined) {
  const own = { 'land_area.customer': { $ne: 1 }, ...(company && { 'land_area.UZIVATEL.IC': company.id ?? '' }) }
  const now = new Date()
  const valid = createQueryFromUserFilters({ validIn: now }, currentCaller().userId)
  return createStats(EagriLandAreas.find({ $and: [valid, own] }, { fields: { polygon: 0, kn: 0 } }).fetch(), now)
}

answer(ManuresReportApi.getReport, async ({ from = new Date(ALWAYS.from), to = new Date(ALWAYS.to), customer }) => {
  const companies = companiesOf(ownerOfFarm())
  const [name] = picked(customer)
  const company = companies.find(each => each.name === name)
  const nothing = { report: [], overall: manureSums([], undefined), uncounted: [] }
  if (!companies.some(({ eagri }) => eagri) || (name && !company)) return nothing

  const barns = company && (await barnsOf(company, from, to))
  const entries = tables()
  const report: ManureRow[] = []
  const uncounted: UncountedHerd[] = []
  for (const work of Activities.findActivitiesWithInputsValid('stalling', from, to).frozen())
    for (const input of work.inputs ?? []) {
      const { feeding_category_id: chosen, feeding_category_name } = input.livestock ?? {}
      if (!chosen || (barns && !barns.has(AnimalHelpers.getBarnIdFromSelectValue(chosen)))) continue
      const row = manureRow(work, input, entries)
      if (row) report.push(row)
      else
        uncounted.push({
          activity_id: work._id,
          fromDate: work.from_date,
          toDate: work.to_date,
          name: feeding_category_name ?? chosen,
        })
    }
  return { report, overall: manureSums(report, landOf(company)), uncounted }
})
