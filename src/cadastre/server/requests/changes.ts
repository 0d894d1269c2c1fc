import { Users } from '../../../accounts/data/users.ts'
import { addDays, startOfDay } from '../../../core/data/dates.ts'
import { currentCaller, t } from '../../../platform/data.ts'
import { asUser, atStart, inTurns, schedule, transact } from '../../../platform/server.ts'
import { cuzkData } from '../../data/cuzkData.ts'
import { type ExtractKind, PlatUserData, type PlatUserRecord } from '../../data/platUserData.ts'
import { Queue } from '../../data/queue.ts'
import { CuzkMessageLevel, QueueState } from '../../data/tables/queueStates.ts'
import { findPlat } from '../land/parcels.ts'
import { theOffice } from './connection.ts'
import type { Wanted } from './office.ts'
import { order, queued } from './orders.ts'
import { accountOfCaller, mayPay, payerFor } from './payers.ts'
import { workOnRequests } from './worker.ts'

/** The extract that a parcel is compared with; nothing if the cadastre has no such parcel any more. */
async function wantedFor(record: PlatUserRecord, extract: ExtractKind): Promise<Wanted | undefined> {
  const parcel = (await findPlat(record.plat_id))?.cuzk_id_2
  if (extract === 'plat_detail') return parcel ? { extract, cuzkId: parcel } : undefined
  const known = cuzkData.getCuzkPropertySheetId(record)
  // a parcel that was sold stands on another sheet since
  const current = async () =>
    parcel && (await theOffice().findParcels(accountOfCaller(), { cuzkId: parcel }))[0]?.Parcela.lvId
  const cuzkId =
    (await current().catch((fault: unknown) => {
      // the request for the known one tells what is wrong
      if (known) return known
      throw fault
    })) || known
  return cuzkId ? { extract, cuzkId } : undefined
}

/** What was asked for, or bought, on the same day needn't be looked up again in each of its hours. */
const isCheckedOn = (day: Date, record: PlatUserRecord, extract: ExtractKind) =>
  !!Queue.findOne({
    _id: { $in: record[`${extract}_queue_ids`] },
    $or: [
      { check_changes: true, created: { $gte: startOfDay(day) } },
      { state: DONE, last_update: { $gte: startOfDay(day) } },
    ],
  })

const { DONE, ERROR, READY } = QueueState
const MONTH = 30

/** What failed on its day, as for a wrong password, is tried again on the next ones. */
function tryAgain(now: Date): void {
  const made = { created: { $gte: addDays(now, -MONTH) }, last_update: { $lt: startOfDay(now) } }
  for (const { _id, data } of Queue.find({ state: ERROR, check_changes: true, ...made }).fetch()) {
    const extract = data.orv_type as ExtractKind
    const watched = PlatUserData.find({ [`${extract}_queue_ids`]: _id, [`check_${extract}_changes`]: true })
      .fetch()
      .filter(record => record[`${extract}_queue_ids`].at(-1) === _id)
    if (!watched.length) continue
    // parcels of one sheet share it, and one of their payers is enough
    const payers = watched.map(record => ({ payer: payerFor(record, extract), company: record.company_id }))
    const { payer } = payers.find(each => !each.company || mayPay(each.payer, each.company)) ?? payers[0]!
    Queue.update(_id, { $set: { approved_by_id: payer } })
    Queue.updateState([{ _id }], READY)
  }
}

/** Whether it was watched on that day already, and not only since. */
const wasWatchedOn = (day: Date, { last_update, created }: PlatUserRecord) => (last_update ?? created) < startOfDay(day)

/**
 * Buys what farms watch, once on each day on which it is due. Parcels of one sheet share it. `missed` days before are made
 * up for: most are watched once a year.
 */
export async function checkChanges(now = new Date(), missed = 0): Promise<void> {
  tryAgain(now)
  const days = Array.from({ length: missed + 1 }, (_, ago) => addDays(now, -ago))
  const due = days.flatMap((day, ago) =>
    (['PlatDetail', 'PropertySheet'] as const).flatMap(kind =>
      PlatUserData.findAllToCheckChanges(day, kind)
        .filter(record => !ago || wasWatchedOn(day, record))
        .map(record => ({
          day,
          record,
          extract: kind === 'PlatDetail' ? ('plat_detail' as const) : ('property_sheet' as const),
        })),
    ),
  )
  for await (const { day, record: found, extract } of inTurns(due)) {
    const record = PlatUserData.findOne(found._id)
    if (!record || isCheckedOn(day, record, extract)) continue
    const payer = payerFor(record, extract)
    const hasLeft = !!record.company_id && !mayPay(payer, record.company_id)
    // in whose name the farm is told of it
    const member = hasLeft && Users.findOne({ companyId: record.company_id, deleted: null }, { fields: { _id: 1 } })
    await asUser(member ? member._id : payer, async () => {
      const wanted = await wantedFor(record, extract)
      if (!wanted) return
      const request = queued(wanted)
      const { orv_type, orv_type_id } = request.data
      transact(() => {
        const user = { _id: currentCaller().userId ?? '' }
        const made = Queue.findOneByTypeAndIdAndDateAndCheckChanges(orv_type, orv_type_id, now, true, user)
        const asked = () =>
          hasLeft
            ? Queue.insert({
                ...request,
                check_changes: true,
                state: ERROR,
                messages: [payerLeft(payer)],
                // whoever takes the watch over has agreed to what it missed
                automatic_approvement: true,
                last_update: new Date(),
              })
            : order(wanted, { automatic: true, checkChanges: true })
        PlatUserData.addRequest(record._id, extract, made?._id ?? asked())
      })
    }).catch(console.error)
  }
  workOnRequests()
}

const payerLeft = (payer: string) => ({
  level: CuzkMessageLevel.ERROR,
  message: t('cadastre.requests.payerLeft', { name: Users.findOne(payer)?.profile?.name ?? '' }),
})

// the server may have been off on the day
atStart(() => checkChanges(new Date(), MONTH))
// whoever was switched off at one hour does it at the next
schedule('5 * * * *', () => checkChanges())
