import { ownerOfFarm } from '../../accounts/data/farmOwner.ts'
import { Activities, type Activity } from '../../activities/data/activities.ts'
import { Rules } from '../../activities/data/decreeRules.ts'
import { picked } from '../../activities/data/filterQuery.ts'
import { AnimalHelpers } from '../../core/data/feeding.ts'
import { ALWAYS } from '../../crops/data/harvests.ts'
import { EagriFeedingCategories } from '../../eagri/data/codeLists/codeLists.ts'
import { EagriFertilizersNitro } from '../../eagri/data/codeLists/fertilizers.ts'
import type { CompanyItem } from '../../eagri/data/portal/companiesApi.ts'
import { companiesOf } from '../../eagri/data/portal/portalAccounts.ts'
import { EagriIZR } from '../../fields/data/feedingDays.ts'
import { ownFirms } from '../../fields/data/ownFirms.ts'
import { ownedWhere } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { type ActivityInput, wholeDays } from '../data/fertilizerInputs.ts'
import {
  judgedYear,
  type ManureRow,
  manureRow,
  ManuresReportApi,
  manureSums,
  type ManureTables,
  type UncountedHerd,
} from '../data/manures.ts'
import { decimal } from '../data/nutrients.ts'
import { firmNamed } from './firms.ts'
import { landWithoutBlock } from './landWithoutBlock.ts'
import { ownFieldsOn, ownLandOn } from './ownLandOn.ts'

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
async function barnsOf({ eagri }: Partial<CompanyItem>, from: Date, to: Date): Promise<ReadonlySet<string>> {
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

/** One that names no animals is still a herd that somebody has forgotten to enter. */
function herdsOf({ inputs }: Pick<Activity, 'inputs'>): Partial<ActivityInput>[] {
  const herds = inputs?.filter(input => input.input_type === 'stalling') ?? []
  return herds.length ? herds : [{}]
}

answer(ManuresReportApi.getReport, async ({ from = new Date(ALWAYS.from), to = new Date(ALWAYS.to), customer }) => {
  const companies = companiesOf(ownerOfFarm())
  const [name] = picked(customer)
  // firms without a name are none that a filter could mean
  const company = name ? firmNamed(name) : undefined
  const isOnly = companies.length < 2 && !ownFirms().length
  const judged = judgedYear({ from, to })
  const nothing = { report: [], overall: manureSums([], undefined, judged), uncounted: [], withoutBlock: [] }
  if (name && !company) return nothing

  const barns = company && (await barnsOf(company, from, to))
  function isOf(chosen: string): boolean | undefined {
    const barn = AnimalHelpers.getBarnIdFromSelectValue(chosen)
    if (!chosen || !barns || barns.has(barn)) return true
    if (barn && barns.size) return false
    // chosen by hand a herd names no barn, and the register may be silent: a farm's only firm has them all
    return isOnly || undefined
  }
  const entries = tables()
  const report: ManureRow[] = []
  const uncounted: UncountedHerd[] = []
  for (const work of Activities.findStallings(from, to).frozen())
    for (const input of herdsOf(work)) {
      const { feeding_category_id: chosen = '', feeding_category_name } = input.livestock ?? {}
      const isOurs = isOf(chosen)
      if (isOurs === false) continue
      const row = isOurs ? manureRow(work, input, entries, { from, to }) : 'barn'
      // one that belongs to the other of its years isn't missing here
      if (row === 'time' && wholeDays(work)) continue
      if (typeof row === 'object') report.push(row)
      else
        uncounted.push({
          activity_id: work._id,
          fromDate: work.from_date,
          toDate: work.to_date,
          name: feeding_category_name,
          why: row,
        })
    }
  // a past year is judged by what the farm had at its end
  const day = new Date(Math.min(+to, Date.now()))
  // blocks that came from a file name no firm
  const oneOfSeveral = isOnly ? undefined : company
  const land = ownLandOn(day, oneOfSeveral)
  // of several firms nobody knows whose the others are
  const withoutBlock = oneOfSeveral ? [] : landWithoutBlock(day)
  if (!land.land_area_ha && withoutBlock.length) {
    const overall = manureSums(report, ownFieldsOn(day), judged)
    return { report, overall, uncounted, withoutBlock: [], isOfFields: true }
  }
  return { report, overall: manureSums(report, land, judged), uncounted, withoutBlock }
})
