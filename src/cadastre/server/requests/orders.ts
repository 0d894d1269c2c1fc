import { Users } from '../../../accounts/data/users.ts'
import { cadastralArea } from '../../../core/data/cadastralAreas.ts'
import { startOfDay } from '../../../core/data/dates.ts'
import { afterCommit, currentCaller, Failure, owned, ownedWhere, type Selector, t } from '../../../platform/data.ts'
import { answer, inTurns, transact } from '../../../platform/server.ts'
import { OrdersApi } from '../../data/ordersApi.ts'
import { sheetKey, sheetNumber } from '../../data/parcelCode.ts'
import { PlatUserData } from '../../data/platUserData.ts'
import { Queue, type QueuedItem } from '../../data/queue.ts'
import type { QueuedData } from '../../data/schemas/queue.ts'
import { pricePerExtract } from '../../data/tables/prices.ts'
import { QueueState } from '../../data/tables/queueStates.ts'
import { findPlat, theParcels } from '../land/parcels.ts'
import { theOffice } from './connection.ts'
import type { ParcelAsked, Wanted } from './office.ts'
import { accountOfCaller } from './payers.ts'
import { workOnRequests } from './worker.ts'

function nameOf(wanted: Wanted): string {
  if (wanted.extract === 'plat_detail') {
    const plat = theParcels().plats.findOne({ cuzk_id_2: wanted.cuzkId })
    if (!plat) return t('cadastre.requests.parcelById', { id: wanted.cuzkId })
    return t('cadastre.requests.parcel', { code: plat.plat_code, area: plat.cadastral_area_name })
  }
  if ('cuzkId' in wanted) return t('cadastre.requests.sheetById', { id: wanted.cuzkId })
  const { cadastralAreaCode: code, number } = wanted
  return t('cadastre.requests.sheet', { number, area: cadastralArea(code)?.n_katuz ?? code })
}

/** A sheet's id and number, of which one is asked by. The farm knows the other if it has bought the sheet before. */
function subjectOf(wanted: Wanted): Pick<QueuedData, 'orv_type_id' | 'sheet_number'> & { orv_type_id: string } {
  const bought = (asked: Selector) =>
    Queue.findOne(ownedWhere({ ...asked, 'data.orv_type': 'property_sheet', state: DONE }))?.data
  if ('cuzkId' in wanted) {
    const sheet_number =
      wanted.extract === 'property_sheet' && bought({ 'data.orv_type_id': wanted.cuzkId })?.sheet_number
    return { orv_type_id: wanted.cuzkId, ...(sheet_number && { sheet_number }) }
  }
  const sheet_number = sheetKey(wanted.cadastralAreaCode, wanted.number)
  // the number stands in for the id until the office has told that
  return { orv_type_id: bought({ 'data.sheet_number': sheet_number })?.orv_type_id ?? sheet_number, sheet_number }
}

/** What a new request says of the extract that it is for. */
export function queued(wanted: Wanted) {
  return {
    data: { orv_type: wanted.extract, ...subjectOf(wanted), nazev: nameOf(wanted) },
    resolver: wanted.extract,
    resolver_settings: { ...wanted },
  }
}

const { ERROR, CANCEL, DONE, READY, PROCESSING, WAITING_FOR_APPROVED } = QueueState
const BEFORE_APPROVAL: readonly number[] = [READY, PROCESSING, WAITING_FOR_APPROVED]

/** Requests of the caller's farm for the same. By now the office may have told the id of a sheet, or its number. */
const forTheSame = ({ orv_type, orv_type_id, sheet_number }: QueuedData) =>
  ownedWhere({
    'data.orv_type': orv_type,
    $or: [{ 'data.orv_type_id': orv_type_id }, ...(sheet_number ? [{ 'data.sheet_number': sheet_number }] : [])],
  })

export const onItsWay = (about: QueuedData, besides = '') =>
  Queue.findOne({ $and: [forTheSame(about), { state: { $nin: [ERROR, CANCEL, DONE] }, _id: { $ne: besides } }] })

/** A sheet of which only the id is known may be any of which only the number is. */
export function mayBeTheSame(one: QueuedData, other: QueuedData): boolean {
  if (one.orv_type !== 'property_sheet' || other.orv_type !== 'property_sheet') return false
  const lacksId = (about: QueuedData) => about.orv_type_id === about.sheet_number
  return (!one.sheet_number && lacksId(other)) || (!other.sheet_number && lacksId(one))
}

/** It counts for whoever asks no question. */
export const boughtToday = (about: QueuedData) =>
  Queue.findOne({ $and: [forTheSame(about), { state: DONE, last_update: { $gte: startOfDay(new Date()) } }] })

/** Somebody waits for its price, and the caller has agreed to any. */
export function agreeTo({ _id, state }: Pick<QueuedItem, '_id' | 'state'>, checkChanges: boolean): void {
  if (!BEFORE_APPROVAL.includes(state)) return
  const { userId } = currentCaller()
  Queue.update(_id, {
    $set: {
      automatic_approvement: true,
      approved_by_id: userId,
      approved_by: Users.findOne(userId)?.profile?.name,
      ...(checkChanges && { check_changes: true }),
    },
  })
}

/**
 * Asks for an extract in the name of the caller, and gives the request's id. Whoever presses twice, or begins a large
 * order anew after it has failed, doesn't pay twice: what is on its way is not asked for again, nor what has been bought on
 * the same day without a question.
 */
export function order(wanted: Wanted, { automatic = false, checkChanges = false } = {}): string {
  const request = queued(wanted)
  afterCommit(workOnRequests)
  const known = (automatic && boughtToday(request.data)) || onItsWay(request.data)
  if (known) {
    if (automatic) agreeTo(known, checkChanges)
    return known._id
  }
  return Queue.insert({ ...request, automatic_approvement: automatic, check_changes: checkChanges })
}

answer(OrdersApi.downloadPlatDetail, async ({ _id, automaticApprovement }) => {
  currentCaller().unblock()
  const plat = await findPlat(_id)
  if (!plat) throw new Failure(404, 'common.notFound')
  transact(() => {
    const request = order({ extract: 'plat_detail', cuzkId: plat.cuzk_id_2 }, { automatic: !!automaticApprovement })
    const { userId } = currentCaller()
    const record = PlatUserData.findOneByUserAndPlatId(_id, userId)?._id ?? PlatUserData.insert({ plat_id: _id })
    PlatUserData.addRequest(record, 'plat_detail', request)
  })
})

answer(OrdersApi.downloadPropertySheet, async asked => {
  const {
    cadastral_area_code: cadastralAreaCode,
    ids,
    cuzkIds,
    plat_user_data_id: record,
    automaticApprovement,
  } = asked
  const extract = 'property_sheet' as const
  const wanted: Wanted[] = [
    ...(cuzkIds ?? []).map(cuzkId => ({ extract, cuzkId })),
    ...(cadastralAreaCode ? (ids ?? []).map(id => ({ extract, cadastralAreaCode, number: sheetNumber(id) })) : []),
  ]
  if (!wanted.length) throw new Failure(400, 'cadastre.requests.nothingAsked')
  if (record && !PlatUserData.findOne(owned(record))) throw new Failure(404, 'common.notFound')
  // each stands by itself: what is on its way isn't asked for again if the others have to be
  for await (const each of inTurns(wanted))
    transact(() => {
      const request = order(each, { automatic: !!automaticApprovement })
      if (record) PlatUserData.addRequest(record, 'property_sheet', request)
    })
})

answer(OrdersApi.getPriceInfo, () => ({
  platDetailPrice: pricePerExtract.plat_detail,
  propertySheetPrice: pricePerExtract.property_sheet,
}))

/** The office may take a minute, in which the caller goes on working. */
function findParcels(asked: ParcelAsked) {
  currentCaller().unblock()
  return theOffice().findParcels(accountOfCaller(), asked)
}
answer(OrdersApi.getPropertySheetCuzkId, async ({ id }) => {
  const [found] = await findParcels({ cuzkId: id })
  return found?.Parcela.lvId ?? ''
})
answer(OrdersApi.findPlatInCuzk, ({ id, cadastralAreaCode, tribalNumber, subdivision }) => {
  if (id) return findParcels({ cuzkId: id })
  if (!cadastralAreaCode || !tribalNumber) return []
  return findParcels({ cadastralAreaCode, stem: tribalNumber, ...(subdivision && { part: subdivision }) })
})
