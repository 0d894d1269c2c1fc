import { Activities } from '../../activities/data/activities.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import { Failure, ownedAlive, ownedWhere } from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { Fields } from '../data/fields.ts'
import { onMerged } from '../data/hangsOnField.ts'
import { moveActivitiesToBiggestEagri } from '../data/movedWork.ts'
import { alive } from '../data/validity.ts'

answer(moveActivitiesToBiggestEagri, id =>
  transact(() => {
    const field = Fields.findOne(ownedAlive(id))
    if (!field) throw new Failure(404, 'common.notFound')
    const { ZKOD, CTVEREC } = field.land_area ?? {}
    if (field.parcel?.IDPARCELA || !ZKOD || !CTVEREC) return 'fields.move.nowhere'
    // only on the same block: elsewhere the record books would name land that nobody has worked
    const onBlock = { ...alive, 'land_area.ZKOD': ZKOD, 'land_area.CTVEREC': CTVEREC, _id: { $ne: id } }
    const registered = Fields.find(ownedWhere(onBlock), { sort: { size: -1 } }).fetch()
    const made = registered.find(({ parcel }) => parcel?.IDPARCELA)
    if (!made) return 'fields.move.nowhere'

    const works = Activities.find(ownedWhere({ ...alive, 'land_areas.land_area_id': id })).fetch()
    for (const { _id, land_areas = [] } of works) {
      const areas = onMerged(land_areas ?? [], { fields: [field, made], made, at: new Date() })
      const covered_area = computeActivityCompleteArea({ land_areas: areas })
      Activities.update(_id, { $set: { land_areas: areas, covered_area } })
    }
    return works.length ? 'fields.move.done' : 'fields.move.nothing'
  }),
)
