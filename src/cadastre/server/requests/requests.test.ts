/*
 * Runs the ordering of extracts from end to end: clients call the server's methods, the worker
 * carries the queue on, and a sample office answers in place of the real one, noting in
 * SampleReports what has been paid. Server, clients and parcel are set up once; requests, parcel
 * records and reports are emptied before each test, while users keep the roles and settings that
 * earlier tests gave them. A test moves on by waiting with reached until the listed requests stand
 * in the expected states. Whichever test swaps the office must put a plain one back, since
 * theOffice is shared.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import '../../../accounts/server/index.ts'
import '../../../core/server/index.ts'
import { Users } from '../../../accounts/data/users.ts'
import { addDays } from '../../../core/data/dates.ts'
import { addTexts } from '../../../platform/data.ts'
import { asUser, startJobs, stopJobs, transact } from '../../../platform/server.ts'
import { type Client, testServer, turnsDuring } from '../../../platform/testing.ts'
import { cuzkData } from '../../data/cuzkData.ts'
import type { Extract } from '../../data/extracts.ts'
import { OrdersApi } from '../../data/ordersApi.ts'
import { PlatUserData, type PlatUserRecord } from '../../data/platUserData.ts'
import { SamplePlats } from '../../data/plats.ts'
import type { ListedPlat } from '../../data/parcelLists.ts'
import { Queue, type QueuedItem } from '../../data/queue.ts'
import { QueueState } from '../../data/tables/queueStates.ts'
import texts from '../../texts/cs.json' with { type: 'json' }
import '../index.ts'
import { parcelDocument, sheetDocument } from '../sample/documents.ts'
import { SampleReports, sampleOffice } from '../sample/office.ts'
import { type SampleParcel, sampleRegister } from '../sample/register.ts'
import { checkChanges } from './changes.ts'
import { theOffice } from './connection.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
/**
 * Of the same farm, with the right to view and no other, to show what buying needs beyond that.
 */
let eva: Client
/**
 * Set up without the company of the others, to show what a stranger doesn't get.
 */
let karel: Client
/** On a sheet of a family, beside others. */
let parcel: SampleParcel

/**
 * The followed list holds at most 20 requests, and requests() reads from it; counts that must be
 * exact on the server go through Queue.
 */
const page = { page: 1, itemsPerPage: 20, sortBy: ['created'], sortDesc: [true] }
const requests = () => jana.all('Orvana.Cuzk.Queue') as unknown as QueuedItem[]
/**
 * The length is tested because every() is true of an empty list, which would let a test go on
 * before its request has arrived. It also passes at once if the states fit already, so a new step
 * needs a state that the old ones don't have.
 */
const reached = (...states: number[]) =>
  jana.until(() => requests().every(({ state }) => states.includes(state)) && !!requests().length)
/**
 * A function, since parcel has no value until beforeAll has run.
 */
const bySheet = () => ({ cadastral_area_code: '643205', ids: [parcel.sheet.number] })
const download = (asked: object, who = jana) => who.call('Cuzk_Plats_DownloadPropertySheet', asked)

beforeAll(async () => {
  addTexts('cs', texts)
  theOffice.use(sampleOffice(0))
  server = await testServer()
  transact(() => sampleRegister().parcels.forEach(({ plat }) => SamplePlats.direct.insert(plat)))
  // With at least four parcels on the sheet, a test can watch two and still find others that
  // nobody watches.
  parcel = sampleRegister().parcels.find(({ use, sheet }) => use === 'field' && sheet.parcels.length > 3)!
  jana = await server.person('jana@farma.cz')
  const companyId = Users.findOne(jana.userId)!.companyId!
  eva = await server.person('eva@farma.cz', { companyId, roles: { [companyId]: ['real_estates.view'] } })
  karel = await server.person('karel@statek.cz')
  await jana.follow('Orvana_Cuzk_QueueAll', page)
})
afterAll(() => server.close())
beforeEach(async () => {
  for (const each of [Queue, PlatUserData, SampleReports]) each.remove({})
  // The client's list lags behind the server. Without this wait, reached could be satisfied by
  // requests of the test before.
  await jana.until(() => !requests().length)
})

test('others have their turn while very many sheets are asked for', async () => {
  // Distinct ids from 980 to 98199, all handed over in a single call.
  const cuzkIds = Array.from({ length: 200 }, (_, i) => `98${i}`)
  const asking = () => OrdersApi.downloadPropertySheet.call({ cuzkIds })
  expect(await turnsDuring(() => asUser(jana.userId, asking))).toBeGreaterThan(5)
})

test('a sheet is prepared, approved at its price, paid for once and kept with each of its parcels', async () => {
  await expect(download(bySheet(), eva)).rejects.toMatchObject({ error: 601 })
  // Two at the same moment and a third once the price is known: all three must end in one request.
  await Promise.all([download(bySheet()), download(bySheet())])
  await reached(QueueState.WAITING_FOR_APPROVED)
  await download(bySheet())
  const [request] = requests()
  expect(requests()).toHaveLength(1)
  expect(request).toMatchObject({ data: { cena: 100, nazev: `List vlastnictví ${parcel.sheet.number}, Horní Lhota` } })
  // Preparing a report costs nothing; the sample office marks it as paid when it is fetched.
  expect(SampleReports.findOne(request!.report_id)!.paid).toBeUndefined()

  for (const stranger of [eva, karel])
    await expect(stranger.call('Orvana_Cuzk_ApproveQueuedItem', request)).rejects.toBeTruthy()
  await jana.call('Orvana_Cuzk_ApproveQueuedItem', request)
  await reached(QueueState.DONE)
  await expect(jana.call('Orvana_Cuzk_CancelQueuedItem', request)).rejects.toMatchObject({ error: 409 })
  expect(requests()[0]).toMatchObject({ approved_by: 'jana', approved_by_id: jana.userId })
  expect(SampleReports.findOne(request!.report_id)!.paid).toBeInstanceOf(Date)

  const { items } = await eva.call<{ items: Extract[] }>('Cuzk_Data_GetPropertySheets', {
    propertySheetId: parcel.sheet.number,
  })
  // Compares a whole array, so it also proves that the sheet is kept once and not once for each
  // parcel.
  expect(items.map(sheet => cuzkData.getPlats({ property_sheet_data: sheet }).size)).toEqual([
    parcel.sheet.parcels.length,
  ])
  // The order named the sheet alone, yet the record of the parcel has to lead to the request.
  const known = await eva.call<PlatUserRecord>('Cuzk_Plats_GetPlatUserDataByPlat', { plat_id: parcel.plat._id })
  expect(known.property_sheet_queue_ids).toEqual([request!._id])
  expect(await jana.call('Cuzk_Data_GetData', { _id: request!._id })).toEqual({
    data: { VypisZKatastruNemovitosti: items[0] },
  })

  // For another farm the sheet looks as if it had never been bought: an empty list here, and 404
  // for the request itself.
  expect(await karel.call('Cuzk_Data_GetPropertySheets', { propertySheetId: parcel.sheet.number })).toEqual({
    items: [],
  })
  await expect(karel.call('Cuzk_Data_GetData', { _id: request!._id })).rejects.toMatchObject({ error: 404 })
})

test('what was agreed to beforehand is bought at once, and not again on that day', async () => {
  const { _id, cuzk_id_2 } = parcel.plat
  const asked = { _id, cuzk_id_2, automaticApprovement: true }
  await jana.call('Cuzk_Plats_DownloadPlatDetail', asked)
  await reached(QueueState.DONE)
  await jana.call('Cuzk_Plats_DownloadPlatDetail', asked)
  // One report in all: the second call didn't even have another prepared.
  expect(SampleReports.find().count()).toBe(1)
  const known = await jana.call<PlatUserRecord>('Cuzk_Plats_GetPlatUserDataByPlat', { plat_id: _id })
  expect(cuzkData.getPlatCodeFromPlatDetail(known.plat_detail_data)).toBe(parcel.plat.plat_code)
  // whoever asks for the price again may pay again
  await jana.call('Cuzk_Plats_DownloadPlatDetail', { _id, cuzk_id_2 })
  // DONE alone would satisfy this too; it is the count of two that proves the new request.
  await reached(QueueState.DONE, QueueState.WAITING_FOR_APPROVED)
  expect(Queue.find().count()).toBe(2)
})

test('a report whose delivery was cut off is fetched again after a restart, and paid for once', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue()
  const office = sampleOffice(0)
  const fetched: string[] = []
  theOffice.use({
    ...office,
    async fetch(account, reportId) {
      // The office delivers first and so has charged for the report; the first push returns 1 and
      // its delivery is lost, the second returns 2 and gets through. A plain Error isn't a
      // Failure, so the worker warns and lets the request rest instead of ending it.
      const delivered = await office.fetch(account, reportId)
      if (fetched.push(reportId) === 1) throw new Error('The line is broken')
      return delivered
    },
  })
  await download({ ...bySheet(), automaticApprovement: true })
  await jana.until(() => !!requests()[0]?.messages.length)
  // This state is what tells the worker later to fetch the report by its number and not to order
  // it anew.
  expect(requests()[0]).toMatchObject({ state: QueueState.PROCESSING_APPROVED, messages: [{ level: 'varovani' }] })
  const { paid } = SampleReports.findOne()!

  // Stands for the restart. The request is resting after its failure, and the worker's job clears
  // that before it looks for work.
  startJobs()
  await reached(QueueState.DONE)
  stopJobs()
  expect(fetched).toEqual([requests()[0]!.report_id, requests()[0]!.report_id])
  // One report with the same date of payment as before: the second fetch charged nothing.
  expect(SampleReports.find().fetch()).toMatchObject([{ paid }])
  theOffice.use(office)
  log.mockRestore()
})

test('whoever approves pays, also for what a colleague has asked for', async () => {
  const office = sampleOffice(0)
  const accounts: (string | undefined)[] = []
  theOffice.use({
    ...office,
    // Notes the account and then hands back what the office returns, by way of the comma operator.
    prepare: (account, ...asked) => (accounts.push(account.username), office.prepare(account, ...asked)),
    fetch: (account, report) => (accounts.push(`paid by ${account.username}`), office.fetch(account, report)),
  })
  const companyId = Users.findOne(jana.userId)!.companyId!
  const tom = await server.person('tom@farma.cz', { companyId, roles: { [companyId]: ['real_estate.edit'] } })
  // With user ids as user names, the list of accounts tells who was asked for. It also makes the
  // two accounts differ, so a report prepared with one can't be fetched with the other.
  for (const { userId } of [jana, tom]) Users.update(userId, { $set: { 'profile.cuzk.username': userId } })
  await download(bySheet(), tom)
  await reached(QueueState.WAITING_FOR_APPROVED)
  await jana.call('Orvana_Cuzk_ApproveQueuedItem', { _id: requests()[0]!._id })
  await reached(QueueState.DONE)
  // Prepared for the colleague who asked, prepared again for the one who approved, then fetched
  // and paid by the latter. The first report stays unpaid, which is why the next line counts the
  // paid ones.
  expect(accounts).toEqual([tom.userId, jana.userId, `paid by ${jana.userId}`])
  expect(SampleReports.find({ paid: { $ne: null } }).count()).toBe(1)
  theOffice.use(office)
})

test('one sheet by its number and by its id is one request', async () => {
  await Promise.all([download(bySheet()), download({ cuzkIds: [parcel.sheet.id] })])
  // The two are known to be the same once the office has told the id of the sheet; one of them is
  // then cancelled, and it doesn't matter which.
  await reached(QueueState.WAITING_FOR_APPROVED, QueueState.CANCEL)
  expect(requests().filter(({ state }) => state !== QueueState.CANCEL)).toHaveLength(1)
  // somebody has agreed to the price after all
  await download({ cuzkIds: [parcel.sheet.id], automaticApprovement: true })
  await reached(QueueState.DONE, QueueState.CANCEL)
  expect(SampleReports.find({ paid: { $ne: null } }).count()).toBe(1)
})

// The orders are functions because this table is built before beforeAll has chosen the parcel.
test.each([
  ['by its number', () => bySheet()],
  ['by its number, typed with zeros', () => ({ ...bySheet(), ids: [`0${parcel.sheet.number}`] })],
  ['by its id', () => ({ cuzkIds: [parcel.sheet.id] })],
])('a sheet that was bought today is not paid for again while somebody asks for its price %s', async (_, asked) => {
  await download({ cuzkIds: [parcel.sheet.id], automaticApprovement: true })
  await reached(QueueState.DONE)
  // First the price is asked for, then agreed to. The agreement must fall on the extract bought
  // before, not on the request that waits for approval.
  await download(asked())
  await download({ ...asked(), automaticApprovement: true })
  await reached(QueueState.DONE, QueueState.WAITING_FOR_APPROVED)
  expect(SampleReports.find({ paid: { $ne: null } }).count()).toBe(1)
  // whoever is asked for the price is told
  const waiting = requests().find(({ state }) => state === QueueState.WAITING_FOR_APPROVED)
  // Fails as well when no request is waiting, since undefined is no Date: the question about the
  // price has to stay open.
  expect(waiting?.same_bought).toBeInstanceOf(Date)
})

test('whoever agrees while the office prepares an extract pays for no second one', async () => {
  const office = sampleOffice(0)
  let release = () => {}
  // The executor runs at once, so release is the real one before anybody can call it.
  const held = new Promise<void>(resolve => (release = resolve))
  theOffice.use({
    ...office,
    async prepare(account, wanted, name) {
      // Holds back an order by number and lets one by id pass, so that the agreements below come
      // in while the first request is still unprepared.
      if ('number' in wanted) await held
      return office.prepare(account, wanted, name)
    },
  })
  await download(bySheet())
  await download({ ...bySheet(), automaticApprovement: true })
  // nobody can tell yet that this is the same
  await download({ cuzkIds: [parcel.sheet.id], automaticApprovement: true })
  release()
  // The twin is either cancelled or never carried further; whichever way it goes, one report may
  // be paid.
  await reached(QueueState.DONE, QueueState.CANCEL)
  expect(SampleReports.find({ paid: { $ne: null } }).count()).toBe(1)
  theOffice.use(office)
})

test('what the office refuses ends with its reason, and a cancelled request costs nothing', async () => {
  await download({ cadastral_area_code: '643205', ids: ['77777'] })
  await reached(QueueState.ERROR)
  // The whole list is compared: the reason is told once, in the words of the user's language.
  expect(requests()[0]!.messages).toEqual([{ level: 'chyba', message: 'Takový list vlastnictví v katastru není.' }])
  await expect(download({ cuzkIds: [] })).rejects.toMatchObject({ error: 400 })
  // the office would be asked for it
  await expect(download({ cadastral_area_code: '643205', ids: ['abc'] })).rejects.toMatchObject({ error: 501 })

  Queue.remove({})
  await download({ cuzkIds: [parcel.sheet.id] })
  await reached(QueueState.WAITING_FOR_APPROVED)
  // The report is already prepared here, so this shows that cancelling before approval leaves it
  // unpaid.
  await jana.call('Orvana_Cuzk_CancelQueuedItem', { _id: requests()[0]!._id })
  await reached(QueueState.CANCEL)
  expect(SampleReports.find({ paid: { $ne: null } }).count()).toBe(0)
})

test('a watched sheet is bought on its day, once for all its parcels, and says who owns them now', async () => {
  const { sheet } = parcel
  // The sheet as it was once, with another sole owner, so that the extract bought now shows a
  // change.
  const before = {
    ...sheet,
    rights: [{ name: 'Vlastnické právo', entitled: [{ subject: { id: '1', nazev: 'Obec Lhota' } }] }],
  }
  const now = new Date()
  const watched = { check_property_sheet_changes: true, property_sheet_changes_date: now }
  asUser(jana.userId, () => {
    // Two watched parcels on one sheet would give two purchases if requests weren't joined.
    for (const { plat } of sheet.parcels.slice(0, 2))
      PlatUserData.insert({ plat_id: plat._id, property_sheet_data: sheetDocument(before, now), ...watched })
  })
  await checkChanges(now)
  await reached(QueueState.DONE)
  // The same day again: nothing more may be ordered, which the count of one proves.
  await checkChanges(now)
  expect(Queue.find().fetch()).toHaveLength(1)
  expect(requests()[0]!.messages).toEqual([
    { level: 'informace', message: expect.stringMatching(/^Změna vlastníků: .+\. Dříve: Obec Lhota\.$/) as string },
  ])
  // The parcels that had no record before get one too, so the count is that of the whole sheet and
  // not two.
  expect(PlatUserData.find({ property_sheet_queue_ids: requests()[0]!._id }).count()).toBe(sheet.parcels.length)
  const [data] = PlatUserData.find().fetch()
  expect([...cuzkData.getOwners(data).keys()]).toEqual(sheet.rights[0]!.entitled.map(({ subject }) => subject.id))

  // those that were known before tell of it, also in the list
  const changed = PlatUserData.find({ owners_changed: { $ne: null } }).fetch()
  // Two, not all: the parcels without an earlier extract have nothing to compare the new owners
  // with.
  expect(changed.map(({ former_owners }) => former_owners)).toEqual(['Obec Lhota', 'Obec Lhota'])
  const { items } = await jana.call<{ items: ListedPlat[] }>('Cuzk_Plats_GetPlats', { ...page, checkChanges: true })
  expect(items.map(({ platUserData }) => platUserData?.owners_changed)).toEqual(
    changed.map(({ owners_changed }) => owners_changed),
  )
  // another extract that says the same is no other change
  const parcelId = changed[0]!.plat_id
  // The parcel's own extract still names the former owner. The fresh one differs from it, but
  // agrees with the sheet bought above, so the date of the change must stay.
  const detail = parcelDocument({ ...sheet.parcels[0]!, sheet: before })
  PlatUserData.update(changed[0]!._id, { $set: { plat_detail_data: detail } })
  await jana.call('Cuzk_Plats_DownloadPlatDetail', { _id: parcelId, automaticApprovement: true })
  await reached(QueueState.DONE)
  expect(PlatUserData.findOne(changed[0]!._id)).toMatchObject({ owners_changed: changed[0]!.owners_changed })
})

test('a yearly check is made up for once when the server was off on its day, unless it was watched only since', async () => {
  const now = new Date()
  const missed = addDays(now, -3)
  const [watched, since] = parcel.sheet.parcels
  // last_update is set by an update of its own after the insert, to place the start of the watch
  // in the past.
  const watch = (plat_id: string, last_update: Date) => {
    const checks = { check_plat_detail_changes: true, plat_detail_changes_date: missed }
    const _id = asUser(jana.userId, () => PlatUserData.insert({ plat_id, ...checks }))
    PlatUserData.update(_id, { $set: { last_update } })
  }
  // Watched 100 days ago, with its day three days ago: that day was missed. The other was last
  // changed yesterday, after the day had passed, so it has missed nothing.
  watch(watched!.plat._id, addDays(now, -100))
  watch(since!.plat._id, addDays(now, -1))
  await checkChanges(now)
  expect(requests()).toEqual([])
  // Without a second argument the check looks at the day itself and finds nothing; with 30 the day
  // three days back is still made up for.
  await checkChanges(now, 30)
  await reached(QueueState.DONE)
  await checkChanges(now, 30)
  expect(Queue.find().map(({ data }) => data.orv_type_id)).toEqual([watched!.plat.cuzk_id_2])
})

test('a watch whose payer may no longer pay is taken over as it stands', async () => {
  const companyId = Users.findOne(jana.userId)!.companyId!
  const ota = await server.person('ota@farma.cz', { companyId, roles: { [companyId]: ['real_estate.edit'] } })
  const plat_id = parcel.plat._id
  const watched = { check_property_sheet_changes: true, property_sheet_changes_date: new Date() }
  // another parcel of the same sheet, whose watch nobody takes over
  const other = parcel.sheet.parcels.find(({ plat }) => plat._id !== plat_id)!.plat._id
  // Both watches have the same payer, who is about to lose his right; the one left with him must
  // not keep the sheet from being bought.
  for (const id of [other, plat_id])
    await ota.call('Cuzk_PlatUserData_CreatePlatUserDataIfNotExists', { plat_id: id, ...watched })
  const record = await jana.call<PlatUserRecord>('Cuzk_Plats_GetPlatUserDataByPlat', { plat_id })
  const payer = () => PlatUserData.findOne(record._id)!.property_sheet_agreed_by
  const lost = () => jana.call('Orvana_Cuzk_GetLostPayers', { plat_id })

  // Saving the record of somebody who may still pay changes no payer.
  await jana.call('Cuzk_PlatUserData_SavePlatUserData', record)
  expect([payer(), await lost()]).toEqual([ota.userId, []])
  Users.update(ota.userId, { $set: { [`roles.${companyId}`]: [] } })
  expect(await lost()).toEqual(['ota'])
  await checkChanges()
  await reached(QueueState.ERROR)
  // The same record as before, saved unchanged: what differs is that its payer has lost the right,
  // and so whoever saves it takes his place.
  await jana.call('Cuzk_PlatUserData_SavePlatUserData', record)
  expect([payer(), await lost()]).toEqual([jana.userId, []])
  // what was missed meanwhile is bought on the next day
  await checkChanges(addDays(new Date(), 1))
  // This is asked of every listed request, so the one that ended in ERROR must not be left
  // standing either.
  await reached(QueueState.DONE)
})

test('what is watched is all that a client changes of what the farm keeps', async () => {
  const plat_id = parcel.plat._id
  await jana.call('Cuzk_PlatUserData_CreatePlatUserDataIfNotExists', {
    plat_id,
    plat_detail_data: null,
    property_sheet_data: null,
  })
  // Read before the purchase, so this copy has no sheet in it; saving it later must not wipe out
  // what was bought meanwhile.
  const opened = await jana.call<PlatUserRecord>('Cuzk_Plats_GetPlatUserDataByPlat', { plat_id })
  await download({ ...bySheet(), automaticApprovement: true })
  await reached(QueueState.DONE)
  // A foreign company and stale extracts beside the two fields of the watch, which are all that
  // may be taken over.
  const changed = {
    ...opened,
    company_id: 'x',
    check_property_sheet_changes: true,
    property_sheet_changes_date: new Date(),
  }
  for (const stranger of [eva, karel])
    await expect(stranger.call('Cuzk_PlatUserData_SavePlatUserData', changed)).rejects.toBeTruthy()
  await jana.call('Cuzk_PlatUserData_SavePlatUserData', changed)
  // The record exists by now, so this call must leave it as it is.
  await jana.call('Cuzk_PlatUserData_CreatePlatUserDataIfNotExists', { plat_id })
  const kept = await jana.call<PlatUserRecord>('Cuzk_Plats_GetPlatUserDataByPlat', { plat_id })
  expect(kept).toMatchObject({ company_id: opened.company_id, check_property_sheet_changes: true })
  expect(cuzkData.getPropertySheetId(kept)).toBe(parcel.sheet.number)
})

test('the office finds a parcel by its number, and the sheet it stands on', async () => {
  // The right to view is enough for these questions, as nothing is bought.
  const { plat, stem, part, sheet } = parcel
  const asked = { cadastralAreaCode: plat.cadastral_area_code, tribalNumber: stem, subdivision: part ?? '' }
  const found = await eva.call<object[]>('Cuzk_Plats_FindPlatInCuzk', asked)
  expect(found).toContainEqual({
    Parcela: {
      druhCislovaniPar: 2,
      kmenoveCislo: Number(stem),
      ...(part && { poddeleniCisla: Number(part) }),
      lvId: sheet.id,
    },
  })
  expect(await eva.call('Cuzk_Plats_GetPropertySheetCuzkId', { id: plat.cuzk_id_2 })).toBe(sheet.id)
  // An id that the register doesn't know gives an empty text, not an error.
  expect(await eva.call('Cuzk_Plats_GetPropertySheetCuzkId', { id: '1' })).toBe('')
})
