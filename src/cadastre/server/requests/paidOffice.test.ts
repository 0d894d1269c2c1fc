import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import '../../../accounts/server/index.ts'
import { addTexts } from '../../../platform/data.ts'
import { asUser, settings, startJobs, stopJobs } from '../../../platform/server.ts'
import { type Client, testServer } from '../../../platform/testing.ts'
import { cuzkData } from '../../data/cuzkData.ts'
import { parcelCards, sheetCards } from '../../data/extractCards.ts'
import type { Extract } from '../../data/extracts.ts'
import { PlatUserData } from '../../data/platUserData.ts'
import { platId } from '../../data/plats.ts'
import { type Delivered, Queue, type QueuedItem } from '../../data/queue.ts'
import { QueueState } from '../../data/tables/queueStates.ts'
import { parcels, parcelXml, sheets, sheetXml } from '../../testing/land.ts'
import { account, cadastreStandIn, otherAccount, type StandIn } from '../../testing/standIn.ts'
import texts from '../../texts/cs.json' with { type: 'json' }
import '../index.ts'
import { checkChanges } from './changes.ts'
import { theOffice } from './connection.ts'
import { documentIn, paidOffice } from './paidOffice.ts'
import { askOffice } from './remoteAccess.ts'

let office: StandIn
let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
beforeAll(async () => {
  // The messages are matched below by their Czech wording, so the texts have to be there first.
  addTexts('cs', texts)
  office = await cadastreStandIn()
  settings.registers = 'real'
  settings.cadastre = { url: office.env.CADASTRE_URL, mapUrl: office.env.CADASTRE_MAP_URL }
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  // `requests` reads the client's own copy of the queue, which this subscription fills. It holds a
  // page of twenty, and the largest test orders six.
  await jana.follow('Orvana_Cuzk_QueueAll', { page: 1, itemsPerPage: 20, sortBy: ['created'], sortDesc: [true] })
})
afterAll(async () => {
  await server.close()
  await office.close()
})
beforeEach(() => {
  vi.spyOn(console, 'error').mockReturnValue()
  office.asked.length = office.charged.length = 0
  for (const each of [Queue, PlatUserData]) each.remove({})
})

const requests = () => jana.all('Orvana.Cuzk.Queue') as unknown as QueuedItem[]
/**
 * Without an argument it enters the right password, which is also how a test mends the account
 * after a wrong one.
 */
const signIn = (password = account.password) =>
  jana.call('Orvana_User_SaveCuzkCredentials', { username: account.username, password })
/**
 * It sends no `automaticApprovement`, so such a request stops at its price until somebody approves
 * it.
 */
const download = (number: number) =>
  jana.call('Cuzk_Plats_DownloadPropertySheet', { cadastral_area_code: '693936', ids: [String(number)] })
/** Minutes pass, with each of which the server goes on, until a request has come so far. */
const reached = (state: number) =>
  vi.waitFor(
    () => {
      startJobs()
      stopJobs()
      // One request in that state is enough; where all of them matter, the test checks them
      // itself.
      expect(requests().map(request => request.state)).toContain(state)
    },
    { timeout: 20_000 },
  )
/**
 * Only the last message of each request counts, so an earlier fault that has been overcome is not
 * taken for the present one.
 */
const told = (text: RegExp) =>
  jana.until(() => requests().some(({ messages }) => text.test(messages.at(-1)?.message ?? '')))

test('whoever has no account is told so, and what he has ordered goes on once he has entered it', async () => {
  await expect(jana.call('Cuzk_Plats_FindPlatInCuzk', { id: '1' })).rejects.toMatchObject({
    reason: 'cadastre.services.noAccount',
  })
  // Ordered without an account, the request isn't refused but waits: it is the same one that has a
  // price at the end of this test.
  await download(78)
  await told(/^Otevřete Můj účet/)
  await jana.call('Orvana_User_SaveCuzkCredentials', { username: account.username })
  await expect(jana.call('Cuzk_Plats_FindPlatInCuzk', { id: '1' })).rejects.toMatchObject({
    reason: 'cadastre.services.noPassword',
  })
  // With no pause between looks at an unfinished report. This office stays in use for the tests
  // that follow.
  theOffice.use(paidOffice(0))
  await signIn()
  await reached(QueueState.WAITING_FOR_APPROVED)
  expect(requests()[0]!.data.cena).toBe(100)
})

test('a sheet is charged once, whichever answer is lost on the way, and tells whose it is', async () => {
  // The answer with the report's number is lost, so nothing is written down and the next try
  // orders another report. That costs nothing, as only fetching is charged.
  office.loseAnswer('GenerujLVZjednodusene')
  await download(77)
  await told(/^Katastr neodpovídá/)
  await reached(QueueState.WAITING_FOR_APPROVED)
  expect(office.charged).toEqual([])
  // This time the loss comes at the fetch. The second try names the same report, hence two
  // questions and a single charge of 100.
  office.loseAnswer('VratSestavu')
  const [{ _id }] = requests() as [QueuedItem]
  await jana.call('Orvana_Cuzk_ApproveQueuedItem', { _id })
  await reached(QueueState.DONE)
  expect(office.charged).toEqual([100])
  expect(office.asked.filter(name => name === 'VratSestavu')).toHaveLength(2)

  const { items } = await jana.call<{ items: Extract[] }>('Cuzk_Data_GetPropertySheets', { propertySheetId: '77' })
  const [sheet] = items.map(property_sheet_data => ({ property_sheet_data }))
  expect([...cuzkData.getOwners(sheet).values()].map(owner => [cuzkData.getName(owner), owner.podil])).toEqual([
    ['Jan Vymyšlený', '1/2'],
    ['Kámen & spol.', '1/2'],
  ])
  const onSheet = parcels.filter(parcel => parcel.sheet === sheets[0])
  expect([...cuzkData.getPlats(sheet).keys()]).toEqual(onSheet.map(({ id }) => String(id)))
  // The order named no record of a parcel, yet the sheet is afterwards linked to one record for
  // each parcel that stands on it.
  expect(PlatUserData.find({ property_sheet_queue_ids: _id }).count()).toBe(onSheet.length)
})

test('a parcel and a sheet of the real form are told in full', async () => {
  const building = parcels.find(({ isBuilding }) => isBuilding)!
  // The record's id is the office's number filled up with zeros to 24 characters: a number of nine
  // digits gets fifteen of them.
  const _id = String(building.id).padStart(24, '0')
  await jana.call('Cuzk_Plats_DownloadPlatDetail', { _id, automaticApprovement: true })
  await jana.call('Cuzk_Plats_DownloadPropertySheet', {
    cuzkIds: [String(building.sheet.id)],
    automaticApprovement: true,
  })
  await jana.until(() => requests().filter(({ state }) => state === QueueState.DONE).length === 2)
  // The two may be charged in either order, so a sorted copy is compared. Sorting goes by text,
  // where "10" comes before "100" as well.
  expect([...office.charged].sort()).toEqual([10, 100])
  const data = await Promise.all(
    requests().map(request => jana.call<{ data: Delivered }>('Cuzk_Data_GetData', { _id: request._id })),
  )
  // Each document has only one of the two parts, and which one it is decides how its cards are
  // made.
  const cards = data.flatMap(({ data: { VypisZKatastruNemovitosti: sheet, InformaceOParcelach: parcel } }) =>
    sheet ? sheetCards(sheet) : parcelCards(parcel?.KATASTRY[0]),
  )
  // Several cards may share a title, such as those of owners; the name then picks the one that is
  // meant.
  const value = (title: string, label: string, name?: string) =>
    cards.find(card => card.title === title && (!name || card.name === name))?.facts.find(fact => fact.label === label)
      ?.value
  expect(value('parcel', 'id', 'st. 5')).toBe(String(building.id))
  expect(value('building', 'houseNumbers')).toBe('14')
  expect(value('land', 'use', 'st. 5')).toBe('rod.dům')
  expect(value('owner', 'relation', 'Karel Smyšlený')).toBe('Vlastnické právo')
  expect(value('owner', 'share', 'Karel Smyšlený')).toBe('1/1')
  expect(value('owner', 'personalId', 'Karel Smyšlený')).toBe('550505/0505')
  expect(value('owner', 'address', 'Karel Smyšlený')).toBe('č.p. 14, 38401 Mičovice')
})

test('a parcel is found by its number, without those of old records, and one may stand on no sheet', async () => {
  const find = (tribalNumber: string, subdivision?: string) =>
    jana.call('Cuzk_Plats_FindPlatInCuzk', { cadastralAreaCode: '693936', tribalNumber, subdivision })
  expect(await find('999', '1')).toEqual([
    { Parcela: { druhCislovaniPar: 2, kmenoveCislo: 999, poddeleniCisla: 1, lvId: String(sheets[0]!.id) } },
  ])
  // This parcel stands on no sheet, so `lvId` is left out of the answer altogether and is not an
  // empty text.
  expect(await find('5')).toEqual([{ Parcela: { druhCislovaniPar: 1, kmenoveCislo: 5 } }])
  // Parcels of another type than PKN are dropped, and what is left may be an empty list, which is
  // no failure.
  expect(await find('4')).toEqual([])
  // The office's 404 for the sheet becomes a failure for good, with its own message, and is not
  // taken for a fault of the line.
  await download(9999)
  await told(/^Takový list vlastnictví v katastru není/)
})

test('a wrong password is sent once, however much waits for it, and a stopped office is asked again', async () => {
  await signIn('jiné')
  await Promise.all([78, 79, 80, 81].map(download))
  // The length is checked too, since `every` is true of an empty list and would pass before the
  // requests have arrived.
  await jana.until(() => requests().length === 4 && requests().every(({ state }) => state === QueueState.ERROR))
  expect(requests()[0]!.messages[0]!.message).toMatch(/^Katastr odmítl jméno „FARMA“ nebo jeho heslo\. Opravte je/)
  // Four requests have failed, but only one question went out: the other three were refused
  // without the office being asked.
  expect(office.asked).toHaveLength(1)

  await signIn()
  office.stop(true)
  await download(82)
  await told(/^Katastr neodpovídá/)
  // A question asked directly fails at once with the code of `LATER`, while the queued request
  // waits and goes on when the office is back.
  await expect(jana.call('Cuzk_Plats_FindPlatInCuzk', { id: '1' })).rejects.toMatchObject({ error: 503 })
  office.stop(false)
  await reached(QueueState.WAITING_FOR_APPROVED)
})

test.each([
  ['agreed to beforehand', true],
  ['approved by hand', false],
])('one sheet by its number and by its id is charged once: %s', async (_, automaticApprovement) => {
  await signIn()
  const [, sheet] = sheets
  // Neither request can be recognised in the other when they are made: one knows only the sheet's
  // number, the other only its id. So both enter the queue, and the double has to be found later.
  const byNumber = { cadastral_area_code: '693936', ids: [String(sheet!.number)], automaticApprovement }
  const byId = { cuzkIds: [String(sheet!.id)], automaticApprovement }
  // the first answer is lost when it has been charged already
  office.loseAnswer('VratSestavu')
  await Promise.all([byNumber, byId].map(asked => jana.call('Cuzk_Plats_DownloadPropertySheet', asked)))
  if (!automaticApprovement) {
    await jana.until(() => requests().filter(({ state }) => state === QueueState.WAITING_FOR_APPROVED).length === 2)
    for (const { _id } of requests()) await jana.call('Orvana_Cuzk_ApproveQueuedItem', { _id })
  }
  await reached(QueueState.DONE)
  // One of the two ends as bought and the other is cancelled, with 100 charged in all.
  await reached(QueueState.CANCEL)
  expect(office.charged).toEqual([100])
})

test('a charged sheet is waited for, whatever happens to the account or the office, and is charged once', async () => {
  await signIn()
  await download(79)
  await reached(QueueState.WAITING_FOR_APPROVED)
  // From here the approved report doesn't come, though it may have been charged. The request must
  // therefore neither fail nor be replaced by a new one.
  office.loseReports(account.username)
  await jana.call('Orvana_Cuzk_ApproveQueuedItem', { _id: requests()[0]!._id })
  await told(/^Katastr neodpovídá/)
  await signIn('špatné')
  startJobs()
  stopJobs()
  await told(/^Katastr odmítl jméno .+ znovu ho neobjednávejte\.$/)
  // Ordering again finds the request that is still on its way, as its state is none of failed,
  // cancelled or done, so the list keeps its single entry.
  await download(79)
  expect(requests().map(({ state }) => state)).toEqual([QueueState.PROCESSING_APPROVED])
  office.loseReports()
  await signIn()
  await reached(QueueState.DONE)
  expect(office.charged).toEqual([100])
})

/** A minute passes, and the server goes on once. */
function minute() {
  // One round only, unlike `reached`, which begins new ones until the state has come.
  startJobs()
  stopJobs()
}
/**
 * The price is what the caller believes he agrees to. It is left out when not given, and then
 * nothing is compared.
 */
const approve = (price?: number) =>
  jana.call('Orvana_Cuzk_ApproveQueuedItem', { _id: requests()[0]!._id, ...(price !== undefined && { price }) })

test('a charged sheet stays with the account that has paid for it, whichever is entered meanwhile', async () => {
  await signIn()
  await download(84)
  await reached(QueueState.WAITING_FOR_APPROVED)
  office.loseReports(account.username)
  await approve()
  await told(/^Katastr neodpovídá/)
  // The report belongs to the first account, so the request stops with a message that names it,
  // and goes on only when that account is entered again.
  await jana.call('Orvana_User_SaveCuzkCredentials', otherAccount)
  minute()
  await told(/^Výpis je objednaný z účtu „FARMA“/)
  await download(84)
  expect(requests().map(({ state }) => state)).toEqual([QueueState.PROCESSING_APPROVED])
  office.loseReports()
  await signIn()
  await reached(QueueState.DONE)
  expect(office.charged).toEqual([100])
})

test('whoever enters another account before he agrees pays from that one', async () => {
  await signIn()
  await download(85)
  await reached(QueueState.WAITING_FOR_APPROVED)
  // Nothing has been charged yet, so the request isn't tied to the account under which its price
  // was found.
  await jana.call('Orvana_User_SaveCuzkCredentials', otherAccount)
  await approve()
  await reached(QueueState.DONE)
  expect(office.charged).toEqual([100])
  // The first account is put back, because later tests order without signing in.
  await signIn()
})

test.each([
  ['an account that may not buy', () => office.refuse('VratSestavu', 207), /kupovat nesmí/],
  ['a report that the office has given up', () => office.cancelReports(), /už tento výpis nemá/],
])('%s ends an approved request, so that it can be ordered anew', async (_, happen, reason) => {
  await download(87)
  await reached(QueueState.WAITING_FOR_APPROVED)
  // The trouble begins only after the price has come, so that it meets the fetch and not the
  // preparation.
  happen()
  await approve()
  await told(reason)
  expect(requests()[0]!.state).toBe(QueueState.ERROR)
  expect(office.charged).toEqual([])
})

test('nobody agrees to a price that he has not seen', async () => {
  await download(86)
  await reached(QueueState.WAITING_FOR_APPROVED)
  // The sheet costs 100, so consent to 50 is refused and the request goes on waiting, until 100 is
  // agreed to.
  await expect(approve(50)).rejects.toMatchObject({ reason: 'cadastre.requests.dearer' })
  expect(requests()[0]!.state).toBe(QueueState.WAITING_FOR_APPROVED)
  await approve(100)
  await reached(QueueState.DONE)
})

test('a wrong password is not sent again and again by itself, but at once when it was entered anew', async () => {
  const now = vi.spyOn(Date, 'now')
  const begin = Date.now()
  const question = { service: 'vyhledat', operation: 'najdiParcelu', fields: { parcelaId: '1' } } as const
  // Name and password stay the same and only `entered` differs, so it alone can tell that the
  // password was typed anew. Refusals are swallowed to let the loop go on.
  const ask = (entered: string) => askOffice({ username: 'JINA', password: 'x', entered }, question).catch(() => {})
  // Thirty tries, ten minutes apart, cover nearly five hours by the mocked clock; just two of them
  // reach the office.
  for (let minutes = 0; minutes < 300; minutes += 10) {
    now.mockReturnValue(begin + minutes * 60_000)
    await ask('first')
  }
  // two, as three would lock the account
  expect(office.asked).toHaveLength(2)
  await ask('second')
  expect(office.asked).toHaveLength(3)
  // `beforeEach` restores nothing, so without this the clock would stand still for the tests that
  // follow.
  now.mockRestore()
})

test('an extract of another sheet or parcel is kept as what it is, and somebody is told', async () => {
  const real = paidOffice(0)
  const [sheet, parcel] = [sheets[3]!, parcels[20]!]
  const isSheet = (id: string) => Queue.findOne({ report_id: id })!.data.orv_type === 'property_sheet'
  theOffice.use({
    ...real,
    // Ordering and prices stay real; only the document is exchanged for one of another sheet or
    // parcel than was asked for.
    fetch: (_, id) => Promise.resolve(documentIn(isSheet(id) ? sheetXml(sheet) : parcelXml(parcel))),
  })
  await jana.call('Cuzk_Plats_DownloadPropertySheet', { cuzkIds: [String(sheets[4]!.id)], automaticApprovement: true })
  const asked = platId(String(parcels[21]!.id))
  await jana.call('Cuzk_Plats_DownloadPlatDetail', { _id: asked, automaticApprovement: true })
  await jana.until(() => requests().filter(({ state }) => state === QueueState.DONE).length === 2)
  for (const { messages } of requests()) expect(messages.at(-1)?.message).toMatch(/^Katastr poslal jiný výpis/)
  // The parcel that was asked for stays without data, and the document goes to the parcel that it
  // describes.
  expect(PlatUserData.findOne({ plat_id: asked })?.plat_detail_data).toBeFalsy()
  expect(PlatUserData.findOne({ plat_id: platId(String(parcel.id)) })?.plat_detail_data).toBeTruthy()
  theOffice.use(real)
})

test('a watched parcel is followed to the sheet on which it stands now', async () => {
  const [before, now] = [sheets[5]!, sheets[6]!]
  const sold = parcels.find(({ sheet }) => sheet === now)!
  // Inserted in the client's name, so that the record is hers and its changes are looked for on
  // her account. It holds the former sheet, while the office has the parcel on another.
  asUser(jana.userId, () =>
    PlatUserData.insert({
      plat_id: platId(String(sold.id)),
      property_sheet_data: documentIn(sheetXml(before)).VypisZKatastruNemovitosti!,
      check_property_sheet_changes: true,
      property_sheet_changes_date: new Date(),
    }),
  )
  await checkChanges()
  await reached(QueueState.DONE)
  // A second check must find the new sheet already there: one request and one charge remain, and
  // the former sheet isn't ordered at all.
  await checkChanges()
  expect(requests().map(({ data }) => data.orv_type_id)).toEqual([String(now.id)])
  expect(office.charged).toEqual([100])
})

test('an office that hangs for one farm holds up neither its other work nor other farms', async () => {
  const office = paidOffice(0)
  const asked: string[] = []
  let release = () => {}
  // The function given to a promise runs at once, so `release` is the real one before anything can
  // wait for `held`.
  const held = new Promise<void>(resolve => (release = resolve))
  theOffice.use({
    ...office,
    async prepare(user, wanted, name) {
      if (user.username === account.username) {
        asked.push(name)
        await held
      }
      return office.prepare(user, wanted, name)
    },
    findParcels: () => held.then(() => []),
  })
  await signIn()
  await Promise.all([77, 78, 79, 80, 81, 82].map(download))
  // Not awaited here, as it hangs until `release`. The next call of the same client has to be
  // answered in the meantime.
  const found = jana.call('Cuzk_Plats_FindPlatInCuzk', { id: '1' })
  await jana.call('Orvana_User_GetCuzkCredentials')

  const petr = await server.person('petr@jina.cz')
  await petr.call('Orvana_User_SaveCuzkCredentials', { username: 'PETR', password: 'x' })
  await petr.call('Cuzk_Plats_DownloadPropertySheet', { cadastral_area_code: '693936', ids: ['83'] })
  // His request has come to its end, here a failure, while the first farm's is still held.
  await vi.waitFor(() => expect(Queue.findOne({ user_id: petr.userId })?.state).toBe(QueueState.ERROR))
  // Of the six requests only one has been handed to the office, since the others of that farm wait
  // their turn behind it.
  expect(asked).toHaveLength(1)
  release()
  expect(await found).toEqual([])
  await jana.until(() => requests().every(({ state }) => state === QueueState.WAITING_FOR_APPROVED))
  theOffice.use(office)
})
