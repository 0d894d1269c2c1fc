/*
 * Starts a test server on a throwaway data folder, fills the sample farm and calls the registered
 * methods and publications with made-up arguments, which valueFor builds from the declared fields.
 * Reading is caught by searching the answers for words that only the farm's documents hold,
 * writing by comparing snapshots of those documents from before and after. The server, its
 * documents and the signed-in clients are shared by the tests, so whatever one test stores is
 * still there for the next. The tables of exceptions are part of the checks: some are compared
 * exactly with what was found, others take names out of a sweep.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type AnyField, collections, type Document, methods, publications, Users } from '../../platform/data.ts'
import { VIEW } from '../../platform/rights/permissions.ts'
import { fillSampleFarm, samplePerson, sampleSignIn, settings } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { loadAreas } from './areas.ts'

// Every method and publication is tried by people who must not get at the sample farm: its neighbour, a visitor and a
// colleague without rights. What an area adds is covered from its first day on.

/** Who has not signed in may call these, and they may write no more than is said here. */
const OPEN: Record<string, string> = {
  createUser: 'a new account with a farm of its own',
  login: 'a login token',
  logout: 'nothing but the end of the own token',
  forgotPassword: 'a token that is mailed to the account itself',
  Orv_SupportApi_SubmitRequest: 'a message to the support',
  addressOfLink: 'nothing',
  Orvana_User_ReadPasswordLink: 'nothing',
  resetPassword: 'the password of whoever holds the mailed token',
  // whatever the widget of a sensor shows, once its owner has published it
  Orvana_Mqtt_GetLastSensorData: 'nothing',
  Orvana_PredictionsSettings_GetHidden: 'nothing',
  Orvana_PredictionsSettings_GetSettings: 'nothing',
  Orvana_WidgetApi_GetLastAggregatedSensorDataByWidgetId: 'nothing',
  Orvana_WidgetApi_GetPredictionsDataByWidgetId: 'nothing',
  Orvana_WidgetApi_GetSensorDataByWidgetId: 'nothing',
  Orvana_Widget_GetSettingsById: 'nothing',
}
/**
 * The visitor test compares the keys of this table and of OPEN with all that did not answer 601. A
 * name too many fails just as a missing one does. The texts are only printed.
 */
const OPEN_PUBLICATIONS: Record<string, string> = {
  me: 'the own user document',
  Orvana_Fields_All_Geometry: 'the outline of the field whose link somebody has',
  Orvana_PredictionsAggregated_Selected: 'the predictions that a published widget shows',
}

/** Ends the very session that tries it, or gives back what that has just stored. */
const LEFT_OUT = new Set(['logout', 'Orvana_Sensors2Settings_GetSettings'])

/**
 * Set while the module loads, so the folder is known before beforeAll starts the server.
 */
const folder = mkdtempSync(join(tmpdir(), 'orvana-'))
settings.dataDir = folder

/**
 * These are filled in beforeAll. A table given to test.each is evaluated earlier, while they are
 * still undefined, so they can only be used inside a test.
 */
let server: Awaited<ReturnType<typeof testServer>>
let neighbour: Client
let idle: Client
let looker: Client
let farm: string
let farmer: string

// The order matters: the farmer and his farm can only be looked up once the sample is filled, and
// the two colleagues need the farm's id because their roles are keyed by it.
beforeAll(async () => {
  await loadAreas()
  server = await testServer()
  await fillSampleFarm()
  farmer = samplePerson('farmer')
  farm = Users.findOne(farmer)!.companyId!
  neighbour = await server.connect()
  await neighbour.signIn('soused@orvana.example', sampleSignIn()!.password)
  idle = await server.person('brigadnik@orvana.example', { companyId: farm, roles: { [farm]: ['companyUser'] } })
  // The same role as the idle colleague has, plus every right listed in VIEW, so that what he gets
  // at beyond the other is due to those rights alone.
  const roles = { [farm]: ['companyUser', ...Object.values(VIEW)] }
  looker = await server.person('ucetni@orvana.example', { companyId: farm, roles })
}, 180_000)
// The server goes first, so that it no longer uses the folder when that is removed.
afterAll(async () => {
  await server.close()
  rmSync(folder, { recursive: true })
})

// a sensor may have several owners
const ofTheFarm = (document: Document, collection: string) =>
  [document.company_id].flat().includes(farm) ||
  [document.user_id].flat().includes(farmer) ||
  document.companyId === farm ||
  (collection === 'Orvana.Companies' && document._id === farm)

/** Everything the sample farm owns, as text. */
function holdings(): Map<string, string> {
  // Keys read "collection/id", and the tests split them at the slash again. The text is plain
  // JSON, so a document whose properties merely change their order counts as changed too.
  const held = new Map<string, string>()
  for (const collection of collections.values()) {
    if (collection.local) continue
    for (const document of collection.find().frozen())
      if (ofTheFarm(document, collection.name)) held.set(`${collection.name}/${document._id}`, JSON.stringify(document))
  }
  return held
}

/**
 * Takes each stretch of six or more characters between two quotes of the JSON text, property names
 * included. Of {"name":"Jan","title":"Pole u lesa"} only "Pole u lesa" is left. Short words would
 * match by chance. Without the null, an undefined result would give no text to search.
 */
const words = (value: unknown): string[] =>
  [...JSON.stringify(value ?? null).matchAll(/"((?:[^"\\]|\\.){6,})"/g)].map(([, word]) => word!)

/** Ids and names that only the farm's own documents have, each with one of these; a store card is named as its crop. */
function secretWords(held: Map<string, string>): Map<string, string> {
  // From each word to the key of a document that holds it, which is later named in the fault. If
  // several documents share a word, the last one stands.
  const secrets = new Map<string, string>()
  for (const [key, text] of held) {
    const { _id, name, title } = JSON.parse(text) as Document
    for (const word of words([_id, name, title])) secrets.set(word, key)
  }
  // A word that also stands in somebody else's document proves nothing when it turns up in an
  // answer, so it is taken out again, wherever in that document it stands.
  for (const collection of collections.values())
    for (const document of collection.local ? [] : collection.find().frozen())
      if (!ofTheFarm(document, collection.name)) for (const word of words(document)) secrets.delete(word)
  return secrets
}

/** A value that the field takes; texts are ids of the farm's own documents wherever the field lets them be. */
function valueFor(field: AnyField, id: string): unknown {
  // Listed values go before the kind of the field, since an id would be refused there.
  const { allowed, min, pattern, inner, shapes } = field.rules
  if (allowed?.length) return allowed[0]
  switch (field.kind) {
    case 'text':
      return pattern && !pattern.test(id) ? 'a@b.cz' : id
    case 'number':
    case 'whole':
      // The lower limit is kept: a min of 0 gives 1, a min of 2000 gives 2000.
      return typeof min === 'number' ? Math.max(min, 1) : 1
    case 'date':
      return new Date()
    case 'flag':
      return true
    case 'geometry':
      // Only the first allowed shape decides. The ring of the polygon ends in its first point, as
      // GeoJSON demands.
      return shapes?.[0] === 'Point'
        ? { type: 'Point', coordinates: [15.6, 49.4] }
        : {
            type: 'Polygon',
            coordinates: [
              [
                [15.6, 49.4],
                [15.61, 49.4],
                [15.61, 49.41],
                [15.6, 49.4],
              ],
            ],
          }
    case 'list':
      return [valueFor(inner!.$!, id)]
    case 'record':
      // Every member gets a value, those that might be left out as well, and all texts in it get
      // the same id.
      return Object.fromEntries(Object.entries(inner!).map(([name, member]) => [name, valueFor(member, id)]))
    case 'free':
      // Carries the farm and the farmer as owners. If a method stored the object as it is,
      // ofTheFarm would count the new document as the farm's, and the comparison of snapshots
      // would show it.
      return { _id: id, id, user_id: farmer, company_id: farm }
    case 'any':
      return id
  }
}

/** Rows in one list that a method takes. Whoever allows more tries first how long others wait for it. */
const MOST_ROWS = 2000
/**
 * Compared exactly: a method whose limit changes, or falls to MOST_ROWS or below, has to be
 * changed or taken out here too.
 */
const MORE_ROWS: Record<string, number> = {
  Cuzk_Plats_GetPlatsByCodes: 5000,
  Ekosoft_Ekosoft_TakeBackExported: 10_000,
  Orvana_CropPlan_FindOverlays: 20_000,
  Orvana_CustomObjects_CreateCustomObject: 10_000,
  Orvana_CustomObjects_UpdateCustomObject: 10_000,
  Orvana_Eagri_ImportEPH: 10_000,
  Orvana_Rentals_GetSameLeases: 3000,
  Orvana_Rentals_KeepTaxReturnDraft: 5000,
  Orvana_Rentals_SubmitRental: 3000,
  Orvana_Reports_MarkActivitiesAsExported: 10_000,
}

function mostRows({ kind, rules }: AnyField): number {
  const { inner = {}, max = 0 } = rules
  // A list of plain texts does not count by itself, nor does a list without a max. One of records
  // with max 3000 counts as 3000.
  const own = kind === 'list' && inner.$!.kind !== 'text' ? Number(max) : 0
  // Takes the largest list at any depth and does not multiply: 100 rows that each hold up to 3000
  // others give 3000.
  return Math.max(own, ...Object.values(inner).map(mostRows))
}

test('no method takes more rows than were tried', () => {
  // The 0 is for methods without arguments, for which Math.max would give -Infinity.
  const most = [...methods].map(([name, { args }]) => [name, Math.max(0, ...args.map(mostRows))] as const)
  expect(Object.fromEntries(most.filter(([, rows]) => rows > MOST_ROWS))).toEqual(MORE_ROWS)
})

// A JavaScript Date ends 8.64e15 milliseconds from 1970 on either side, which is in the year
// 275760 at the far end. These times lie on that edge or beyond it, where reckoning on gives an
// invalid date.
test.each([
  ['Orvana_Activities_GetCropsOfFields', { fieldIds: ['a'], fromDate: new Date(8.64e15), toDate: new Date(8.64e15) }],
  ['Orvana_FieldCrops_GetCropsCoverages', { season: 1e15 }],
  ['Orvana_FieldCrops_GetCropsCoverages', { validIn: new Date(-8.64e15) }],
  ['Orvana_CropPlan_OfSeason', ['a'], 275_761],
])('%s refuses a time that no calendar has', async (name, ...asked) => {
  expect(await settle(neighbour.call(name, ...asked))).toMatchObject({ error: 501 })
})

/**
 * Turns a refusal into a value, so that the sweeps go on after it. A failure without a code has an
 * undefined error, which the tests for 601 count as having got in.
 */
const settle = (call: Promise<unknown>) =>
  call.then(
    result => ({ result, error: undefined }),
    (error: { error?: unknown }) => ({ result: undefined, error: error.error }),
  )

test('a neighbour reads and changes nothing of the farm, whatever he calls with its ids', async () => {
  const before = holdings()
  // A Map keeps one id per collection, the last one seen, which limits the sweep to one call for
  // each method and collection.
  const ids = new Map([...before.keys()].map(key => key.split('/') as [string, string]))
  const names = [...methods.keys()].filter(name => !LEFT_OUT.has(name))
  // Has to be gathered before the first call: the neighbour's calls may store the farm's ids in
  // documents of his own, and such words would then no longer count as secret.
  const secrets = secretWords(before)
  const faults: string[] = []
  for (const name of names) {
    const { args } = methods.get(name)!
    // A method without arguments would do the same for every id, so it is called just once.
    for (const [collection, id] of args.length ? ids : ([['', '']] as const)) {
      const given = args.map(field => valueFor(field, id))
      const { result } = await settle(neighbour.call(name, ...given))
      // What the caller has sent himself tells him nothing new. The id that he gave may therefore
      // come back, but not the name of its document.
      const echoed = new Set(words(given))
      const leaked = words(result).find(word => secrets.has(word) && !echoed.has(word))
      if (leaked) faults.push(`${name} with an id of ${collection} tells of ${secrets.get(leaked)!}`)
    }
  }
  const after = holdings()
  // A document that was removed has no text afterwards and is reported as changed too. As the
  // snapshot is taken after all calls, the fault names the document and not the method.
  for (const [key, text] of before) if (after.get(key) !== text) faults.push(`${key} was changed`)
  for (const key of after.keys()) if (!before.has(key)) faults.push(`${key} was put into the farm`)
  expect([...new Set(faults)]).toEqual([])
}, 300_000)

test('a neighbour is sent nothing of the farm', async () => {
  const ids = [...new Map([...holdings().keys()].map(key => key.split('/') as [string, string])).values()]
  const seen = new Set<string>()
  let refused = 0
  for (const [name, { args }] of publications)
    for (const id of args.length ? ids : ['']) {
      const { result: end, error } = await settle(neighbour.follow(name, ...args.map(field => valueFor(field, id))))
      if (error === 429) refused++
      for (const [collection, documents] of neighbour.documents)
        for (const [_id, fields] of documents)
          if (ofTheFarm({ _id, ...fields }, collection)) seen.add(`${name}: ${collection}/${_id}`)
      // nobody may follow this many at once
      ;(end as (() => void) | undefined)?.()
    }
  // A subscription that was turned down for being one too many shows no documents and would look
  // like a pass, so not one may have been.
  expect(refused).toBe(0)
  expect([...seen]).toEqual([])
}, 60_000)

test('a visitor gets nowhere but where it is said', async () => {
  const visitor = await server.connect()
  const entered: string[] = []
  for (const [name, { args, refused }] of methods) {
    if (refused) continue
    const { error } = await settle(visitor.call(name, ...args.map(field => valueFor(field, 'x'.repeat(24)))))
    // Whatever is not a 601 counts as entered, other errors too. A method that stumbles over the
    // made-up values before it asks who is calling shows up here as well.
    if (error !== 601) entered.push(name)
  }
  expect(entered.sort()).toEqual(Object.keys(OPEN).sort())
  const followed: string[] = []
  for (const [name, { args }] of publications)
    if ((await settle(visitor.follow(name, ...args.map(field => valueFor(field, 'x'))))).error !== 601)
      followed.push(name)
  expect(followed.sort()).toEqual(Object.keys(OPEN_PUBLICATIONS).sort())
  console.log('Open to visitors, and what they may write:', OPEN, OPEN_PUBLICATIONS)
}, 60_000)

test('a colleague without rights is refused whatever takes a permission', async () => {
  const entered: string[] = []
  for (const [name, { args, may, refused }] of methods) {
    // A function decides by the call itself, and the two words let this colleague in, so none of
    // them has to end in a 601. Whatever else stands in `may` must.
    if (refused || typeof may === 'function' || may === 'everyone' || may === 'signedIn') continue
    const { error } = await settle(idle.call(name, ...args.map(field => valueFor(field, 'x'.repeat(24)))))
    if (error !== 601) entered.push(name)
  }
  expect(entered).toEqual([])
}, 60_000)

/** Whoever may see these may add to them, or they note what somebody has looked at. */
const OF_LOOKERS = new Set([
  'Kelmora.Reports.CropsReportCsv',
  'Orvana.Dynacrop.Orders',
  'Orvana.EagriExportList',
  'Orvana.NoteComments',
  'Orvana.PayrollDoubts',
  'Orvana.PayrollLines',
  'Orvana.Vultus.Imagery',
  'Orvana.Widget',
])

test('a colleague who may only look changes nothing but his own settings', async () => {
  const before = holdings()
  const ids = new Map([...before.keys()].map(key => key.split('/') as [string, string]))
  // Of the rights given as a string only those ending in ".view" get through to the calls. Where
  // `may` is a function the method is tried too, since only the call shows what it decides.
  for (const [name, { args, may, byReader }] of methods) {
    // others are refused whoever lacks the right, readers can't write, and the cadastre's office takes its time
    if (
      LEFT_OUT.has(name) ||
      byReader ||
      name.startsWith('Cuzk_Plats_') ||
      (typeof may === 'string' && !may.endsWith('.view'))
    )
      continue
    // The values are asked for anew for each method, because an iterator can be walked only once.
    // What the calls answer is dropped; only what they have stored counts here.
    for (const id of args.length ? ids.values() : [''])
      await settle(looker.call(name, ...args.map(field => valueFor(field, id))))
  }
  const after = holdings()
  // Keys of both snapshots are needed: a new document is missing in the first, a removed one in
  // the second, and either differs from undefined.
  const changed = [...new Set([...before.keys(), ...after.keys()])].filter(key => before.get(key) !== after.get(key))
  // His user document carries the farm's id and so is among the holdings. For the others the
  // collection, the part before the slash, decides.
  const isHis = (key: string) => key === `users/${looker.userId}` || OF_LOOKERS.has(key.split('/')[0]!)
  expect(changed.filter(key => !isHis(key))).toEqual([])
}, 300_000)
