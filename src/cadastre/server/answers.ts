import { Failure, owned, ownedWhere } from '../../platform/data.ts'
import { answer, publish, transact } from '../../platform/server.ts'
import { PlatUserData, PlatUserDataApi } from '../data/platUserData.ts'
import { Plats, PlatsApi } from '../data/plats.ts'
import { QueueApi } from '../data/queue.ts'

publish(PlatUserDataApi.PUB.DETAIL, plat_id => PlatUserData.find({ plat_id }))

answer(PlatUserDataApi.getPlatUserDataByPlat, ({ plat_id }) => PlatUserData.findOne(ownedWhere({ plat_id })))
answer(PlatUserDataApi.createIfNotExists, ({ plat_id, ...tracking }) => {
  if (!Plats.findById(plat_id)) throw new Failure(404, 'common.notFound')
  transact(() => {
    if (!PlatUserData.findOne(ownedWhere({ plat_id }))) PlatUserData.insert({ plat_id, ...tracking })
  })
})
answer(PlatUserDataApi.save, ({ _id, ...tracking }) => {
  PlatUserData.change(owned(_id), { $set: { ...tracking, last_update: new Date() } })
})
answer(PlatUserDataApi.trackAll, ({ plat_ids, ...tracking }) => {
  const plats = Plats.find({ _id: { $in: plat_ids } }).frozen()
  transact(() => {
    for (const { _id: plat_id } of plats) {
      const kept = PlatUserData.findOne(ownedWhere({ plat_id }))
      if (kept) PlatUserData.change(owned(kept._id), { $set: { ...tracking, last_update: new Date() } })
      else PlatUserData.insert({ plat_id, ...tracking })
    }
  })
})
answer(PlatUserDataApi.getPropertySheets, ({ propertySheetId }) => ({
  items: PlatUserData.sheetsOfNumber(propertySheetId),
}))
answer(PlatsApi.getPlat, ({ _id }) => Plats.findById(_id))
answer(PlatsApi.getPlatByCodeAndCadastralArea, ({ plat_code, cadastral_area_code }) =>
  Plats.findByCode(plat_code, cadastral_area_code),
)

answer(QueueApi.getOperationTypes, () => [
  { code: 'VLA', name: 'Vlastnické právo' },
  { code: 'PRS', name: 'Právo stavby' },
  { code: 'SJM', name: 'Společné jmění manželů' },
])
