import { dayOf, endOfDay, startOfDay } from '../../core/data/dates.ts'
import { Fuel } from '../../core/data/fuel.ts'
import { FieldCrops } from '../../fields/data/fieldCrops.ts'
import { Machines } from '../../machines/data/machineRecords.ts'
import { Failure, newId, owned, same } from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { PlantsProtectionsReportApi } from '../../reports/data/protections.ts'
import { Activities, ActivitiesApi, type Activity } from '../data/activities.ts'
import { productOf } from '../data/amountsOfFields.ts'
import { all, live } from '../data/filterQuery.ts'
import { confirmed, notPlanned } from '../data/finderQueries.ts'
import { join } from '../data/joining.ts'
import type { MergePreview } from '../data/methods.ts'
import { allWritable, gone } from '../data/saving.ts'

const fuelled = { machine_id: 1, fuel: 1, distance: 1, 'land_areas.covered_area': 1 } as const
/** Shares of a filling are rounded to hundredths. */
const TOLERANCE = 0.05
const differ = (one: number, other: number) => Math.abs(one - other) > TOLERANCE

/** Litres of these works, and by machine of all that these machines have done. */
function litresOf(ids: readonly string[], machineIds: readonly string[]) {
  const chosen = { _id: { $in: [...ids] } }
  const theirs = all({ machine_id: { $in: [...machineIds] } }, confirmed, notPlanned)
  const byMachine = new Map(machineIds.map(id => [id, 0]))
  let [ofWorks, inAll] = [0, 0]
  for (const work of Activities.find(all(live, { $or: [theirs, chosen] }), { fields: fuelled }).frozen()) {
    const litres = Fuel.getFuelTaken(work) ?? 0
    inAll += litres
    if (ids.includes(work._id)) ofWorks += litres
    if (work.machine_id) byMachine.set(work.machine_id, (byMachine.get(work.machine_id) ?? 0) + litres)
  }
  return { ofWorks, inAll, byMachine }
}

/**
 * Joins records into a new one, which takes their place. Its inputs keep their ids, so the warehouses know their moves
 * again; the parts are archived first, so that no stock is asked for twice.
 *
 * What a station has measured is shared anew among the work of a machine. A part that comes to another machine, or beyond
 * the next filling, has no share in it any more: other work would get its litres, or they would count twice.
 */
function merge(ids: readonly string[]): MergePreview {
  const works = allWritable(ids)
  if (works.length < 2) throw gone()
  if (works.some(work => !work.closed)) throw new Failure('ERR_NOTCLOSED', 'activities.merge.notClosed')
  const machineIds = [...new Set(works.flatMap(({ machine_id }) => machine_id || []))]
  const before = litresOf(ids, machineIds)
  const _id = newId()
  const joined = join(works)
  for (const work of works) Activities.change(work._id, { $set: { archived: new Date(), merged_to: _id } })
  Activities.insert({ ...joined, _id, archived: null })

  const after = litresOf([_id], machineIds)
  if (differ(after.ofWorks, before.ofWorks) || differ(after.inAll, before.inAll))
    throw new Failure('incorect_fuel', 'activities.merge.measured')
  const movedLitres = machineIds.flatMap(id => {
    const litres = after.byMachine.get(id)! - before.byMachine.get(id)!
    return differ(litres, 0) ? [{ machine: Machines.findOne(owned(id))?.name ?? '', litres }] : []
  })
  return { merged: Activities.findOne(_id)!, movedLitres }
}

/** Under which crops the books put a work, by field. */
const cropsOf = ({ land_areas = [], activity_type }: Activity, at: Date) =>
  PlantsProtectionsReportApi.getTreatedCrops.call({
    fieldIds: land_areas.map(({ land_area_id }) => land_area_id),
    at,
    activity_type,
  })

/** What is entered for a field from the first to the last day of a work: the economics go by that. */
const enteredFor = (fieldId: string, from: Date, to: Date): string[] =>
  FieldCrops.findByLandAreaIdWithGroups(fieldId, from, to)
    .fetch()
    .flatMap(({ _id, valid_from, valid_to }) =>
      startOfDay(valid_from) <= from && (!valid_to || endOfDay(valid_to) >= to) ? _id : [],
    )

/** The books put all of a record under the crops that its fields had when it began, and a harvest is that of one crop. */
async function mustBeForOneCrop(ids: readonly string[]): Promise<void> {
  const works = allWritable(ids).filter(work => work.land_areas?.length && !work.is_not_confirmed)
  const begun = new Date(Math.min(...works.map(({ from_date }) => from_date.getTime())))
  const ended = new Date(Math.max(...works.map(({ to_date }) => to_date.getTime())))
  const harvested = new Set<string>()
  for (const work of works) {
    const isOther = ({ land_area_id: id }: { land_area_id: string }) =>
      !same(enteredFor(id, work.from_date, work.to_date), enteredFor(id, begun, ended))
    if (work.land_areas!.some(isOther)) throw new Failure('incorect_crop', 'activities.merge.cropChanged')
    const isLater = dayOf(work.from_date) !== dayOf(begun)
    if (!isLater && !productOf(work)) continue
    const crops = await cropsOf(work, work.from_date)
    const named = (of: typeof crops) => Object.entries(of).map(([field, each]) => [field, each.map(({ _id }) => _id)])
    if (isLater && !same(named(crops), named(await cropsOf(work, begun))))
      throw new Failure('incorect_crop', 'activities.merge.cropChanged')
    if (!productOf(work)) continue
    const grown = Object.values(crops).flatMap(each => each.map(({ crop_id }) => crop_id))
    for (const crop of grown.length ? grown : [work.activity_data?.crop_id]) if (crop) harvested.add(crop)
  }
  if (harvested.size > 1) throw new Failure('incorect_product', 'activities.merge.otherCrops')
}

answer(ActivitiesApi.mergeActivities, async ({ ids }) => {
  await mustBeForOneCrop(ids)
  transact(() => void merge(ids))
})

/** Thrown to undo what was only tried. */
class Tried extends Error {
  readonly preview: MergePreview
  constructor(preview: MergePreview) {
    super('Only tried')
    this.preview = preview
  }
}

answer(ActivitiesApi.previewMerge, async ({ ids }) => {
  await mustBeForOneCrop(ids)
  try {
    return transact((): MergePreview => {
      throw new Tried(merge(ids))
    })
  } catch (outcome) {
    if (outcome instanceof Tried) return outcome.preview
    throw outcome
  }
})
