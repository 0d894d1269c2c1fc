/*
 * Simulated work blocks a real server, and the tests look at who is answered and who has to wait.
 * The work takes no real time: `carry` moves `now` on, which both clocks of debts.ts read, and
 * callers who wait wake only when `goBy` moves the faked timers. That somebody waits is shown by
 * fifty calls of another client that are answered while his own are not. Each test begins so much
 * later that no debt of the one before is left.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { collection, Failure, method, publication, record, text, whole } from '../../data.ts'
import { answer, asUser, job, publish, settings, startJobs, stopJobs, turn } from '../../server.ts'
import { type Client, testServer } from '../../testing.ts'
import { clock } from './debts.ts'

const Stones = collection('Test.Stones', record({ _id: text().optional(), name: text() }))
let now = 0
/**
 * The question to the store comes first, since there `heldUp` begins a piece of work for the
 * caller. The other way round the first milliseconds would pass before his piece had begun.
 */
const carry = (milliseconds: number) => {
  Stones.findOne({ name: 'žula' })
  now += milliseconds
}
const may = { may: 'signedIn' } as const
method('Test_Stones_Carry', { ...may, args: [whole()], run: carry })
method('Test_Stones_LetCarry', {
  ...may,
  args: [whole()],
  // `carry(0)` begins the piece in the caller's name. `asUser` then makes a context with the
  // address 'server' whose `amid` is this call, so `heldUp` leaves the piece running and the
  // milliseconds are still his.
  run(milliseconds) {
    carry(0)
    asUser('helper', () => carry(milliseconds))
  },
})
answer(method('Test_Stones_Look', { ...may, args: [whole()], on: 'server' }), async milliseconds => {
  await turn()
  carry(milliseconds)
})
publish(
  publication('Test_Stones_All', { ...may, args: [whole()] }),
  milliseconds => (carry(milliseconds), []),
  'as asked',
)
const carried: number[] = []
const carrying = job<{ stones: number }>('carrying', async ({ stones }) => {
  await turn()
  // Noted before the work, so a job that is cut off counts as well, and one that ran twice would
  // be here twice.
  carried.push(stones)
  for (let i = 0; i < stones; i++) carry(1000)
})
publish(
  publication('Test_Stones_Top', { ...may, args: [whole()] }),
  skip => Stones.find({}, { sort: { name: -1 }, skip, limit: 1 }),
  'as asked',
)
/** How long it takes to read each page anew for those who follow it. */
let turning = 0
method('Test_Stones_Lay', {
  ...may,
  args: [text()],
  run(name) {
    Stones.insert({ name })
    turning = 3000
  },
})
answer(method('Test_Stones_Count', { ...may, args: [whole()], on: 'server' }), count => count)
method('Test_Stones_Hew', {
  ...may,
  args: [text(), whole()],
  run(name, milliseconds) {
    Stones.insert({ name })
    try {
      carry(milliseconds)
      // `carry` asks the store before its time passes, so in a trial this question is the first to
      // find 100 ms gone. The catch then hides `TOO_LONG` behind another failure, and `mayBeTrial`
      // has to ask `heldUp` once more.
      Stones.findOne({ name })
    } catch {
      throw new Failure(400, 'common.unknownMethod')
    }
  },
})

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => {
  settings.behindProxy = true
  server = await testServer()
})
afterAll(() => server.close())
/**
 * The same user over another link and from another address: what is owed by address stays behind,
 * what is owed by farm follows him.
 */
const again = async ({ token }: Client, address: string) => {
  const link = await server.connect({ 'x-forwarded-for': address })
  await link.call('login', { resume: token })
  return link
}
beforeEach(() => {
  // long after all that was before
  now += 1e9
  vi.spyOn(clock, 'now').mockImplementation(() => now)
  vi.spyOn(clock, 'worked').mockImplementation(() => now)
  // Only `setTimeout`, on which `rested` waits. `setImmediate` stays real, since it ends each
  // piece of work.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  return () => {
    vi.useRealTimers()
    vi.restoreAllMocks()
  }
})
const goBy = async (milliseconds: number) => {
  // or whoever is served at this moment would owe them
  await nextTurn()
  // The clock moves before the timers fire: whoever wakes asks `restOwed` again, and by the old
  // time he would go back to waiting.
  now += milliseconds
  vi.advanceTimersByTime(milliseconds)
}

// 3000 ms at once leave (3000 - 1000) * 4 = 8000 ms of rest. Changes of 900 ms are free one by
// one, but when the second ends, 675 of the first are still remembered, and 1575 leave 2300 ms.
test.each<[string, (petr: Client) => Promise<unknown>]>([
  ['a change', petr => petr.call('Test_Stones_Carry', 3000)],
  ['a change that needs other rights than his', petr => petr.call('Test_Stones_LetCarry', 3000)],
  ['a question', petr => petr.call('Test_Stones_Look', 3000)],
  ['a list that he follows', petr => petr.follow('Test_Stones_All', 3000)],
  ['many changes', petr => Promise.all(Array.from({ length: 4 }, () => petr.call('Test_Stones_Carry', 900)))],
])(
  'whoever has kept all others waiting with %s lets them go first for longer, over each of his links',
  async (what, hold) => {
    const petr = await server.person(`petr@${what}.cz`)
    const jana = await again(await server.person(`jana@${what}.cz`), '192.0.2.2')
    const other = await again(petr, '192.0.2.1')
    void hold(petr)
    await jana.call('Test_Stones_Count', 0)
    const answered: number[] = []
    const counts = [petr, petr, petr, other].map((link, i) =>
      link.call<number>('Test_Stones_Count', i).then(count => answered.push(count)),
    )
    for (let i = 0; i < 50; i++) await jana.call('Test_Stones_Count', i)
    await goBy(3000)
    for (let i = 0; i < 50; i++) await jana.call('Test_Stones_Count', i)
    expect(answered).toEqual([])
    const all = Promise.all(counts)
    while (answered.length < counts.length) {
      await goBy(3000)
      await jana.call('Test_Stones_Count', 0)
    }
    await all
    // Calls of one link keep their order; the one with 3 came over the other link and may be
    // answered at any place among them.
    expect(answered.filter(count => count < 3)).toEqual([0, 1, 2])
  },
)

test('whoever owes waits with what is long, and not with a small change', async () => {
  const petr = await server.person('petr@kamen.cz')
  const [jana, eva] = [await again(petr, '192.0.2.3'), await again(await server.person('eva@kamen.cz'), '192.0.2.4')]
  const hewn = async () => {
    for (let i = 0; i < 50; i++) await eva.call('Test_Stones_Count', i)
    return Stones.find({})
      .fetch()
      .map(({ name }) => name)
  }
  await petr.call('Test_Stones_Carry', 3000)
  // the second after something long is for others
  await goBy(1000)
  // 7000 ms are still owed, but 50 are fewer than others notice, so the trial stands.
  await jana.call('Test_Stones_Hew', 'soon', 50)
  // 600 ms are too long for a trial, so that change is undone and waits. The small one behind it
  // waits, too, as it came over the same link.
  const [long, next] = [petr.call('Test_Stones_Hew', 'later', 600), petr.call('Test_Stones_Hew', 'last', 50)]
  expect(await hewn()).toEqual(['soon'])
  // what was tried in vain has kept others waiting as well
  const small = jana.call('Test_Stones_Hew', 'after a while', 50)
  expect(await hewn()).toEqual(['soon'])
  // The trial in vain counts fourfold: after 600 * 4 = 2400 ms a small change may be tried again.
  await goBy(2400)
  await small
  expect(await hewn()).toEqual(['soon', 'after a while'])
  await goBy(1e6)
  await Promise.all([long, next])
  expect(await hewn()).toEqual(['soon', 'after a while', 'later', 'last'])
  // A name such as 'soon' would come before 'c' in the descending pages of a later test.
  Stones.remove({})
})

test('jobs have their turns, too, and one that never ends is ended for good', async () => {
  const jana = await server.person('jana@prace.cz')
  const serveJana = async () => {
    for (let i = 0; i < 50; i++) await jana.call('Test_Stones_Count', i)
  }
  startJobs()
  // With an address, since `heldUp` counts nothing for a context whose address is 'server'.
  asUser('petr', () => [1e6, 3, 1].forEach(stones => carrying.start({ stones })), '192.0.2.9')
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  await serveJana()
  expect(carried).toEqual([1e6])
  expect(log.mock.calls.flat()).toContainEqual(expect.objectContaining({ reason: 'common.tookTooLong' }))
  for (let i = 0; i < 20; i++) {
    await goBy(5000)
    await serveJana()
  }
  expect(carried).toHaveLength(3)
  expect(carrying.unfinished()).toEqual([])
  stopJobs()
})

// Pieces of 90 ms are below the 100 that are noticed, and 900 are within the free 1000. Nothing
// moves the timers here, so any rest would leave the last call hanging.
test('who has short or few pieces of work owes nothing for them', async () => {
  const petr = await server.person('petr@poctivy.cz')
  for (let i = 0; i < 100; i++) await petr.call('Test_Stones_Carry', 90)
  await petr.call('Test_Stones_Carry', 900)
  expect(await petr.call('Test_Stones_Count', 1)).toBe(1)
})

test('nobody owes what the server does by itself right after his own work', async () => {
  const petr = await server.person('petr@vecer.cz')
  await petr.call('Test_Stones_Look', 1)
  // Outside any call this context has no `amid`, so its first question to the store ends Petr's
  // piece before the 3000 ms pass.
  asUser('night', () => carry(3000))
  expect(await petr.call('Test_Stones_Count', 1)).toBe(1)
})

test('to tell those who follow a change is work of whoever made it, and each of them is told', async () => {
  const petr = await server.person('petr@zed.cz')
  const jana = await again(await server.person('jana@zed.cz'), '192.0.2.2')
  for (const name of ['a', 'b']) await petr.call('Test_Stones_Lay', name)
  for (const skip of [0, 1]) await petr.follow('Test_Stones_Top', skip)
  turning = 0
  const { find } = Stones
  // From the next insert on each page takes 3000 ms to read, so the two that are followed cost its
  // author 6000.
  vi.spyOn(Stones, 'find').mockImplementation((...asked) => {
    now += turning
    return find.apply(Stones, asked)
  })
  await petr.call('Test_Stones_Lay', 'c')
  expect(petr.all('Test.Stones').map(({ name }) => name)).toEqual(expect.arrayContaining(['b', 'c']))
  turning = 0
  let answered = false
  const count = petr.call('Test_Stones_Count', 1).then(() => (answered = true))
  for (let i = 0; i < 50; i++) await jana.call('Test_Stones_Count', i)
  expect(answered).toBe(false)
  await goBy(1e6)
  await count
})

test('who owes nothing waits a second after something long from his address, and never for what others there owe', async () => {
  const [eva, ...others] = await Promise.all(Array.from({ length: 6 }, (_, i) => server.person(`soused${i}@obec.cz`)))
  const jana = await again(await server.person('jana@obec.cz'), '192.0.2.2')
  const begun = now
  const all = Promise.all(others.map(other => other.call('Test_Stones_Carry', 3000)))
  const serveJana = async () => {
    for (let i = 0; i < 50; i++) await jana.call('Test_Stones_Count', i)
  }
  for (let i = 1; i <= others.length; i++) {
    await serveJana()
    // one after the other, with a second for everybody else in between
    expect(now - begun).toBe(i * 4000 - 1000)
    await goBy(1000)
  }
  await all
  // The address still owes: of five times 3000 ms about 10,750 are remembered, more than the free
  // 8000. Eva has no part in it, so `debtors.rest` is 0 for her and only the pause counted, which
  // is over.
  expect(await eva!.call('Test_Stones_Count', 1)).toBe(1)
})
