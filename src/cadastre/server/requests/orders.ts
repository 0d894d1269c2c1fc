import { Users } from '../../../accounts/data/users.ts'
import { startOfDay } from '../../../core/data/dates.ts'
import { afterCommit, currentCaller, Failure, owned, ownedWhere, t } from '../../../platform/data.ts'
import { answer, transact } from '../../../platform/server.ts'
import { OrdersApi } from '../../data/ordersApi.ts'
import { PlatUserData } from '../../data/platUserData.ts'
import { Plats } from '../../data/plats.ts'
import { Queue, type QueuedItem } from '../../data/queue.ts'
import type { QueuedData } from '../../data/schemas/queue.ts'
import { cadastralArea } from '../../data/tables/cadastralAreas.ts'
import { QueueState } from '../../data/tables/queueStates.ts'
import { theOffice, type Wanted } from './office.ts'
import { workOnRequests } from './worker.ts'

function nameOf(wanted: Wanted): string {
  if (wanted.extract === 'plat_detail') {
    const plat = Plats.findOne({ cuzk_id_2: wanted.cuzkId })
    if (!plat) return t('cadastre.requests.parcelById', { id: wanted.cuzkId })
    return t('cadastre.requests.parcel', { code: plat.plat_code, area: plat.cadastral_area_name })
  }
  if ('cuzkId' in wanted) return t('cadastre.requests.sheetById', { id: wanted.cuzkId })
  const { cadastralAreaCode: code, number } = wanted
  return t('cadastre.requests.sheet', { number, area: cadastralArea(code)?.n_katuz ?? code })
}

/** What a new request says of the extract that it is for. */
export const queued = (wanted: Wanted) => ({
  data: {
    orv_type: wanted.extract,
    orv_type_id: 'cuzkId' in wanted ? wanted.cuzkId : `${wanted.cadastralAreaCode}-${wanted.number}`,
    nazev: nameOf(wanted),
  },
  resolver: wanted.extract,
  resolver_settings: { ...wanted },
})

const { ERROR, CANCEL, DONE, READY, PROCESSING, WAITING_FOR_APPROVED } = QueueState
const BEFORE_APPROVAL: readonly number[] = [READY, PROCESSING, WAITING_FOR_APPROVED]

/** Another request of the caller's farm for the same; one that was bought today counts for whoever asks nothing. */
export function sameRequest(
  { orv_type, orv_type_id }: QueuedData,
  automatic: boolean,
  { besides = '', wanted }: { besides?: string; wanted?: Wanted } = {},
) {
  const onItsWay = { state: { $nin: [ERROR, CANCEL, DONE] } }
  const bought = { state: DONE, created: { $gte: startOfDay(new Date()) } }
  const subject: object[] = [{ 'data.orv_type_id': orv_type_id }]
  // the office has answered by now, and the request bears the sheet's id in place of its number
  if (wanted && 'number' in wanted)
    subject.push({
      'resolver_settings.cadastralAreaCode': wanted.cadastralAreaCode,
      'resolver_settings.number': wanted.number,
    })
  return Queue.findOne(
    ownedWhere({
      'data.orv_type': orv_type,
      _id: { $ne: besides },
      $and: [{ $or: subject }, { $or: automatic ? [onItsWay, bought] : [onItsWay] }],
    }),
  )
}

/** Somebody waits for its price, and the caller has agreed to any. */
export function agreeTo({ _id, state }: Pick<QueuedItem, '_id' | 'state'>, checkChanges: boolean): void {
  if (!BEFORE_APPROVAL.includes(state)) return
  const { userId } = currentCaller()
  Queue.update(_id, {
    $set: {
      ...{ automatic_approvement: true, approved_by_id: userId, approved_by: Users.findOne(userId)?.profile?.name },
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
  const known = sameRequest(request.data, automatic, { wanted })
  if (known) {
    if (automatic) agreeTo(known, checkChanges)
    return known._id
  }
  return Queue.insert({ ...request, automatic_approvement: automatic, check_changes: checkChanges })
}

answer(OrdersApi.downloadPlatDetail, ({ _id, automaticApprovement }) => {
  const plat = Plats.findById(_id)
  if (!plat) throw new Failure(404, 'common.notFound')
  transact(() => {
    const request = order({ extract: 'plat_detail', cuzkId: plat.cuzk_id_2 }, { automatic: !!automaticApprovement })
    const { userId } = currentCaller()
    const record = PlatUserData.findOneByUserAndPlatId(_id, userId)?._id ?? PlatUserData.insert({ plat_id: _id })
    PlatUserData.addRequest(record, 'plat_detail', request)
  })
})

answer(OrdersApi.downloadPropertySheet, asked => {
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
    ...(cadastralAreaCode ? (ids ?? []).map(number => ({ extract, cadastralAreaCode, number })) : []),
  ]
  if (!wanted.length) throw new Failure(400, 'cadastre.requests.nothingAsked')
  if (record && !PlatUserData.findOne(owned(record))) throw new Failure(404, 'common.notFound')
  transact(() => {
    for (const each of wanted) {
      const request = order(each, { automatic: !!automaticApprovement })
      if (record) PlatUserData.addRequest(record, 'property_sheet', request)
    }
  })
})

answer(OrdersApi.getPriceInfo, () => theOffice().prices)
answer(OrdersApi.getPropertySheetCuzkId, async ({ id }) => {
  const [found] = await theOffice().findParcels({ cuzkId: id })
  return found?.Parcela.lvId ?? ''
})
answer(OrdersApi.findPlatInCuzk, ({ id, cadastralAreaCode, tribalNumber, subdivision }) => {
  if (id) return theOffice().findParcels({ cuzkId: id })
  if (!cadastralAreaCode || !tribalNumber) return []
  return theOffice().findParcels({ cadastralAreaCode, stem: tribalNumber, ...(subdivision && { part: subdivision }) })
})
