/*
 * Runs one test server and loads it from many clients at once, to check that the others are still
 * answered and that each caller's share has an end. The usual course is to start the load without
 * waiting for it, await a quick call on another link, and then read a counter that shows how
 * little of the load was done by then. The tests share the server, its settings, the counters and
 * the thousand posts at places 0 to 999, so a test that changes settings or adds posts puts them
 * back for those that follow.
 */
import { syncBuiltinESMExports } from 'node:module'
import v8 from 'node:v8'
import WebSocket from 'ws'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { collection, currentCaller, list, method, publication, record, text, whole } from '../../data.ts'
import { answer, publish, renewPublication, settings, transact } from '../../server.ts'
import { type Client, testServer, turnsDuring } from '../../testing.ts'
import { decode, encode } from '../wire.ts'
import { clock } from './debts.ts'
import { readGrowth } from './growth.ts'
import { sessions } from './session.ts'
import { Viewer } from './viewer.ts'

const Gates = collection('Test.Gates', record({ _id: text().optional(), name: text() }))
// The query has an operator that doesn't exist, so the fault arises while the question is being
// answered, not when it is published. The test near the end expects error 500 from it.
publish(
  publication('Test_Gates_Broken', { may: 'everyone' }),
  () => Gates.find({ name: { $unheardOf: 1 } }),
  'as asked',
)
// Does no work of its own, so the time until its answer is the time that the caller waited for a
// turn. Most tests use it to measure that.
method('Test_Gates_Quick', { args: [], may: 'everyone', run: () => 'quick' })
const Posts = collection('Test.Posts', record({ _id: text().optional(), note: text(), place: whole() }))
/**
 * Counts how often `postsFrom` ran, for both publications that share it. The pages below don't go
 * through it, which is why their test watches `Posts.find` instead.
 */
let asked = 0
/** The text of each has to be read. */
const postsFrom = (from: number) => {
  asked++
  return Posts.find({ place: { $gte: from }, note: { $contains: 'x' } })
}
publish(publication('Test_Posts_From', { args: [whole()], may: 'everyone' }), postsFrom, 'as asked')
publish(publication('Test_Posts_Inside', { args: [whole()], may: 'signedIn' }), postsFrom, 'as asked')
// With the thousand posts in place, each `from` up to 997 gives the same three, 999, 998 and 997.
// Different arguments therefore make separate questions that share their documents.
publish(
  publication('Test_Posts_Page', { args: [whole()], may: 'signedIn' }),
  from => Posts.find({ place: { $gte: from }, note: { $contains: 'x' } }, { sort: { place: -1 }, limit: 3 }),
  'as asked',
)
let slowlyAsked = 0
/**
 * Keeps the thread busy instead of setting a timer: a timer would let others run meanwhile, and
 * the tests need work that really holds them up.
 */
const work = (milliseconds: number) => {
  const begun = performance.now()
  while (performance.now() - begun < milliseconds);
}
/**
 * Gives nothing back, so that its cost lies in the asking alone: 10 ms each time, with no
 * documents to compare or send.
 */
function askSlowly() {
  work(10)
  slowlyAsked++
  return []
}
const slowly = publication('Test_Posts_Slowly', { may: 'everyone' })
publish(slowly, askSlowly, 'as asked')
// Finds nothing whatever the names are, so what a subscription weighs here is its arguments.
publish(publication('Test_Gates_Named', { args: [list(text()).max(10_000)], may: 'everyone' }), () => [], 'as asked')
const writing = { args: [text()], may: 'signedIn' } as const
/**
 * Place -1000 lies below the lowest `from` that a test follows, -199. These posts turn up in none
 * of the followed lists, and can be counted and removed by their place alone.
 */
const write = (note: string) => Posts.insert({ note, place: -1000 })
method('Test_Posts_Write', { ...writing, run: write })
// The same body as in `Test_Posts_Write`, but given through `answer`, where a body may wait. The
// limits have to hold on both ways, so the tests run with either name.
answer(method('Test_Posts_Keep', { ...writing, on: 'server' }), write)
const listing = method('Test_Posts_List', { args: [whole()], may: 'signedIn', on: 'server' })
answer(listing, limit => Posts.find({ place: -1000 }, { limit }).fetch())
method('Test_Posts_Remove', {
  args: [list(text())],
  may: 'signedIn',
  run: ids => Posts.remove({ _id: { $in: ids } }),
})
const farms = { _id: text().optional(), company_id: text(), note: text().max(1_000_000) }
/** Kinds of which a farm has few, and more each year. */
const kinds = {
  Tools: collection('Test.Tools', record(farms)),
  Moves: collection('Test.Moves', record(farms), { grows: true }),
}
const note = text().max(1_000_000)
for (const [kind, of] of Object.entries(kinds)) {
  // The farm comes from the caller and not from the arguments, so each record counts towards the
  // farm of whoever adds it. The caller must be signed in with a `companyId`.
  const add = (note: string) => of.insert({ note, company_id: currentCaller().user!.companyId! })
  method(`Test_${kind}_Add`, { args: [note], may: 'signedIn', run: add })
  method(`Test_${kind}_Change`, {
    args: [text(), note],
    may: 'signedIn',
    run: (id, note) => of.change(id, { $set: { note } }),
  })
  method(`Test_${kind}_Remove`, { ...writing, run: id => of.remove(id) })
}
const leaf = 'x'.repeat(1_000_000)
method('Test_Gates_Leaf', { args: [], may: 'everyone', run: () => leaf })
/**
 * `now` is the number of long answers that were made but not yet written out to their last entry,
 * `most` the highest that it has been. A test that reads `most` has to set it back first.
 */
const unwritten = { now: 0, most: 0 }
let written = 0
/** Takes long to read and longer to write out. */
function longAnswer() {
  work(10)
  // Counts this answer before comparing, so that it is included in `most`.
  unwritten.most = Math.max(unwritten.most, ++unwritten.now)
  const entries = Array.from({ length: 50 }, (_, i) => ({
    // A getter runs when the entry is read for writing out, not when the answer is made. Making an
    // answer takes 10 ms, writing its 50 entries another 50 ms. Entry 49 is the last and takes the
    // answer off `unwritten.now`, which is right as long as each entry is read once and in order.
    get place() {
      work(1)
      written++
      if (i === 49) unwritten.now--
      return i
    },
  }))
  return { entries }
}
method('Test_Gates_Long', { args: [], may: 'everyone', run: longAnswer })
answer(method('Test_Gates_LongKept', { args: [], may: 'everyone', on: 'server' }), longAnswer)
/**
 * Does nothing until the slow method's body has started and put its own `resolve` here. Calling it
 * earlier would leave that call waiting for ever.
 */
let open = () => {}
const slow = method('Test_Gates_Slow', { args: [], may: 'everyone', on: 'server' })
answer(slow, () => new Promise<void>(resolve => (open = resolve)))

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => {
  server = await testServer()
  // Every note contains an x and so matches the lists' condition, and at 2000 characters each
  // there are two million to look through.
  transact(() => {
    for (let place = 0; place < 1000; place++) Posts.insert({ place, note: 'x'.repeat(2000) })
  })
})
afterAll(() => server.close())

/**
 * Opens a new link each time, so it also shows that newcomers are let in.
 */
const serves = async () => expect(await (await server.connect()).call('Test_Gates_Quick')).toBe('quick')

test('20,000 small messages of a visitor end nothing, and others are served before the last of them', async () => {
  const [visitor, jana] = [await server.connect(), await server.connect()]
  let answered = 0
  visitor.socket.on('message', () => answered++)
  for (let i = 0; i < 10_000; i++) {
    visitor.send({ msg: 'sub', id: `flood${i}`, name: 'nothing' })
    visitor.send({ msg: 'unsub', id: `flood${i}` })
  }
  // Sent on the same link after the 20,000 messages, so its answer shows that they were worked off
  // and that the link was not ended for them.
  const last = visitor.call('Test_Gates_Quick')
  expect(await jana.call('Test_Gates_Quick')).toBe('quick')
  expect(answered).toBeLessThan(10_000)
  expect(await last).toBe('quick')
})

test('hundreds of visitors at one place have their turns, and between any two of them somebody signed in has his', async () => {
  const jana = await server.person('jana@crowd.cz')
  const visitors = await Promise.all(Array.from({ length: 300 }, () => server.connect()))
  let [answered, between] = [0, 0]
  await turnsDuring(async () => {
    const all = visitors.flatMap(visitor =>
      Array.from({ length: 20 }, () => visitor.call('Test_Gates_Quick').then(() => answered++)),
    )
    // Waits until 1000 of the 6000 calls are answered, so that the measuring happens in the midst
    // of the crowd and not while it is still starting.
    while (answered < 1000) await jana.call('Test_Gates_Quick')
    between = answered
    await jana.call('Test_Gates_Quick')
    // Turns the count before her call into the number of visitors' answers that came during it:
    // from 1010 to 1050 it would be 40.
    between = answered - between
    await Promise.all(all)
  })
  expect(between).toBeLessThan(100)
  visitors.forEach(visitor => visitor.close())
})

test('what a hundred links bring at once is read in turns, and that of each in its order', async () => {
  const visitors = await Promise.all(Array.from({ length: 100 }, () => server.connect()))
  // One answered call on each link first, so that the opening of the links is over before the
  // pings are counted.
  await Promise.all(visitors.map(visitor => visitor.call('Test_Gates_Quick')))
  const ids = Array.from({ length: 20 }, (_, i) => `brought${i}`)
  const bring = (visitor: Client) =>
    new Promise<string[]>(resolve => {
      const answered: string[] = []
      visitor.socket.on('message', data => {
        const { msg, id } = decode(String(data)) as { msg: string; id: string }
        // `push` gives the new length, so the promise resolves with the twentieth pong. Other
        // messages are passed over, and `answered` keeps the order in which the pongs came.
        if (msg === 'pong' && answered.push(id) === ids.length) resolve(answered)
      })
      for (const id of ids) visitor.send({ msg: 'ping', id })
    })
  const parse = vi.spyOn(JSON, 'parse')
  let most = 0
  // Takes the highest number of pings parsed since the last count, then starts again at zero. The
  // clients run in the same process and parse too, but their pongs don't begin with this text. The
  // comparison relies on `msg` being the first key of what is sent.
  const countRead = () => {
    most = Math.max(most, parse.mock.calls.filter(([text]) => text.startsWith('{"msg":"ping"')).length)
    parse.mockClear()
  }
  await turnsDuring(async () => {
    expect(await Promise.all(visitors.map(bring))).toEqual(visitors.map(() => ids))
  }, countRead)
  parse.mockRestore()
  expect(most).toBeLessThan(50)
  visitors.forEach(visitor => visitor.close())
})

test('many accounts at one address that ask for long answers keep those elsewhere waiting for one or two of them', async () => {
  // On while the links are made, so that jana counts under the address in her header. The accounts
  // name none and so share one.
  settings.behindProxy = true
  const jana = await server.connect({ 'x-forwarded-for': '192.0.2.2' })
  const accounts = await Promise.all(Array.from({ length: 20 }, (_, i) => server.person(`farm${i}@many.cz`)))
  settings.behindProxy = false
  written = 0
  const answers = Promise.all(accounts.map(account => account.call('Test_Gates_Long')))
  // Waits for the first entry to be written, so that jana's calls fall among the long answers.
  // `setImmediate` gives the server its turns meanwhile.
  while (!written) await new Promise(setImmediate)
  for (let i = 0; i < 2; i++) await jana.call('Test_Gates_Quick')
  // Fewer than 500 entries is less than ten of the twenty answers.
  expect(written).toBeLessThan(500)
  await answers
  // Twenty answers of 50 entries: each entry was read exactly once.
  expect(written).toBe(1000)
  accounts.forEach(account => account.close())
})

test('calls that one person takes back by the thousand let others in between', async () => {
  const petr = await server.person('petr@back.cz')
  let answered = 0
  petr.socket.on('message', () => answered++)
  const turns = await turnsDuring(async () => {
    for (let i = 0; i < 2000; i++) petr.send({ msg: 'cancel', id: `back${i}`, randomSeed: `back${i}` })
    while (answered < 2000) await petr.call('Test_Gates_Quick')
  })
  // An average: 2000 messages in more than 200 turns is fewer than ten in each.
  expect(2000 / turns).toBeLessThan(10)
})

test('5,000 calls wait behind a slow one and are all answered', async () => {
  const client = await server.connect()
  const first = client.call('Test_Gates_Slow')
  const others = Promise.all(Array.from({ length: 5000 }, () => client.call('Test_Gates_Quick')))
  // Shows that the slow call holds up its own link alone. It also gives that call's body time to
  // start, without which `open` below would still do nothing.
  await serves()
  open()
  await first
  expect(new Set(await others)).toEqual(new Set(['quick']))
})

test('nobody holds more subscriptions than any page has', async () => {
  const visitor = await server.connect()
  const all = await Promise.allSettled(Array.from({ length: 300 }, () => visitor.follow('me')))
  expect(all.filter(({ status }) => status === 'fulfilled')).toHaveLength(200)
})

test('who asks for one large list in 200 ways keeps nobody waiting, and all of it ends with his link', async () => {
  const [visitor, jana] = [await server.connect(), await server.connect()]
  // Each `-i` is another argument and so another question, though all of them match the same
  // thousand posts.
  for (let i = 0; i < 200; i++) void visitor.follow('Test_Posts_From', -i)
  await visitor.until(() => visitor.all('Test.Posts').length > 0)
  await jana.call('Test_Gates_Quick')
  expect(asked).toBeLessThan(200)
  const before = sessions.size
  visitor.socket.terminate()
  // Each call gives the server a turn, until the session of the broken link is gone.
  while (sessions.size === before) await jana.call('Test_Gates_Quick')
  const done = asked
  expect(done).toBeLessThan(200)
  for (let i = 0; i < 10; i++) await jana.call('Test_Gates_Quick')
  // Ten more turns ask nothing further, so the questions still waiting were dropped together with
  // the link.
  expect(asked).toBe(done)
})

test('a change that turns one person’s 200 pages keeps nobody waiting, and turns them all', async () => {
  const [petr, jana] = [await server.person('petr@pages.cz'), await server.connect()]
  // Stands at the top of all 200 pages, which show 1000, 999 and 998. When it is removed each page
  // lacks a third post and has to ask for 997.
  const last = Posts.insert({ place: 1000, note: 'x' })
  await Promise.all(Array.from({ length: 200 }, (_, i) => petr.follow('Test_Posts_Page', -i)))
  // Watched from here on, so that the first asking of the 200 pages isn't counted. The limit tells
  // pages from other queries.
  const find = vi.spyOn(Posts, 'find')
  const turned = () => find.mock.calls.filter(([, options]) => options?.limit).length
  Posts.remove(last)
  await jana.call('Test_Gates_Quick')
  expect(turned()).toBeLessThan(200)
  while (turned() < 200) await jana.call('Test_Gates_Quick')
  find.mockRestore()
  await petr.call('Test_Gates_Quick')
  expect(petr.all('Test.Posts').map(({ place }) => place)).toEqual([999, 998, 997])
  petr.close()
})

test('many changes at once are looked at for the documents on a page, not for all that it could show', async () => {
  const petr = await server.person('petr@many.cz')
  const ids = transact(() => Array.from({ length: 100 }, (_, i) => Posts.insert({ place: 2000 + i, note: 'x' })))
  await Promise.all(Array.from({ length: 100 }, (_, i) => petr.follow('Test_Posts_Page', -i)))
  const looked = vi.spyOn(Viewer.prototype, 'settle')
  // Place stays as it was and 'xy' still contains an x, so no page turns. Each shows 2099, 2098
  // and 2097: looking at those takes about 100 × 3 = 300 steps, looking at every change for every
  // page 100 × 100 = 10,000. The bound of 1000 lies between.
  transact(() => Posts.update({ _id: { $in: ids } }, { $set: { note: 'xy' } }, { multi: true }))
  await petr.until(() => petr.all('Test.Posts').every(({ note }) => note === 'xy'))
  expect(looked.mock.calls.length).toBeLessThan(1000)
  looked.mockRestore()
  Posts.remove({ _id: { $in: ids } })
})

test.each([
  ['at once', 'Test_Posts_Write'],
  ['in a body that waits', 'Test_Posts_Keep'],
])('nobody fills the disk with records that are written %s: his farm has its share, others theirs', async (_, name) => {
  const before = settings.farmRecordsMegabytes
  // One megabyte holds about fifty notes of 20,000 characters, so of the hundred below a part has
  // to be refused.
  settings.farmRecordsMegabytes = 1
  const [petr, jana] = [await server.person(`petr@${name}.cz`), await server.person(`jana@${name}.cz`)]
  const write = (who: Client) => who.call<string>(name, 'y'.repeat(20_000))
  const all = await Promise.allSettled(Array.from({ length: 100 }, () => write(petr)))
  const kept = all.flatMap(each => (each.status === 'fulfilled' ? each.value : []))
  expect(kept.length).toBeGreaterThan(20)
  // As many posts as calls that succeeded: a refused write leaves nothing behind.
  expect(Posts.find({ place: -1000 }).count()).toBe(kept.length)
  await expect(write(petr)).rejects.toMatchObject({ error: 413, reason: 'common.farmRecordsFull' })
  // as after a restart
  readGrowth()
  const again = await Promise.allSettled(Array.from({ length: 10 }, () => write(petr)))
  expect(again.filter(({ status }) => status === 'fulfilled').length).toBeLessThan(3)
  await write(jana)
  // what it deletes makes room
  await petr.call('Test_Posts_Remove', kept)
  await write(petr)
  Posts.remove({ place: -1000 })
  // The settings are shared. With one megabyte left here, the moves that the next test adds for
  // one farm, 30 × 50,000 characters, would be too many.
  settings.farmRecordsMegabytes = before
})

test('a farm has only so much of a kind that is read all at once, and can still change and remove it', async () => {
  const before = settings.farmKindMegabytes
  settings.farmKindMegabytes = 1
  const [petr, jana] = [
    await server.person('petr@tools.cz', { companyId: 'petrs' }),
    await server.person('jana@tools.cz', { companyId: 'janas' }),
  ]
  const add = (who: Client, kind: string) => who.call<string>(`Test_${kind}_Add`, 'y'.repeat(50_000))
  const all = await Promise.allSettled(Array.from({ length: 30 }, () => add(petr, 'Tools')))
  const [first, ...others] = all.flatMap(each => (each.status === 'fulfilled' ? each.value : []))
  // With the first that makes twenty, and 20 × 50,000 characters is a million. The next one is
  // refused.
  expect(others).toHaveLength(19)
  const refused = { error: 413, reason: 'common.farmKindFull' }
  await expect(add(petr, 'Tools')).rejects.toMatchObject(refused)
  // The kind is full, yet a change that adds 100 characters passes; the one below, which would add
  // 450,000, does not.
  await petr.call('Test_Tools_Change', first, 'y'.repeat(50_100))
  await expect(petr.call('Test_Tools_Change', first, 'y'.repeat(500_000))).rejects.toMatchObject(refused)
  // Jana's farm has its own share, and petr's thirty moves go through although they come to 1.5
  // million characters, since `Moves` is declared as growing. One refusal would fail the test
  // here.
  await Promise.all([add(jana, 'Tools'), ...Array.from({ length: 30 }, () => add(petr, 'Moves'))])
  // of what grows with the years there may be any number of short ones
  const long = await Promise.allSettled(
    Array.from({ length: 12 }, () => petr.call('Test_Moves_Add', 'y'.repeat(900_000))),
  )
  // Long records of a growing kind have a limit too: ten of 900,000 characters are taken and two
  // refused, while the short one after them still goes in.
  expect(long.filter(({ status }) => status === 'fulfilled')).toHaveLength(10)
  await Promise.all([add(jana, 'Moves'), petr.call('Test_Moves_Add', 'y'.repeat(9000))])
  await petr.call('Test_Tools_Remove', first)
  await add(petr, 'Tools')
  settings.farmKindMegabytes = before
})

method('Test_Posts_Endless', {
  args: [],
  may: 'signedIn',
  run() {
    Posts.insert({ place: -2000, note: 'nikdy' })
    // Has no end of its own; it stops when a query throws because the time is up.
    for (;;) Posts.findOne({ place: -2000 })
  },
})
answer(method('Test_Posts_Search', { args: [], may: 'signedIn', on: 'server' }), () => {
  for (;;) Posts.findOne({ place: -2000 })
})
test.each([
  ['change', 'Test_Posts_Endless'],
  ['question', 'Test_Posts_Search'],
])('a %s that would keep all others waiting for ever ends after some seconds', async (what, name) => {
  const petr = await server.person(`petr@${what}.cz`)
  let now = clock.now()
  const times = [vi.spyOn(clock, 'now'), vi.spyOn(clock, 'worked')]
  // Each look at either clock moves the time on by 10, so the seconds pass after some hundreds of
  // queries and the test needn't wait for them. Both share `now`, so neither runs behind the
  // other.
  for (const time of times) time.mockImplementation(() => (now += 10))
  const refused = { error: 413, reason: 'common.tookTooLong' }
  await expect(petr.call(name)).rejects.toMatchObject(refused)
  for (const time of times) time.mockRestore()
  // The endless change had inserted a post before its loop, and this shows that it was undone when
  // the call was refused.
  expect(Posts.findOne({ place: -2000 })).toBeUndefined()
})

test('a list that would fill the memory is refused, and a page of it is given', async () => {
  transact(() => {
    // 3100 × 20,000 is 62 million characters. They are inserted directly and not through a method,
    // so no caller's share stands in the way.
    for (let i = 0; i < 3100; i++) Posts.insert({ place: -1000, note: 'z'.repeat(20_000) })
  })
  const petr = await server.person('petr@long.cz')
  const refused = { error: 413, reason: 'common.tooManyRecords' }
  await expect(petr.call('Test_Posts_List', 0)).rejects.toMatchObject(refused)
  expect(await petr.call('Test_Posts_List', 3)).toHaveLength(3)
  const heap = vi.spyOn(v8, 'getHeapStatistics')
  const read = async (limit: number, used: number) => {
    heap.mockReturnValue({ used_heap_size: used, heap_size_limit: 100 } as v8.HeapInfo)
    // Carries the replaced function over to the named imports of `node:v8`. Without it, code that
    // imported `getHeapStatistics` by name would still read the real heap. It is needed again
    // after restoring.
    syncBuiltinESMExports()
    return (await petr.call<object[]>('Test_Posts_List', limit)).length
  }
  expect(await read(400, 70)).toBe(400)
  // The same 400 posts that were given with 70 of 100 in use are refused with 80, while three of
  // them still pass.
  await expect(read(400, 80)).rejects.toMatchObject(refused)
  expect(await read(3, 80)).toBe(3)
  heap.mockRestore()
  syncBuiltinESMExports()
  Posts.remove({ place: -1000 })
})

test.each([
  ['at once', 'Test_Gates_Long'],
  ['in a body that waits', 'Test_Gates_LongKept'],
])('long answers made %s never pile up, on however many links one person asks for them', async (_, name) => {
  const eva = await server.person(`eva@${name}.cz`)
  const links = await Promise.all(Array.from({ length: 10 }, () => server.connect()))
  await Promise.all(links.map(link => link.call('login', { resume: eva.token })))
  // The test with many accounts has already raised it.
  unwritten.most = 0
  const answers = await Promise.all(links.flatMap(link => [1, 2, 3].map(() => link.call<{ entries: object[] }>(name))))
  expect(answers.map(({ entries }) => entries.length)).toEqual(Array(30).fill(50))
  expect(unwritten.most).toBeLessThan(5)
})

test('one person’s subscriptions are counted over all his links', async () => {
  const { token } = await server.person('eva@pages.cz')
  const links = await Promise.all(Array.from({ length: 6 }, () => server.connect()))
  await Promise.all(links.map(link => link.call('login', { resume: token })))
  const all = await Promise.allSettled(links.flatMap(link => Array.from({ length: 200 }, () => link.follow('me'))))
  // Six links with 200 each would be 1200, which no single link's limit of 200 stops. The person's
  // own limit takes 1000 of them.
  expect(all.filter(({ status }) => status === 'fulfilled')).toHaveLength(1000)
})

test('whoever signs out sees nothing more, in however many ways he had asked for it', async () => {
  const petr = await server.person('petr@farm.cz')
  await Promise.all(Array.from({ length: 100 }, (_, i) => petr.follow('Test_Posts_Inside', 900 - i)))
  // The lists begin at 900 down to 801 and all reach up to 999, so together they hold the 199
  // posts from 801 to 999. Most are in many lists at once, and have to go when the last of those
  // ends.
  expect(petr.all('Test.Posts')).toHaveLength(199)
  await petr.call('logout')
  await petr.until(() => !petr.all('Test.Posts').length)
})

test.each([
  ['whoever signs out with a few questions', 1, (visitor: Client) => visitor.call('logout')],
  ['a change for many visitors', 20, () => Promise.resolve(renewPublication(slowly))],
])('%s that each take long keeps nobody waiting', async (_, links, renew) => {
  const jana = await server.connect()
  const visitors = await Promise.all(Array.from({ length: links }, () => server.connect()))
  // With one link it has all twenty questions; with twenty links each has one.
  await Promise.all(Array.from({ length: 20 }, (_, i) => visitors[i % links]!.follow(slowly.name)))
  // Set back after the first asking, so that what follows counts the renewal alone.
  slowlyAsked = 0
  const renewed = renew(visitors[0]!)
  await jana.call('Test_Gates_Quick')
  expect(slowlyAsked).toBeLessThan(20)
  await renewed
  // Ends when all twenty were asked again; if one were left out it would go on until the test
  // times out.
  while (slowlyAsked < 20) await jana.call('Test_Gates_Quick')
  visitors.forEach(visitor => visitor.close())
})

test('what one person asks for has a largest size over all his links, and others ask for theirs', async () => {
  const eva = await server.person('eva@lists.cz')
  const phone = await server.connect()
  await phone.call('login', { resume: eva.token })
  // 10,000 names of 24 digits are 240,000 characters for one question, so the fifteen that are
  // taken come to 3.6 million.
  const names = Array.from({ length: 10_000 }, (_, i) => String(i).padStart(24, '0'))
  const ask = (who: Client) => who.follow('Test_Gates_Named', names)
  const all = await Promise.allSettled(Array.from({ length: 20 }, (_, i) => ask(i % 2 ? eva : phone)))
  const taken = all.filter(each => each.status === 'fulfilled')
  expect(taken).toHaveLength(15)
  await ask(await server.person('adam@lists.cz'))
  // Ends one of the subscriptions, which makes room for one more. One of the two links getting it
  // is enough, hence `Promise.any`.
  taken[0]!.value()
  await Promise.any([ask(eva), ask(phone)])
})

const unfinished = () => [...sessions].reduce((sum, session) => sum + session.unfinished, 0)

test('visitors who read nothing lose their links before they fill the memory, and others at their address do not', async () => {
  const reader = await server.connect()
  const deaf = Array.from(
    { length: 5 },
    () => new WebSocket(`ws://127.0.0.1:${server.port}/websocket`, { perMessageDeflate: false }),
  )
  const ended = Promise.all(deaf.map(socket => new Promise(resolve => socket.on('close', resolve))))
  for (const socket of deaf) {
    await new Promise(resolve => socket.on('open', resolve))
    // Leaves the answers unread from the start, so that they pile up on the server's side.
    socket.pause()
    socket.send(encode({ msg: 'connect', version: '1' }))
  }
  for (let id = 0; id < 30; id++) {
    for (const socket of deaf) socket.send(encode({ msg: 'method', id: `${id}`, method: 'Test_Gates_Leaf' }))
    await reader.call('Test_Gates_Quick')
    // Up to 150 million characters are asked for in the 30 rounds, so the bound holds only if
    // links are ended or answers held back on the way.
    expect(unfinished()).toBeLessThan(16_000_000)
  }
  expect(await reader.call('Test_Gates_Leaf')).toBe(leaf)
  // A paused socket doesn't notice that it was closed, so without this `ended` might not resolve.
  for (const socket of deaf) socket.resume()
  await ended
})

test('visitors who begin long messages and end none lose their links, and others at their address do not', async () => {
  const reader = await server.connect()
  const visitors = await Promise.all(Array.from({ length: 30 }, () => server.connect()))
  let ended = 0
  for (const { socket } of visitors) {
    socket.on('close', () => ended++)
    // `fin: false` sends the first piece of a message whose rest doesn't follow, so the server has
    // to keep it. Thirty of them are 15 million characters, more than the bound below.
    socket.send('x'.repeat(500_000), { fin: false })
  }
  while (!ended) {
    await reader.call('Test_Gates_Quick')
    expect(unfinished()).toBeLessThan(11_000_000)
  }
  visitors.forEach(visitor => visitor.close())
})

test('between two long messages others are answered many times', async () => {
  const [petr, jana] = [await server.person('petr@letters.cz'), await server.connect()]
  const parts = Array.from({ length: 10_000 }, (_, i) => ({ [`part${i}`]: i }))
  let read = 0
  petr.socket.on('message', () => read++)
  for (let i = 0; i < 40; i++) petr.send({ msg: 'ping', parts })
  while (!read) await jana.call('Test_Gates_Quick')
  const before = read
  for (let i = 0; i < 20; i++) await jana.call('Test_Gates_Quick')
  // Twenty answers for jana against fewer than ten for petr: at least two of hers for each long
  // message of his.
  expect(read - before).toBeLessThan(10)
  petr.close()
})

test('nobody makes the server unpack what he sends', async () => {
  const socket = new WebSocket(`ws://127.0.0.1:${server.port}/websocket`, { perMessageDeflate: true })
  await new Promise(resolve => socket.on('open', resolve))
  // The client offers compression, and the empty list shows that the server agreed to none.
  expect(socket.extensions).toBe('')
  socket.close()
})

const manyKeys = Object.fromEntries(Array.from({ length: 10_001 }, (_, i) => [`a${i}`, 1]))
test.each([
  ['a ping', { msg: 'ping', id: 'x'.repeat(100) }, 'pong'],
  ['a ping with a name that nobody needs', { msg: 'ping', id: 'x'.repeat(101) }, 'error'],
  ['a call of what is no text', { msg: 'method', id: 'a', method: { toString: 1 } }, 'updated'],
  ['a question for what is no text', { msg: 'sub', id: 'a', name: { toString: 1 } }, 'nosub'],
  ['a call with an object of 10,001 keys', { msg: 'method', id: 'a', method: '', params: [manyKeys] }, 'error'],
])('%s is answered', async (_, message, answer) => {
  const visitor = await server.connect()
  // Lets the messages of the opening go by, so that the next one to arrive is the answer to what
  // is sent below.
  await visitor.call('Test_Gates_Quick')
  const answered = new Promise(resolve => visitor.socket.once('message', data => resolve(JSON.parse(String(data)))))
  visitor.send(message)
  expect(await answered).toMatchObject({ msg: answer })
})

test('a long name that nobody knows is not said back', async () => {
  const [visitor, name] = [await server.connect(), 'x'.repeat(100_000)]
  for (const answer of await Promise.allSettled([visitor.call(name), visitor.follow(name)]))
    expect(JSON.stringify(answer).length).toBeLessThan(1000)
})

test('a fault of ours ends the one question that met it', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const visitor = await server.connect()
  await expect(visitor.follow('Test_Gates_Broken')).rejects.toMatchObject({ error: 500 })
  expect(await visitor.call('Test_Gates_Quick')).toBe('quick')
  expect(log).toHaveBeenCalledOnce()
  log.mockRestore()
})

test('a phone that gives no sign is given up, one that only listens is not', async () => {
  const [gone, here] = [await server.connect(), await server.connect()]
  const ended = new Promise(resolve => gone.socket.on('close', resolve))
  gone.socket.removeAllListeners('message') // answers no ping
  const beat = async (client: Client) => {
    // Beats all sessions by hand instead of waiting for the timer. The call after it gives the
    // others time to answer their pings before the next beat.
    for (const session of sessions) session.beat()
    await client.call('Test_Gates_Quick').catch(() => {})
  }
  const listener = await server.connect()
  let pings = 0
  listener.socket.on('message', data => (pings += Number(String(data).includes('"ping"'))))
  for (let i = 0; i < 5; i++) await beat(here)
  await ended
  await listener.until(() => true)
  // on a busy machine the server's own beat falls in between
  expect(pings).toBeGreaterThanOrEqual(5)
  expect(listener.socket.readyState).toBe(listener.socket.OPEN)
})
