/*
 * Answers which works lack something that the book needs. The query narrows them by type, period,
 * rights and fields, then whatLacks decides on each in memory. A missing purpose is forgiven where
 * the register of products leaves exactly one, and a work left with no lack drops out. The count
 * covers the whole result, the list only its newest part.
 */
import { Activities, type Activity } from '../../activities/data/activities.ts'
import { all, live, onFields } from '../../activities/data/filterQuery.ts'
import { begunIn, confirmed, notPlanned } from '../../activities/data/finderQueries.ts'
import { whatLacks } from '../../activities/data/lacking.ts'
import { visible } from '../../activities/data/rights.ts'
import { ALWAYS } from '../../crops/data/harvests.ts'
import { EagriPlantsProtections } from '../../eagri/data/codeLists/protections.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import { ownedWhere } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { LackingApi } from '../data/lacking.ts'
import { isProduct, organismsOf, purposesOf } from '../data/protections.ts'

/** Nobody mends more at once. */
const SHOWN = 20

/** Whether the book can name what each product was used against, be it by the register alone. */
function namesPurposes(works: readonly Pick<Activity, 'inputs'>[]): (work: Pick<Activity, 'inputs'>) => boolean {
  const productsIn = ({ inputs = [] }: Pick<Activity, 'inputs'>) => inputs.filter(isProduct)
  // Ids are gathered from all works first, so that one query serves them; an input with an empty
  // or absent id adds none.
  const ids = new Set(works.flatMap(productsIn).flatMap(({ input_id }) => input_id || []))
  const approved = new Map(
    EagriPlantsProtections.find(ownedWhere({ _id: { $in: [...ids] } }, true)).map(product => [
      product._id,
      organismsOf(product),
    ]),
  )
  // Both no purpose and several fail here, while a work without products passes, as every holds
  // for an empty list.
  return work =>
    productsIn(work).every(input => purposesOf(input, approved.get(input.input_id ?? '') ?? []).length === 1)
}

answer(LackingApi.getLacking, ({ types, from = new Date(ALWAYS.from), to = new Date(ALWAYS.to), fieldIds }) => {
  const asked = all(
    { activity_type: { $in: types } },
    begunIn(from, to),
    live,
    confirmed,
    notPlanned,
    !!fieldIds?.length && onFields(fieldIds),
  )
  const unfinished = Activities.find(visible(asked), { sort: { from_date: -1 } })
    .frozen()
    .filter(work => whatLacks(work).length)
  const hasPurposes = namesPurposes(unfinished)
  // A work that lacks only the purpose ends with an empty list and falls out below; one that lacks
  // something else too stays with the rest.
  const found = unfinished
    .map(work => ({ work, lacks: whatLacks(work).filter(lack => lack !== 'purpose' || !hasPurposes(work)) }))
    .filter(({ lacks }) => lacks.length)
  const shown = found.slice(0, SHOWN)
  const ids = shown.flatMap(({ work }) => work.land_areas?.flatMap(area => area.land_area_id ?? []) ?? [])
  const names = new Map(
    Fields.find(ownedWhere({ _id: { $in: ids } }), { fields: { name: 1 } })
      .frozen()
      .map(({ _id, name }) => [_id, name]),
  )
  // A field whose name was not found is left out of the names of its work.
  return {
    count: found.length,
    works: shown.map(({ work, lacks }) => ({
      activity_id: work._id,
      fromDate: work.from_date,
      toDate: work.to_date,
      fields: work.land_areas?.flatMap(area => names.get(area.land_area_id ?? '') ?? []) ?? [],
      lacks,
    })),
  }
})
