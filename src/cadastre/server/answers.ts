/*
 * Answers calls about watched parcels, about single parcels and about kinds of operations. A watch
 * is a PlatUserData record, looked up by owner, and consent() adds to it who pays for the
 * extracts. Parcels come through theParcels(), which first fetches what isn't here, so a call may
 * wait for the office before it reads the collection.
 */
import { Users } from '../../accounts/data/users.ts'
import { currentCaller, Failure, owned, ownedWhere, same } from '../../platform/data.ts'
import { answer, publish, transact } from '../../platform/server.ts'
import { type ExtractKind, PlatUserData, PlatUserDataApi, type Tracking, type Watched } from '../data/platUserData.ts'
import { PlatsApi } from '../data/plats.ts'
import { QueueApi } from '../data/queue.ts'
import { findPlat, theParcels } from './land/parcels.ts'
import { lacksPayer, payerFor } from './requests/payers.ts'

publish(PlatUserDataApi.PUB.DETAIL, plat_id => PlatUserData.find({ plat_id }))

answer(PlatUserDataApi.getPlatUserDataByPlat, ({ plat_id }) => PlatUserData.findOne(ownedWhere({ plat_id })))
answer(PlatUserDataApi.createIfNotExists, async ({ plat_id, ...tracking }) => {
  if (!(await findPlat(plat_id))) throw new Failure(404, 'common.notFound')
  // The wait for findPlat() is over by now. The look and the insert share one transaction, so two
  // calls at once don't both insert.
  transact(() => {
    if (!PlatUserData.findOne(ownedWhere({ plat_id })))
      PlatUserData.insert({ plat_id, ...tracking, ...consent(tracking) })
  })
})
answer(PlatUserDataApi.save, ({ _id, ...tracking }) => {
  // Read before the change, because consent() compares the new fields with these.
  const before = PlatUserData.findOne(owned(_id))
  const orphaned = before ? KINDS.filter(kind => lacksPayer(before, kind)) : []
  PlatUserData.change(owned(_id), {
    $set: { ...tracking, ...consent(tracking, before, orphaned), last_update: new Date() },
  })
})
const KINDS = ['plat_detail', 'property_sheet'] as const
/**
 * Whoever has an extract watched pays for what is bought, and a colleague who changes another watch doesn't, unless that
 * has nobody left to pay for it.
 */
const consent = (tracking: Tracking, before: Tracking = {}, orphaned: readonly ExtractKind[] = []) =>
  Object.fromEntries(
    KINDS.filter(kind => {
      // If plat_detail goes from monthly to yearly while its check is on, the caller becomes
      // plat_detail_agreed_by. An unchanged property_sheet gets no key at all, so its payer stays.
      const fields = [`check_${kind}_changes`, `${kind}_changes_date`, `${kind}_period`] as const
      const isNew = fields.some(field => !same(tracking[field], before[field]))
      return tracking[fields[0]] && (isNew || orphaned.includes(kind))
    }).map(kind => [`${kind}_agreed_by`, currentCaller().userId]),
  )

answer(PlatUserDataApi.getLostPayers, ({ plat_id }) => {
  const record = PlatUserData.findOne(ownedWhere({ plat_id }))
  const lost = record ? KINDS.filter(kind => lacksPayer(record, kind)).map(kind => payerFor(record, kind)) : []
  // Somebody who paid for both kinds is named once, and a payer without a name gives an empty
  // string.
  return [...new Set(lost)].map(payer => Users.findOne(payer)?.profile?.name ?? '')
})

/**
 * A kind that isn't mentioned gives no fields, so its watch stays as it was. One that is switched
 * off keeps its date and period.
 */
const fieldsOf = (kind: ExtractKind, watched: Watched | null | undefined): Tracking =>
  watched
    ? {
        [`check_${kind}_changes`]: watched.active,
        ...(watched.active && { [`${kind}_changes_date`]: watched.date, [`${kind}_period`]: watched.period }),
      }
    : {}
answer(PlatUserDataApi.trackAll, ({ plat_ids, plat_detail, property_sheet }) => {
  const tracking = { ...fieldsOf('plat_detail', plat_detail), ...fieldsOf('property_sheet', property_sheet) }
  // Ids without a parcel drop out here and get no record.
  const plats = theParcels()
    .plats.find({ _id: { $in: plat_ids } })
    .frozen()
  transact(() => {
    for (const { _id: plat_id } of plats) {
      const kept = PlatUserData.findOne(ownedWhere({ plat_id }))
      if (kept)
        PlatUserData.change(owned(kept._id), { $set: { ...tracking, ...consent(tracking), last_update: new Date() } })
      else PlatUserData.insert({ plat_id, ...tracking, ...consent(tracking) })
    }
  })
})
answer(PlatUserDataApi.getPropertySheets, ({ propertySheetId }) => ({
  items: PlatUserData.sheetsOfNumber(propertySheetId),
}))
answer(PlatsApi.getPlat, ({ _id }) => {
  // The office may take seconds, and the caller's other calls needn't wait for it.
  currentCaller().unblock()
  return findPlat(_id)
})
answer(PlatsApi.getPlatByCodeAndCadastralArea, async number => {
  currentCaller().unblock()
  const { plats, numbered } = theParcels()
  await numbered([number])
  return plats.findByCode(number.plat_code, number.cadastral_area_code)
})

answer(QueueApi.getOperationTypes, () => [
  { code: 'VLA', name: 'Vlastnické právo' },
  { code: 'PRS', name: 'Právo stavby' },
  { code: 'SJM', name: 'Společné jmění manželů' },
])
