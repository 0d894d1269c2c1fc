import { dayOf } from '../../core/data/dates.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { Failure, same } from '../../platform/data.ts'
import { PlantsProtectionsReportApi } from '../../reports/data/protections.ts'
import { seedsOf } from '../../reports/data/sowings.ts'
import type { Activity } from '../data/activities.ts'
import { productOf } from '../data/amountsOfFields.ts'
import { likeThese, timeOfGoes } from '../data/goes.ts'
import { broughtBy, takesCrop } from '../data/harvestedCrop.ts'
import { baseFirst } from '../data/joining.ts'
import { worksInPortions } from './activitiesInPortions.ts'
import { type CropsByField, cropsByHectares, fieldsOf } from './cropsByHectares.ts'

// The books and the economics put all of a record under the crops that its fields had when it began.

/** By what the books find the crop of a work, beside its day. */
const doneIn = (work: Activity) => ({
  activity_type: work.activity_type,
  ...broughtBy(work),
  seeds: seedsOf(work),
})

const ofOtherCrops = () => new Failure('incorect_product', 'activities.merge.otherCrops')

/**
 * The crops of each field that the selected works will be for as a single record. Works that are for other ones by themselves are
 * refused, and so are harvests of several crops.
 */
export async function cropsOfMerged(selected: readonly Activity[], beside: readonly Activity[]): Promise<CropsByField> {
  const works = baseFirst(selected).filter(work => work.land_areas?.length && !work.is_not_confirmed)
  const [base] = works
  if (!base) return {}
  const cropsOf = (fieldIds: string[], at: Date, work: Activity) =>
    PlantsProtectionsReportApi.getTreatedCrops.call({ fieldIds, at, ...doneIn(work) })
  const begun = new Date(Math.min(...works.map(({ from_date }) => from_date.getTime())))
  const ofWhole: CropsByField = await cropsOf([...new Set(fieldsOf(selected))], begun, base)

  const harvested = new Set<string>()
  const cropsWorked = cropsByHectares([...works, ...goesOf(works, beside)])
  for (const work of works) {
    const isAsWhole = dayOf(work.from_date) === dayOf(begun) && same(doneIn(work), doneIn(base))
    const fieldIds = fieldsOf([work])
    const crops = isAsWhole ? ofWhole : await cropsOf(fieldIds, work.from_date, work)
    const named = (of: CropsByField) => fieldIds.map(id => of[id]?.map(({ _id }) => _id))
    if (!same(named(crops), named(ofWhole)))
      throw takesCrop(work.activity_type)
        ? ofOtherCrops()
        : new Failure('incorect_crop', 'activities.merge.cropChanged')
    if (!productOf(work) || work.activity_type === ActivityType.MOVINGTOFIELD) continue
    const grown = Object.values(cropsWorked(work, crops)).flatMap(each => each.map(({ crop_id }) => crop_id))
    for (const crop of grown.length ? grown : [work.activity_data?.crop_id]) if (crop) harvested.add(crop)
  }
  if (harvested.size > 1) throw ofOtherCrops()
  return ofWhole
}

/**
 * So many other works are compared at most, those nearest in time; a work counts once for each of its fields. Where there are more
 * of one type within some weeks on a few fields, they are no goes of one work, and everybody would wait for the comparison.
 */
const MOST_BESIDE = 3000
const KNOWN_OF_GOES = {
  activity_type: 1,
  activity_data: 1,
  from_date: 1,
  inputs: 1,
  'land_areas.land_area_id': 1,
  'land_areas.covered_area': 1,
  'land_areas_docs.size': 1,
} as const

/** Other works that may be goes of the same work as one of these, those nearest in time. */
export async function worksBeside(works: readonly Activity[]): Promise<readonly Activity[]> {
  const fieldIds = fieldsOf(works)
  if (!fieldIds.length) return []
  const [ids, fields] = [new Set(works.map(({ _id }) => _id)), new Set(fieldIds)]
  const begun = works.map(({ from_date }) => from_date.getTime())
  const distance = ({ from_date }: Activity) => Math.min(...begun.map(time => Math.abs(time - from_date.getTime())))
  let nearest: (readonly [work: Activity, distance: number])[] = []
  for await (const portion of worksInPortions(likeThese(works, fieldIds), timeOfGoes(works), KNOWN_OF_GOES)) {
    const others = portion.filter(({ _id }) => !ids.has(_id))
    const found = others.map(work => [onThese(work, fields), distance(work)] as const)
    const inOrder = [...nearest, ...found].sort(([, one], [, other]) => one - other)
    let count = 0
    nearest = inOrder.filter(([{ land_areas }]) => (count += land_areas!.length) <= MOST_BESIDE)
  }
  return nearest.map(([work]) => work)
}

/** The work without its other fields. */
function onThese(work: Activity, fields: ReadonlySet<string>): Activity {
  const { land_areas = [], land_areas_docs = [] } = work
  const isOn = (_: unknown, i: number) => fields.has(land_areas[i]?.land_area_id ?? '')
  return { ...work, land_areas: land_areas.filter(isOn), land_areas_docs: land_areas_docs.filter(isOn) }
}

/** The other works that may be goes of the same work as one of these, by their type and time. */
function goesOf(works: readonly Activity[], beside: readonly Activity[]): Activity[] {
  const { from, to } = timeOfGoes(works)
  const types = new Set(works.map(work => work.activity_type))
  return beside.filter(other => types.has(other.activity_type) && other.from_date >= from && other.from_date <= to)
}

/**
 * The crops that the merged work is for. Refuses to bring any work under another crop by merging.
 *
 * Where crops stand side by side its hectares tell for which of them a work was: those of the pieces together may be as many as
 * another crop has. And another work may have been a go together with one of the pieces: once that is merged, it may come under
 * another crop, too.
 */
export function mustStayUnderTheirCrops(
  works: readonly Activity[],
  merged: Activity,
  all: CropsByField,
  beside: readonly Activity[],
): CropsByField {
  const others = goesOf([merged], beside)
  const finished = works.filter(({ is_not_confirmed }) => !is_not_confirmed)
  const [cropsBefore, cropsAfter] = [cropsByHectares([...finished, ...others]), cropsByHectares([merged, ...others])]
  const ofWhole = cropsAfter(merged, all)
  for (const work of [...finished, ...others]) {
    const now = others.includes(work) ? cropsAfter(work, all) : ofWhole
    for (const [id, crops] of Object.entries(cropsBefore(work, all)))
      if (now[id] && !same(crops, now[id])) throw new Failure('incorect_crop', 'activities.merge.besideCrops')
  }
  return ofWhole
}
