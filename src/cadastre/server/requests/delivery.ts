import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { collection, currentCaller, free, ownedWhere, record, t } from '../../../platform/data.ts'
import { transact } from '../../../platform/server.ts'
import { cuzkData, parcelId, type ParcelData } from '../../data/cuzkData.ts'
import { type Extract, getExtractValue } from '../../data/extracts.ts'
import { sheetKey } from '../../data/parcelCode.ts'
import { type ExtractKind, PlatUserData, type PlatUserRecord } from '../../data/platUserData.ts'
import { cuzkIdOf, platId } from '../../data/plats.ts'
import { type Delivered, Queue } from '../../data/queue.ts'
import { CuzkMessageLevel, QueueState } from '../../data/tables/queueStates.ts'
import { difference, ownersOf } from './differences.ts'

const { _id, user_id, company_id } = SchemaDefs.base()

/** What each request has brought, by the request's id. */
export const DeliveredExtracts = collection(
  'Orvana.Cuzk.Data',
  record({ _id, user_id, company_id, data: free<Delivered>(Infinity) }),
  { grows: true },
)

/** Each parcel keeps a copy of its sheet; a village's own sheet would be copied a thousand times. */
const MOST_PARCELS = 100

/** Tells of new owners once, though both extracts of a parcel name them. */
function newOwners(known: PlatUserRecord | undefined, kind: ExtractKind, extract: Extract) {
  const data = `${kind}_data` as const
  const former = known?.[data] && ownersOf({ [data]: known[data] })
  const hasChanged = former && former !== ownersOf({ [data]: extract }) && former !== known.former_owners
  return hasChanged ? { owners_changed: new Date(), former_owners: former } : {}
}

function keep(plat_id: string, kind: ExtractKind, extract: Extract, requestId: string): void {
  const known = PlatUserData.findOneByUserAndPlatId(plat_id, currentCaller().userId)
  const _id = known?._id ?? PlatUserData.insert({ plat_id })
  const changes = newOwners(known, kind, extract)
  PlatUserData.update(_id, { $set: { [`${kind}_data`]: extract, ...changes, last_update: new Date() } })
  PlatUserData.addRequest(_id, kind, requestId)
}

/** Of a long sheet only for parcels that the farm keeps something about already, or for the first, so that it is found. */
function keepSheet(sheet: Extract, requestId: string): void {
  let parcels = [...cuzkData.getPlats({ property_sheet_data: sheet }).keys()].map(platId)
  if (parcels.length > MOST_PARCELS) {
    const known = PlatUserData.find(ownedWhere({ plat_id: { $in: parcels } }), { fields: { plat_id: 1 } })
    parcels = known.count() ? known.map(({ plat_id }) => plat_id) : parcels.slice(0, 1)
  }
  for (const parcel of parcels) keep(parcel, 'property_sheet', sheet, requestId)
}

function sheetName(property_sheet_data: Extract): string {
  const [number, area] = [cuzkData.getPropertySheetId, cuzkData.getCadastralAreaName].map(read =>
    read({ property_sheet_data }),
  )
  return t('cadastre.requests.sheet', { number, area })
}

/** What the farm has had of the same sheet or parcel until now. */
function former(sheet: Extract | undefined, parcel: string): ParcelData | undefined {
  if (sheet) {
    const [property_sheet_data] = PlatUserData.sheetsOf([
      cuzkData.getCuzkPropertySheetId({ property_sheet_data: sheet }),
    ])
    return property_sheet_data && { property_sheet_data }
  }
  const known = PlatUserData.findOne(ownedWhere({ plat_id: parcel }))
  return known?.plat_detail_data ? { plat_detail_data: known.plat_detail_data } : undefined
}

/** It is paid for, so it is kept, but as what it is. */
function tellOther({ _id }: { _id: string }, name: string): void {
  const message = t('cadastre.requests.other', { name })
  Queue.update(_id, { $push: { messages: { level: CuzkMessageLevel.ERROR, message } } })
}

/** Ends a request with what it has brought, which from now on stands with the parcels of the caller's farm. */
export function deliver(request: { _id: string; check_changes?: boolean | null }, data: Delivered): void {
  const { VypisZKatastruNemovitosti: sheet, InformaceOParcelach: parcels } = data
  const detail = parcels?.KATASTRY[0]
  transact(() => {
    const asked = Queue.findOne(request._id)?.data ?? {}
    const told =
      detail && parcelId(getExtractValue(['KATASTR', 'PARCELY_KN', 'PARCELA_KN', 'PARCELNI_CISLO', 'parcela'], detail))
    const parcel = platId(told || (asked.orv_type_id ?? ''))
    const before = request.check_changes ? former(sheet, parcel) : undefined
    if (before) {
      const now = sheet ? { property_sheet_data: sheet } : { plat_detail_data: detail }
      const messages = { level: CuzkMessageLevel.INFORMATION, message: difference(before, now) }
      Queue.update(request._id, { $push: { messages } })
    }
    DeliveredExtracts.update({ _id: request._id }, { $set: { data } }, { upsert: true })
    if (sheet) {
      keepSheet(sheet, request._id)
      // it may have been ordered by its id alone, or by its number
      const read = { property_sheet_data: sheet }
      const number = sheetKey(cuzkData.getCadastralAreaCode(read), cuzkData.getPropertySheetId(read))
      const named = { 'data.nazev': sheetName(sheet), 'data.sheet_number': number }
      const orv_type_id = cuzkData.getCuzkPropertySheetId(read)
      const isOther = ![orv_type_id, number].includes(asked.orv_type_id ?? '')
      if (isOther) tellOther(request, sheetName(sheet))
      Queue.update(request._id, { $set: { ...named, 'data.orv_type_id': orv_type_id } })
    }
    if (detail) {
      keep(parcel, 'plat_detail', detail, request._id)
      if (cuzkIdOf(parcel) !== asked.orv_type_id) {
        const data = { plat_detail_data: detail }
        const [code, area] = [cuzkData.getPlatCodeFromPlatDetail(detail), cuzkData.getCadastralAreaName(data)]
        const nazev = t('cadastre.requests.parcel', { code, area })
        tellOther(request, nazev)
        Queue.update(request._id, { $set: { 'data.nazev': nazev, 'data.orv_type_id': cuzkIdOf(parcel) } })
      }
    }
    Queue.updateState([request], QueueState.DONE)
  })
}
