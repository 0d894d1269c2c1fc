import { asUser, atStart, schedule, transact } from '../../../platform/server.ts'
import { cuzkData } from '../../data/cuzkData.ts'
import { type ExtractKind, PlatUserData, type PlatUserRecord } from '../../data/platUserData.ts'
import { Plats } from '../../data/plats.ts'
import { Queue } from '../../data/queue.ts'
import { theOffice, type Wanted } from './office.ts'
import { order, queued } from './orders.ts'

/** The extract that a parcel is compared with; nothing if the cadastre has no such parcel any more. */
async function wantedFor(record: PlatUserRecord, extract: ExtractKind): Promise<Wanted | undefined> {
  const parcel = Plats.findById(record.plat_id)?.cuzk_id_2
  if (extract === 'plat_detail') return parcel ? { extract, cuzkId: parcel } : undefined
  const known = cuzkData.getCuzkPropertySheetId(record)
  const cuzkId = known || (parcel && (await theOffice().findParcels({ cuzkId: parcel }))[0]?.Parcela.lvId)
  return cuzkId ? { extract, cuzkId } : undefined
}

/** Buys what farms watch, once on each day on which it is due. Parcels of one sheet share it. */
export async function checkChanges(now = new Date()): Promise<void> {
  const due = (['PlatDetail', 'PropertySheet'] as const).flatMap(kind =>
    PlatUserData.findAllToCheckChanges(now, kind).map(record => ({
      record,
      extract: kind === 'PlatDetail' ? ('plat_detail' as const) : ('property_sheet' as const),
    })),
  )
  for (const { record, extract } of due)
    await asUser(record.user_id, async () => {
      const wanted = await wantedFor(record, extract)
      if (!wanted) return
      const { orv_type, orv_type_id } = queued(wanted).data
      const user = { _id: record.user_id }
      transact(() => {
        const made = Queue.findOneByTypeAndIdAndDateAndCheckChanges(orv_type, orv_type_id, now, true, user)
        PlatUserData.addRequest(
          record._id,
          extract,
          made?._id ?? order(wanted, { automatic: true, checkChanges: true }),
        )
      })
    }).catch(console.error)
}

atStart(() => checkChanges())
// whoever was switched off at one hour does it at the next
schedule('5 * * * *', () => checkChanges())
