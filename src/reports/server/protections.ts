/*
 * Builds the record book of plant protection and tells which crops a spraying would fall on. Works
 * with protection inputs come from two sides, fields through cropBook and other objects through
 * worksOnObjects, and both pass through the same steps: the products are looked up once for all
 * the works, each input becomes a row with a dose per hectare, and equal rows are added up. The
 * report and its overview are answered from the same whole book. The question about treated crops
 * goes its own way, through the history of the land on a single day.
 */
import type { Activity } from '../../activities/data/activities.ts'
import { withInput } from '../../activities/data/finderQueries.ts'
import { treatedArea } from '../../activities/data/treatedArea.ts'
import { dayOf } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { asList } from '../../core/data/registry.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { Units } from '../../core/data/units.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import { isEntered } from '../../crops/data/meadows.ts'
import { EagriPlantsProtections, type Product } from '../../eagri/data/codeLists/protections.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import { owned, ownedWhere, same, t } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { type Stand, standsFor } from '../data/whoseWork.ts'
import { activityRow, cropRow, objectRow } from '../data/commonRows.ts'
import type { ActivityInput } from '../data/fertilizerInputs.ts'
import {
  type ActiveSubstance,
  isProduct,
  organismsOf,
  type PlantProtectionInput,
  type PlantProtectionRow,
  PlantsProtectionsReportApi,
  type ProtectionsAsked,
  purposesOf,
} from '../data/protections.ts'
import { cropBook, type CropBookFilters, type OnLand, openedBook } from './cropBook.ts'
import { worksOnObjects } from './customObjects.ts'
import { historyOf } from './landHistory.ts'

/** What the last decision about the product says that it works by. */
export function extractActiveSubs(product: Product): ActiveSubstance[] | null {
  // The last decision in the list is the one that counts, here as for the registration number
  // below.
  const substances = asList(asList(product.ROZHODNUTI).at(-1)?.UL)
  // Null stands for substances that are not known, so a reader need not tell an empty list from a
  // missing one.
  if (!substances.length) return null
  return substances.map(({ NAZEV: name, MNOZSTVI: dose, MJ: unit }) => ({ name, dose, unit }))
}

type Known = Pick<PlantProtectionInput, 'name' | 'registration' | 'targetOrganism' | 'activeSubs'> & {
  approved: string[]
}

/**
 * One query for all the works together, instead of one for each input. Inputs without an id are
 * passed over, and an id that finds nothing is simply absent from the map, which inputRow has to
 * expect.
 */
function productsOf(works: Iterable<{ inputs?: ActivityInput[] | undefined }>): Map<string, Known> {
  const ids = new Set<string>()
  for (const { inputs = [] } of works)
    for (const input of inputs) if (isProduct(input) && input.input_id) ids.add(input.input_id)
  return new Map(
    EagriPlantsProtections.find(ownedWhere({ _id: { $in: [...ids] } }, true)).map(product => [
      product._id,
      {
        name: product.OJP,
        registration: asList(product.ROZHODNUTI).at(-1)?.REG_CISLO,
        targetOrganism: EagriPlantsProtections.extractTargetOrganism(product) || null,
        activeSubs: extractActiveSubs(product),
        approved: organismsOf(product),
      },
    ]),
  )
}

function inputRow(input: ActivityInput, hectares: number, known: Known | undefined): PlantProtectionInput {
  // A missing dose goes in as 0 so that the unit still comes out; that 0 is thrown away below. An
  // amount for the whole work is divided by the hectares: 90 l over 45 ha make 2 l/ha.
  const { dose, dose_unit } = Units.transformToRelative(input.dose ?? 0, input.dose_unit ?? '', hectares)
  const { reason, is_efficient } = input.protection ?? {}
  // what has left the register was sprayed all the same
  const { approved = [], ...product } = known ?? { name: input.input_name, targetOrganism: null, activeSubs: null }
  // The approved organisms serve only to work out the purposes and were split off above, so they
  // don't reach the row.
  return {
    ...product,
    // what nobody has filled in yet is no zero
    ...(typeof input.dose === 'number' ? { dose } : { dose: undefined, lacksDose: true }),
    doseUnit: dose_unit,
    reason,
    purposes: purposesOf(input, approved),
    isEfficient: is_efficient,
  }
}

/** What was taken from two cards was sprayed as one: lines that differ by nothing but their doses are added up. */
function addedUp(inputs: readonly PlantProtectionInput[]): PlantProtectionInput[] {
  // The first line of a kind is kept and its dose raised in place. That changes the given objects,
  // which is harmless as long as they are freshly made by inputRow and not stored records.
  const lines: PlantProtectionInput[] = []
  for (const input of inputs) {
    // The dose of the other line is put in before comparing, so everything else has to be equal,
    // the unit and the purposes too. Doses of 1.5 and 0.5 then become one line of 2; rounding to
    // nine places removes the noise of floating point.
    const line = lines.find(each => same(each, { ...input, dose: each.dose }))
    if (!line) lines.push(input)
    else if (line.dose !== undefined && input.dose !== undefined) line.dose = round(line.dose + input.dose, 9)
  }
  return lines
}

/** What a work has sprayed over so many hectares. */
function sprayed({ activity_type, inputs: all = [] }: Activity, hectares: number, products: Map<string, Known>) {
  const used = all.filter(isProduct)
  const inputs = addedUp(used.map(input => inputRow(input, hectares, products.get(input.input_id ?? ''))))
  // Counted by product and not by line: one product entered twice with different reasons leaves
  // two lines, yet it is no mixture. The name stands in where there is no id.
  const isMixed = new Set(used.map(({ input_id, input_name }) => input_id || input_name)).size > 1
  return {
    activity_type,
    inputs,
    ...(inputs.length && { applicationType: isMixed ? ('tank-mix' as const) : ('tank' as const) }),
  }
}

async function wholeBook({ driverId, ...filters }: OnLand<ProtectionsAsked>): Promise<PlantProtectionRow[]> {
  const asked = { ...filters, driverIds: driverId }
  const onFields = await cropBook<PlantProtectionRow>(asked, withInput('protection'), (works, areas) => {
    // This outer step runs over all the works at once, so the lookup of products is shared by the
    // rows that the inner function makes.
    const products = productsOf(works)
    // The dose is divided by the area of the whole work, not of this field, because the entered
    // amount was meant for all its fields together.
    return ({ field, crop }, worksOfCrop, shown) => ({
      ...cropRow(field, crop),
      activities: worksOfCrop
        .filter(work => shown(work.activity))
        .map(work => ({
          ...activityRow(field, work, areas),
          ...sprayed(work.activity, computeActivityCompleteArea(work.activity), products),
        })),
    })
  })
  return [...onFields, ...sprayedObjects(asked)]
}

/** Yards, pits and stores are sprayed too. What was done on several at once stands under all their names. */
function sprayedObjects(asked: OnLand<CropBookFilters>): PlantProtectionRow[] {
  const works = worksOnObjects(asked, withInput('protection'))
  const products = productsOf(works)
  const rows = new Map<string, PlantProtectionRow>()
  for (const work of works) {
    const names = work.custom_objects?.map(({ name }) => name || t('reports.book.ownObject')) ?? []
    // Sorted, so that the same objects make one row in whatever order a work lists them. The
    // heading keeps the order of names from the first work found.
    const ids = String(work.custom_objects?.map(({ custom_object_id }) => custom_object_id).sort())
    const row = rows.get(ids) ?? { ...objectRow(names.join(', ')), activities: [] }
    // the whole amount stands with the fields of the same work: nobody knows how much of it went where
    const isOnFields = computeActivityCompleteArea(work) > 0
    // Zero here also keeps the area out of the row, so the hectares of a work that was on fields
    // as well are not counted a second time.
    const hectares = isOnFields ? 0 : treatedArea(work)
    // Besides the inputs, the type of work and the kind of mixture are passed on unchanged.
    const { inputs, ...how } = sprayed(work, hectares, products)
    row.activities.push({
      activity_id: work._id,
      fromDate: work.from_date,
      toDate: work.to_date,
      landAreaHa: hectares || undefined,
      fieldAreaHa: hectares || undefined,
      coveredAreaHa: hectares,
      ...how,
      inputs: isOnFields ? inputs.map(input => ({ ...input, dose: undefined })) : inputs,
    })
    rows.set(ids, row)
  }
  return [...rows.values()]
}

answer(PlantsProtectionsReportApi.getReport, wholeBook)
answer(PlantsProtectionsReportApi.getOverview, asked =>
  openedBook(wholeBook, asked, ({ coveredAreaHa }) => ({ hectares: coveredAreaHa })),
)

// Answers for a work that need not be stored yet: the choices on the form are put together in the
// shape of a record, and the same rules about stands are applied to it.
answer(PlantsProtectionsReportApi.getTreatedCrops, async ({ fieldIds, at, cropId, product, ...asked }) => {
  const { activity_type = ActivityType.SPRAYING, land_areas = [], seeds = [], products = [] } = asked
  const day = dayOf(at)
  const fields = Fields.find(owned(fieldIds)).frozen()
  // One day is enough, and the empty list of ids matches no record, so no stored work is drawn
  // into this history.
  const { standsOn, formerlyFor } = await historyOf(fields, { from: day, to: day }, { _id: { $in: [] } })
  const inputs = [
    ...seeds.map(input_id => ({ input_type: 'crop', input_id })),
    ...products.map(input_id => ({ input_type: 'protection', input_id })),
  ]
  const activity_data = { crop_id: cropId, product_name: product }
  const work = { activity_type, from_date: at, activity_data, inputs, land_areas }
  // Fields that were asked about but have no area in the work are absent from this map, which is
  // different from an area of zero.
  const hectares = new Map(land_areas.map(area => [area.land_area_id, area.covered_area]))
  return Object.fromEntries(
    fields.map(field => {
      const { _id, size } = field
      // The part of the field that is worked: 5 ha of 20 give 0.25. A field without a size gives
      // NaN instead of infinity, and one without an area in the work stays undefined.
      const worked = hectares.has(_id) ? hectares.get(_id)! / (size || NaN) : undefined
      const isOfCrop = ({ growing }: Stand) => isEntered(growing.crop)
      // A crop that the work still belongs to from before goes first; what stands there on the day
      // is asked about only when there is none. Crops that nobody has entered are left out both
      // times.
      const former = formerlyFor(work, field, worked).filter(([stand]) => isOfCrop(stand))
      const found = former.length ? former : standsFor(standsOn(_id).filter(isOfCrop), work, worked)
      const crops = found.map(([{ growing }, share]) => {
        const { _id, crop_id, crop_name, valid_from } = growing.crop
        return { _id, crop_id, crop_name, valid_from, share }
      })
      // A field with no crop found still gets its entry, with an empty list.
      return [_id, crops]
    }),
  )
})
