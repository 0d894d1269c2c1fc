/*
 * Clients of a test server follow lists of one collection while it is written to, and what their
 * pages hold is compared with what the store gives. The queries in `lists` serve both sides: they
 * are published to the clients, and `seen` runs them again for the expected result. Random steps
 * drive the first two tests, which empty the collection after each run; the later three play out
 * fixed cases, each in a company of its own, as all share one server. Before a comparison an empty
 * method is called, because its answer comes behind what was sent earlier.
 */
import * as fc from 'fast-check'
import { setImmediate as turn } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { collection, type Document, method, publication, record, text, whole } from '../../data.ts'
import type { Caller } from '../../rights/caller.ts'
import { asUser, publish, transact } from '../../server.ts'
import { testServer, turnsDuring } from '../../testing.ts'
import { isTelling, whenTold } from './live.ts'

const Sacks = collection(
  'Test.Sacks',
  record({ _id: text().optional(), company_id: text(), user_id: text().optional(), crop: text(), kilos: whole() }),
  { indexes: ['company_id,kilos', 'user_id,kilos'] },
)
/**
 * The two pages adjoin: with kilos 9 to 4, Heaviest shows 9, 8, 7 and Next shows 6, 5. Removing
 * the 9 must move the 6 over to Heaviest and bring the 4 onto Next.
 */
const lists = {
  Test_Sacks_All: () => Sacks.find(),
  Test_Sacks_Wheat: () => Sacks.find({ crop: 'wheat' }, { fields: { crop: 1 } }),
  Test_Sacks_Heaviest: () => Sacks.find({}, { sort: { kilos: -1 }, limit: 3, fields: { kilos: 1 } }),
  Test_Sacks_Next: () => Sacks.find({}, { sort: { kilos: -1 }, skip: 3, limit: 2 }),
}
type List = keyof typeof lists
const names = Object.keys(lists) as List[]
for (const name of names) publish(publication(name, { may: 'signedIn' }), lists[name])
method('Test_Sacks_Nothing', { args: [], may: 'signedIn', run: () => {} })
method('Test_Sacks_Sow', {
  args: [whole()],
  may: 'signedIn',
  run(count) {
    // All inserts belong to one call, so a count of 200 is told as one large commit. A count of 0
    // writes nothing.
    for (let kilos = 0; kilos < count; kilos++) Sacks.insert({ company_id: 'sowing', crop: 'rye', kilos })
  },
})

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

/** What somebody has to see who follows these lists. */
function seen(followed: Iterable<List>, company: string): Document[] {
  const shown = new Map<string, Document>()
  for (const name of followed) {
    const { selector, options } = lists[name]()
    // The company is added after the selector, as a client is expected to see only his own. Fields
    // of several lists are merged: a sack on Wheat and Heaviest gives `_id`, crop and kilos,
    // though neither list shows both.
    for (const document of Sacks.find({ ...selector, company_id: company }, options).fetch())
      shown.set(document._id, { ...shown.get(document._id), ...document })
  }
  return [...shown.values()]
}
const sorted = (documents: readonly object[]) => (documents as Document[]).toSorted((a, b) => (a._id < b._id ? -1 : 1))

const nameOf = (n: number) => `sack${n}`
/**
 * Only eight ids, so that steps keep hitting the same documents and updates and removals occur as
 * well as inserts.
 */
const id = fc.nat(7).map(nameOf)
const sack = fc.record({ crop: fc.constantFrom('wheat', 'rye'), kilos: fc.nat(9), farm: fc.nat(4) })
const write = fc.tuple(id, fc.option(sack, { freq: 2 }))
const atLeastOne = { minLength: 1, maxLength: 3 }
const step = fc.oneof(
  // several calls in one commit, and several writes in one call
  { weight: 6, arbitrary: fc.array(fc.array(write, atLeastOne), atLeastOne) },
  { weight: 1, arbitrary: fc.constantFrom(...names) },
)

/**
 * Null removes the sack. Otherwise it is updated, or inserted if the update found none; a changed
 * `farm` can thus move an existing sack to the other company, and it has to vanish from the page.
 */
function put([_id, given]: [string, { crop: string; kilos: number; farm: number } | null]): void {
  if (!given) return void Sacks.remove(_id)
  const { crop, kilos, farm } = given
  // one in five goes to the neighbour
  const fields = { crop, kilos, company_id: farm ? 'farm' : 'neighbour' }
  if (!Sacks.update(_id, { $set: fields })) Sacks.insert({ _id, ...fields })
}

test('whatever is written and followed, in whatever order, the page shows what the store has', async () => {
  const jana = await server.person('jana@farm.cz', { companyId: 'farm', roles: {} })
  await fc.assert(
    fc.asyncProperty(fc.subarray(names), fc.array(step, { minLength: 1, maxLength: 15 }), async (first, steps) => {
      const followed = new Map<List, () => void>()
      for (const each of [...first, ...steps]) {
        if (typeof each === 'string') {
          // A list's name works as a switch: it ends the list if it is followed and follows it if
          // not.
          const end = followed.get(each)
          if (end) end()
          else followed.set(each, await jana.follow(each))
          if (end) followed.delete(each)
        } else for (const call of each) transact(() => call.forEach(put))
        await turn()
        await jana.call('Test_Sacks_Nothing')
        expect(sorted(jana.all('Test.Sacks'))).toEqual(sorted(seen(followed.keys(), 'farm')))
      }
      for (const end of followed.values()) end()
      // The server and the person outlive a run, so leftovers would be on the next run's pages.
      Sacks.remove({})
    }),
    { numRuns: 200 },
  )
})

/**
 * Position n becomes the id `sack${n}`, so a harvest covers sack0 to at least sack21 and overlaps
 * the eight ids of single changes.
 */
const harvest = fc.record({ harvest: fc.array(fc.option(sack, { freq: 3 }), { minLength: 22, maxLength: 30 }) })
const change = fc.tuple(id, sack).map(write => ({ write }))
const other = fc.constantFrom('look', 'leave', 'clear')

test('those who follow end with what the store has, also while very many changes are told and others are served', async () => {
  const petr = await server.person('petr@zne.cz')
  const { token } = await server.person('jana@zne.cz', { companyId: 'farm', roles: {} })
  // Resolves once the line of changes made by petr is empty, at once if there is none. The cast
  // suffices because only `userId` is read.
  const told = () => new Promise<void>(done => whenTold({ userId: petr.userId } as Caller, done))
  const clear = () => asUser(petr.userId, () => Sacks.remove({}))
  let pieces = 0
  const law = fc.asyncProperty(
    fc.array(fc.oneof(harvest, harvest, change, fc.constantFrom(...names), other), { minLength: 3, maxLength: 12 }),
    async steps => {
      const jana = await server.connect()
      await jana.call('login', { resume: token })
      // Promises are kept, not awaited, so that later steps run while a list is still being
      // answered.
      const followed = new Map<List, Promise<() => void>>()
      // The added look makes every run end with a comparison, whatever steps were drawn.
      for (const each of [...steps, 'look']) {
        if (each === 'look') {
          await told()
          await Promise.all(followed.values())
          await jana.call('Test_Sacks_Nothing')
          expect(sorted(jana.all('Test.Sacks'))).toEqual(sorted(seen(followed.keys(), 'farm')))
        } else if (each === 'leave') {
          for (const end of followed.values()) (await end)()
          followed.clear()
        } else if (each === 'clear') clear()
        else if (typeof each === 'string') {
          const list = each as List
          const end = followed.get(list)
          if (end) (await end)()
          // `delete` gives false if the list was not followed, and only then is it followed.
          if (!followed.delete(list)) followed.set(list, jana.follow(list))
        } else if ('write' in each) transact(() => put(each.write))
        else asUser(petr.userId, () => transact(() => each.harvest.forEach((given, n) => put([nameOf(n), given]))))
        await turn()
        if (isTelling({ userId: petr.userId } as Caller)) pieces++
      }
      jana.close()
      clear()
      // Without this wait, telling from this run could reach into the next.
      await told()
    },
  )
  await turnsDuring(() => fc.assert(law, { numRuns: 300 }))
  // Counts the steps after which petr's changes were still being told. Without such moments the
  // law would hold without having tried any interleaving.
  expect(pieces).toBeGreaterThan(10)
})

test('whoever changes very many is answered once his page shows them', async () => {
  const jana = await server.person('jana@setba.cz', { companyId: 'sowing', roles: {} })
  await jana.follow('Test_Sacks_All')
  await turnsDuring(() => jana.call('Test_Sacks_Sow', 200))
  // Nothing is awaited after the call: its answer alone must mean that all 200 are there.
  expect(jana.all('Test.Sacks')).toHaveLength(200)
})

test('whoever leaves a list while very many changes of its commit are told keeps nothing of it', async () => {
  const person = (name: string) => server.person(`${name}@odchod.cz`, { companyId: 'leaving', roles: {} })
  const [petr, jana] = [await person('petr'), await person('jana')]
  const sow = (kilos: number) => Sacks.insert({ company_id: 'leaving', crop: 'rye', kilos })
  await turnsDuring(async () => {
    // Kilos 1, 2 and 3 just fill Heaviest, so removing the first leaves a gap and the 400 heavier
    // ones then push out the rest.
    const [first] = transact(() => [1, 2, 3].map(sow))
    await turn()
    const leave = await jana.follow('Test_Sacks_Heaviest')
    transact(() => void Sacks.remove(first!))
    asUser(petr.userId, () => transact(() => void Array.from({ length: 400 }, (_, i) => sow(10 + i))))
    // No await since the commits, so the list is left before their telling can have ended.
    leave()
    for (let i = 0; i < 200; i++) await turn()
    await jana.call('Test_Sacks_Nothing')
  })
  expect(jana.all(Sacks.name)).toEqual([])
})

test('a large answer lets others in between, and what changes meanwhile arrives as it is', async () => {
  const big = { companyId: 'big', roles: {} }
  const [jana, petr] = [await server.person('jana@big.cz', big), await server.person('petr@big.cz', big)]
  transact(() => {
    // About 30 million characters of crop in all, enough for the answer to be still under way
    // during the following steps.
    for (let i = 0; i < 5000; i++) Sacks.insert({ _id: `big${i}`, company_id: 'big', crop: 'x'.repeat(6000), kilos: i })
  })
  await turn()
  let arrived = false
  const all = jana.follow('Test_Sacks_All').then(() => (arrived = true))
  await jana.until(() => jana.all('Test.Sacks').length > 0)
  await petr.call('Test_Sacks_Nothing')
  expect(arrived).toBe(false)
  transact(() => {
    Sacks.update('big4999', { $set: { crop: 'late' } })
    Sacks.remove('big4998')
    Sacks.insert({ _id: 'new', company_id: 'big', crop: 'new', kilos: 0 })
  })
  // small ones don't wait for it
  await jana.follow('Test_Sacks_Heaviest')
  // Heaviest, now 4999, 4997 and 4996, was answered on the same connection while the large list
  // was still unfinished.
  expect(arrived).toBe(false)
  await all
  // others are still being told of the five thousand, and of what came after them
  await jana.until(() => jana.all('Test.Sacks').some(({ _id }) => _id === 'new'))
  // Heaviest is followed too but adds nothing to the expectation, since All already shows every
  // field.
  expect(sorted(jana.all('Test.Sacks'))).toEqual(sorted(seen(['Test_Sacks_All'], 'big')))
})
