import { getUserName } from '../../accounts/data/userNames.ts'
import { Users } from '../../accounts/data/users.ts'
import { Fuel } from '../../core/data/fuel.ts'
import { Machines } from '../../machines/data/machineRecords.ts'
import { ownMinutes } from '../../people/data/attendanceTime.ts'
import { addUnder, currentCaller, Failure, newId, owned, same, t } from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { Refueling } from '../../refueling/data/refueling.ts'
import { ItemMoves } from '../../stores/data/itemMoves.ts'
import { Activities, ActivitiesApi, type Activity } from '../data/activities.ts'
import { mustLeaveFieldsTheirDiesel } from '../data/amountsOfFields.ts'
import { all, live } from '../data/filterQuery.ts'
import { confirmed, notPlanned, paid } from '../data/finderQueries.ts'
import { join } from '../data/joining.ts'
import { add } from '../data/joiningFields.ts'
import type { MergePreview } from '../data/methods.ts'
import { allWritable, gone } from '../data/saving.ts'
import { saidOf } from '../data/unreadyPiece.ts'
import { hoursOfPeople, movedAlong } from '../data/workTime.ts'
import { mustLeaveCropsTheirCosts } from './costsOfMerged.ts'
import type { CropsByField } from './cropsByHectares.ts'
import { cropsOfMerged, mustStayUnderTheirCrops, worksBeside } from './cropsOfMerged.ts'
import { mustLeaveGoodsTheirPrice } from './goodsOfMerged.ts'
import { tryOnly } from './tryOnly.ts'

const fuelled = { machine_id: 1, fuel: 1, distance: 1, 'land_areas.covered_area': 1 } as const
/** Shares of a filling are rounded to hundredths. */
const TOLERANCE = 0.05
const differ = (one: number, other: number) => Math.abs(one - other) > TOLERANCE

/**
 * Litres of these works, and by machine of all that these machines have done. Of one that no station has filled up, no other
 * work ever gets a share, and thousands needn't be read.
 */
function litresOf(ids: readonly string[], machineIds: readonly string[]) {
  const chosen = { _id: { $in: [...ids] } }
  const filled = machineIds.filter(id => Refueling.findOne({ 'machine._id': id }, { fields: { _id: 1 } }))
  const theirs = all({ machine_id: { $in: filled } }, confirmed, notPlanned)
  const counted = filled.length ? { $or: [theirs, chosen] } : chosen
  const byMachine = new Map(machineIds.map(id => [id, 0]))
  let [ofWorks, inAll] = [0, 0]
  for (const work of Activities.find(all(live, counted), { fields: fuelled }).frozen()) {
    const litres = Fuel.getFuelTaken(work) ?? 0
    inAll += litres
    if (ids.includes(work._id)) ofWorks += litres
    if (work.machine_id) byMachine.set(work.machine_id, (byMachine.get(work.machine_id) ?? 0) + litres)
  }
  return { ofWorks, inAll, byMachine }
}

/** Minutes of each person in these works, as attendance pays them: who does two things at once is paid for one. */
function minutesOfPeople(ids: readonly string[]): Map<string, number> {
  const works = Activities.find(all({ _id: { $in: [...ids] } }, paid)).frozen()
  const shifts = new Map<string, ReturnType<typeof hoursOfPeople>[number][]>()
  for (const shift of works.flatMap(hoursOfPeople))
    for (const id of new Set([shift.driver_id, ...(shift.coworkers ?? [])])) if (id) addUnder(shifts, id, shift)
  return new Map([...shifts].map(([id, his]) => [id, add([...ownMinutes(his).values()])]))
}

/**
 * A storekeeper may have deleted what a work took or brought, though the work goes on telling it. The whole would tell it
 * too, of a card that knows the others' part alone.
 */
function mustAgreeWithStores(works: readonly Activity[]): void {
  const parts = works.flatMap(({ _id: activity_id, fuel, activity_data: data, inputs = [] }) =>
    [
      { ...fuel, amount: fuel?.consumed },
      { ...data, amount: data?.yield || data?.amount },
      ...inputs.map(input => ({ ...input, amount: input.dose })),
    ].flatMap(({ store_item_id, item_move_id, amount }) =>
      store_item_id && amount ? { activity_id, store_item_id, item_move_id } : [],
    ),
  )
  const known = new Set(parts.flatMap(part => (part.item_move_id ? part.store_item_id : [])))
  const isDeleted = ({ activity_id, store_item_id, item_move_id }: (typeof parts)[number]) =>
    !item_move_id && known.has(store_item_id) && !!ItemMoves.findOne({ activity_id, store_item_id })
  const deleted = parts.find(isDeleted)
  const work = works.find(({ _id }) => _id === deleted?.activity_id)
  if (work) throw new Failure('incorect_stock', saidOf(work, t('activities.merge.deletedMove')))
}

/**
 * Joins records into a new one, which takes their place. Its inputs keep their ids, so the warehouses know their moves
 * again; the parts are archived first, so that no stock is asked for twice.
 *
 * What a station has measured is shared anew among the work of a machine. A part that comes to another machine, or beyond
 * the next filling, has no share in it any more: other work would get its litres, or they would count twice.
 */
function merge(ids: readonly string[], { works: asked, beside, crops }: Checked): MergePreview {
  const works = allWritable(ids)
  if (!same(works, asked)) throw new Failure('common.changedMeanwhile', 'activities.merge.changedMeanwhile')
  if (works.length < 2) throw gone()
  if (works.some(work => !work.closed)) throw new Failure('ERR_NOTCLOSED', 'activities.merge.notClosed')
  const machineIds = [...new Set(works.flatMap(({ machine_id }) => machine_id || []))]
  const before = litresOf(ids, machineIds)
  const had = minutesOfPeople(ids)
  const _id = newId()
  const joined = join(works)
  mustAgreeWithStores(works)
  for (const work of works) Activities.change(work._id, { $set: { archived: new Date(), merged_to: _id } })
  Activities.insert({ ...joined, _id, archived: null })

  const after = litresOf([_id], machineIds)
  if (differ(after.ofWorks, before.ofWorks) || differ(after.inAll, before.inAll))
    throw new Failure('incorect_fuel', 'activities.merge.measured')
  const merged = Activities.findOne(_id)!
  mustLeaveFieldsTheirDiesel(works, merged)
  mustLeaveCropsTheirCosts(works, merged, mustStayUnderTheirCrops(works, merged, crops, beside))
  const movedLitres = machineIds.flatMap(id => {
    const litres = after.byMachine.get(id)! - before.byMachine.get(id)!
    return differ(litres, 0) ? [{ machine: Machines.findOne(owned(id))?.name ?? '', litres }] : []
  })
  const has = minutesOfPeople([_id])
  const movedMinutes = [...new Set([...had.keys(), ...has.keys()])].flatMap(id => {
    const minutes = Math.round((has.get(id) ?? 0) - (had.get(id) ?? 0))
    return minutes ? [{ person: getUserName(Users.findOne(id)), minutes }] : []
  })
  return { merged, movedLitres, movedMinutes }
}

Activities.before.update.push((draft, before) => {
  if (draft.shifts && same(draft.shifts, before.shifts)) draft.shifts = movedAlong(draft.shifts, before, draft)
})

/** Works as they were when their crops and goods were looked at. */
interface Checked {
  works: readonly Activity[]
  beside: readonly Activity[]
  crops: CropsByField
}
/** So many are joined in a quarter of a second, in which everybody else waits. What came of them can be merged again. */
const MOST = 50

/** What takes longer than a transaction may. */
async function check(ids: readonly string[], proposals?: readonly string[]): Promise<Checked> {
  if (ids.length > MOST) throw new Failure('incorect_count', t('activities.merge.tooMany', { most: MOST }))
  currentCaller().unblock()
  const works = allWritable(ids, proposals)
  const beside = await worksBeside(works)
  const crops = await cropsOfMerged(works, beside)
  await mustLeaveGoodsTheirPrice(works, crops)
  return { works, beside, crops }
}

answer(ActivitiesApi.mergeActivities, async ({ ids, proposals }) => {
  const checked = await check(ids, proposals)
  transact(() => void merge(ids, checked))
})

answer(ActivitiesApi.previewMerge, async ({ ids, proposals }) => {
  const checked = await check(ids, proposals)
  return tryOnly(() => merge(ids, checked))
})
