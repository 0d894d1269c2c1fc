import { type Activity, Activities } from '../../activities/data/activities.ts'
import { startOfDay } from '../../core/data/dates.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import { Failure, ownedAlive, ownedWhere } from '../../platform/data.ts'
import { answer, inPortions, transact } from '../../platform/server.ts'
import { type Field, Fields } from '../data/fields.ts'
import { onMerged } from '../data/listedFields.ts'
import { moveActivitiesToBiggestEagri } from '../data/movedWork.ts'
import { alive } from '../data/validity.ts'
import { landBelow } from './landThere.ts'

/** Late plans are still to be done. */
function dayOfWork({ from_date, to_date, planned, done }: Activity): Date {
  const [now, written] = [new Date(), to_date ?? from_date]
  return !written || (planned && !done && written < now) ? now : written
}

/** Lets a field begin with the first work on its land, if no other one had that then: its block may be younger than the work. */
function beginWithWork(day: Date, made: Field, worked: Field): void {
  const isYounger = !!made.parcel?.IDPARCELA && !made.valid_to && made.valid_from > day
  const valid_from = startOfDay(day)
  if (isYounger && !landBelow(made, valid_from, undefined, [worked._id]).length)
    Fields.update(made._id, { $set: { valid_from } })
}

/** So many works of the farm are looked through at once, in some milliseconds. */
const PORTION = 500

/** All works on the field: those of ten years are looked through in portions, so that others are served meanwhile. */
async function worksOn(id: string): Promise<{ _id: string; day: Date }[]> {
  const works: { _id: string; day: Date }[] = []
  for await (const portion of inPortions(Activities.find(ownedWhere(), { fields: { _id: 1 } }).frozen(), {
    items: PORTION,
  })) {
    const _id = { $in: [...portion].map(work => work._id) }
    const found = Activities.find({ _id, ...alive, 'land_areas.land_area_id': id }).frozen()
    works.push(...found.map(work => ({ _id: work._id, day: dayOfWork(work) })))
  }
  return works
}

answer(moveActivitiesToBiggestEagri, async id => {
  const field = Fields.findOne(ownedAlive(id))
  if (!field) throw new Failure(404, 'common.notFound')
  const { ZKOD, CTVEREC } = field.land_area ?? {}
  if (field.parcel?.IDPARCELA || !ZKOD || !CTVEREC) return 'fields.move.nowhere'
  // only on the same block: elsewhere the record books would name land that nobody has worked
  const onBlock = { ...alive, 'land_area.ZKOD': ZKOD, 'land_area.CTVEREC': CTVEREC, _id: { $ne: id } }
  const onSameBlock = () => Fields.find(ownedWhere(onBlock), { sort: { size: -1 } }).fetch()
  if (!onSameBlock().some(({ parcel }) => parcel?.IDPARCELA)) return 'fields.move.nowhere'

  const works = await worksOn(id)
  if (!works.length) return 'fields.move.nothing'
  const first = new Date(Math.min(...works.map(({ day }) => day.getTime())))
  // all land of the farm is looked through for each of them, and others are served meanwhile
  for await (const portion of inPortions(onSameBlock()))
    transact(() => {
      for (const { _id } of portion) {
        const made = Fields.findOne(ownedAlive(_id))
        if (made) beginWithWork(first, made, field)
      }
    })
  let moved = 0
  for await (const portion of inPortions(works))
    transact(() => {
      const there = onSameBlock()
      for (const { _id } of portion) if (moveWork(_id, field, there)) moved++
    })
  if (!moved) return 'fields.move.nowhere'
  return moved < works.length ? 'fields.move.some' : 'fields.move.done'
})

/** A field that has ended by then, as one that was divided, can't have been worked. */
function moveWork(id: string, field: Field, there: readonly Field[]): boolean {
  const work = Activities.findOne(ownedWhere({ _id: id, ...alive, 'land_areas.land_area_id': field._id }))
  const day = work && dayOfWork(work)
  const made =
    day &&
    there.find(
      ({ parcel, valid_from, valid_to }) => parcel?.IDPARCELA && valid_from <= day && (!valid_to || valid_to >= day),
    )
  if (!made) return false
  const land_areas = onMerged(work.land_areas ?? [], { fields: [field, made], made, at: new Date() })
  Activities.update(id, { $set: { land_areas, covered_area: computeActivityCompleteArea({ land_areas }) } })
  return true
}
