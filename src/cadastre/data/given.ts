// Nothing in this program calls what stands here: callers outside it do, by these names, and load this file for them. So
// neither the names nor what they are given and answer may change.
import { companyWiseIdQuery, securityQueryWrapper } from '../../platform/data.ts'
import { PARCEL, PlatUserData as thePlatUserData, SHEET, SHEET_NUMBER } from './platUserData.ts'
import { Queue as theQueue, type State } from './queue.ts'
import { QueueState } from './tables/queueStates.ts'

/**
 * Goes with SHEET_NUMBER, since a number alone doesn't tell one sheet from another area's.
 */
const SHEET_AREA = `${SHEET}.ZAHLAVI_LV.KATASTR_UZEMI.kod`

/**
 * Object.assign adds these to the very collection that platUserData.ts exports, as a result of
 * loading this file. They name thePlatUserData instead of `this`, so they also work when taken off
 * the object.
 */
export const PlatUserData = Object.assign(thePlatUserData, {
  findOneByUserAndId(id: string, userId: string | undefined) {
    return thePlatUserData.findOne(companyWiseIdQuery(id, userId))
  },
  // The id is split off to select the record, so it never gets into `$set`.
  updateByUser({ _id, ...fields }: { _id: string } & Record<string, unknown>, userId: string | undefined): number {
    return thePlatUserData.update(companyWiseIdQuery(_id, userId), { $set: fields })
  },
  // The field is a list that addRequest fills; a record matches when the request is among its
  // entries.
  findByQueueAndUserInPlatDetail(request: { _id: string }, userId: string | undefined) {
    return thePlatUserData.findOne(securityQueryWrapper({ plat_detail_queue_ids: request._id }, userId))
  },
  findByQueueAndUserInPropertySheet(request: { _id: string }, userId: string | undefined) {
    return thePlatUserData.findOne(securityQueryWrapper({ property_sheet_queue_ids: request._id }, userId))
  },
  findOneByCuzkPlatId(cuzkPlatId: string | number, user: { _id: string }) {
    // Stored extracts hold texts, so a number would match nothing. Either place is enough: the
    // parcel as listed on a sheet, or in its own extract.
    const id = String(cuzkPlatId)
    const parcel = [`${SHEET}.POZEMKY.PARCELA.PAR_IDENT.parcela.tel_id`, `${PARCEL}.PARCELNI_CISLO.parcela.tel_id`]
    return thePlatUserData.findOne(securityQueryWrapper({ $or: parcel.map(path => ({ [path]: id })) }, user._id))
  },

  /** Stores what a sheet says with every parcel on it. Other cadastral areas have a sheet of the same number. */
  updateAllByPropertySheetId(
    fields: Record<string, unknown>,
    propertySheetId: string | number,
    user: { _id: string },
    cadastralAreaCode: string | number,
  ): void {
    const [number, area] = [String(propertySheetId), String(cadastralAreaCode)]
    // Number and area have to match in the same branch. The first finds records by the sheet
    // stored with them, the second by the sheet number in the parcel's extract, so a parcel whose
    // sheet wasn't stored yet is reached too.
    const onSheet = {
      $or: [
        { [SHEET_NUMBER]: number, [SHEET_AREA]: area },
        { [`${PARCEL}.VLASTNICTVI.LV.cislo_tel`]: number, 'plat_detail_data.KATASTR.KATUZE.kod': area },
      ],
    }
    // Without `multi` only one of the sheet's parcels would be updated.
    thePlatUserData.update(securityQueryWrapper(onSheet, user._id), { $set: fields }, { multi: true })
  },
  // One request may stand with several records, hence `multi`. Watching of the property sheet goes
  // on.
  disablePlatDetailCheckChangesByQueue(request: { _id: string }): void {
    const change = { $set: { check_plat_detail_changes: false } }
    thePlatUserData.update({ plat_detail_queue_ids: request._id }, change, { multi: true })
  },
  disablePropertySheetCheckChangesByQueue(request: { _id: string }): void {
    const change = { $set: { check_property_sheet_changes: false } }
    thePlatUserData.update({ property_sheet_queue_ids: request._id }, change, { multi: true })
  },
})

/**
 * With findOne this picks the record created last.
 */
const newest = { sort: { created: -1 } } as const

export const Queue = Object.assign(theQueue, {
  findAllByState(state: State) {
    return theQueue.find({ state }).fetch()
  },

  /** The newest of the others. */
  getLastByTypeAndIds(
    item: { _id: string },
    type: string,
    ids: readonly string[],
    automatic = true,
    states: readonly State[] = [QueueState.DONE, QueueState.CANCEL],
    userId?: string,
  ) {
    // The item is taken out of the ids, or it could be found as its own predecessor. If no others
    // remain, nothing matches.
    const others = {
      _id: { $in: ids.filter(id => id !== item._id) },
      'data.orv_type': type,
      state: { $in: [...states] },
    }
    // False lifts the condition; it doesn't ask for requests that were approved by hand.
    const asked = automatic ? { ...others, automatic_approvement: true } : others
    return theQueue.findOne(securityQueryWrapper(asked, userId), newest)
  },
  getLastDoneByType(type: string, userId: string | undefined) {
    return theQueue.findOne(securityQueryWrapper({ 'data.orv_type': type, state: QueueState.DONE }, userId), newest)
  },
})
