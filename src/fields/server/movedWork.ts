import { type Activity, Activities } from '../../activities/data/activities.ts'
import { startOfDay } from '../../core/data/dates.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import { Failure, ownedAlive, ownedWhere } from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { type Field, Fields } from '../data/fields.ts'
import { onMerged } from '../data/hangsOnField.ts'
import { moveActivitiesToBiggestEagri } from '../data/movedWork.ts'
import { alive } from '../data/validity.ts'
import { landBelow } from './landThere.ts'

/** Late plans are still to be done. */
function dayOfWork({ from_date, to_date, planned, done }: Activity): Date {
  const [now, written] = [new Date(), to_date ?? from_date]
  return !written || (planned && !done && written < now) ? now : written
}

/** The block may be younger than the work on its land, which was there before if no other field had it. */
function thereSince(day: Date, made: Field, worked: Field): Field {
  const isYounger = !!made.parcel?.IDPARCELA && !made.valid_to && made.valid_from > day
  const valid_from = startOfDay(day)
  if (!isYounger || landBelow(made, valid_from, undefined, [worked._id]).length) return made
  Fields.update(made._id, { $set: { valid_from } })
  return Fields.findOne(made._id)!
}

answer(moveActivitiesToBiggestEagri, id =>
  transact(() => {
    const field = Fields.findOne(ownedAlive(id))
    if (!field) throw new Failure(404, 'common.notFound')
    const { ZKOD, CTVEREC } = field.land_area ?? {}
    if (field.parcel?.IDPARCELA || !ZKOD || !CTVEREC) return 'fields.move.nowhere'
    // only on the same block: elsewhere the record books would name land that nobody has worked
    const onBlock = { ...alive, 'land_area.ZKOD': ZKOD, 'land_area.CTVEREC': CTVEREC, _id: { $ne: id } }
    const registered = Fields.find(ownedWhere(onBlock), { sort: { size: -1 } }).fetch()
    if (!registered.some(({ parcel }) => parcel?.IDPARCELA)) return 'fields.move.nowhere'

    const works = Activities.find(ownedWhere({ ...alive, 'land_areas.land_area_id': id })).fetch()
    if (!works.length) return 'fields.move.nothing'
    const first = new Date(Math.min(...works.map(work => dayOfWork(work).getTime())))
    const there = registered.map(made => thereSince(first, made, field))
    /** A field that has ended by then, as one that was divided, can't have been worked. */
    const onDayOf = (work: Activity) => {
      const day = dayOfWork(work)
      return there.find(
        ({ parcel, valid_from, valid_to }) => parcel?.IDPARCELA && valid_from <= day && (!valid_to || valid_to >= day),
      )
    }
    const moves = works.flatMap(work => {
      const made = onDayOf(work)
      return made ? [{ work, made }] : []
    })
    for (const { work, made } of moves) {
      const { _id, land_areas } = work
      const areas = onMerged(land_areas ?? [], { fields: [field, made], made, at: new Date() })
      const covered_area = computeActivityCompleteArea({ land_areas: areas })
      Activities.update(_id, { $set: { land_areas: areas, covered_area } })
    }
    if (!moves.length) return 'fields.move.nowhere'
    return moves.length < works.length ? 'fields.move.some' : 'fields.move.done'
  }),
)
