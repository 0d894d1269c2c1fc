import { Failure, owned, ownedWhere } from '../../platform/data.ts'
import { answer, publish, transact } from '../../platform/server.ts'
import { PlatUserData, PlatUserDataApi } from '../data/platUserData.ts'
import { Plats, PlatsApi } from '../data/plats.ts'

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
answer(PlatUserDataApi.getPropertySheets, ({ propertySheetId }) => ({
  items: PlatUserData.sheetsOfNumber(propertySheetId),
}))
answer(PlatsApi.getPlat, ({ _id }) => Plats.findById(_id))
answer(PlatsApi.getPlatByCodeAndCadastralArea, ({ plat_code, cadastral_area_code }) =>
  Plats.findByCode(plat_code, cadastral_area_code),
)
