import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { collection, method, publication, record, text, whole } from '../../data.ts'
import { answer, asUser, job, publish, startJobs, stopJobs, turn } from '../../server.ts'
import { type Client, testServer } from '../../testing.ts'
import { clock } from './debts.ts'

const Stones = collection('Test.Stones', record({ _id: text().optional(), name: text() }))
let now = 0
const carry = (milliseconds: number) => {
  Stones.findOne({ name: 'žula' })
  now += milliseconds
}
const may = { may: 'signedIn' } as const
method('Test_Stones_Carry', { ...may, args: [whole()], run: carry })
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
  carried.push(stones)
  for (let i = 0; i < stones; i++) carry(1000)
})
method('Test_Stones_Count', { ...may, args: [whole()], run: count => count })

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())
beforeEach(() => {
  // long after all that was before
  now += 1e9
  vi.spyOn(clock, 'now').mockImplementation(() => now)
  vi.spyOn(clock, 'worked').mockImplementation(() => now)
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  return () => {
    vi.useRealTimers()
    vi.restoreAllMocks()
  }
})
const goBy = (milliseconds: number) => {
  now += milliseconds
  vi.advanceTimersByTime(milliseconds)
}

test.each<[string, (petr: Client) => Promise<unknown>]>([
  ['a change', petr => petr.call('Test_Stones_Carry', 3000)],
  ['a question', petr => petr.call('Test_Stones_Look', 3000)],
  ['a list that he follows', petr => petr.follow('Test_Stones_All', 3000)],
  ['many changes', petr => Promise.all(Array.from({ length: 4 }, () => petr.call('Test_Stones_Carry', 900)))],
])(
  'whoever has kept all others waiting with %s lets them go first for longer, over each of his links',
  async (what, hold) => {
    const [petr, jana] = [await server.person(`petr@${what}.cz`), await server.person(`jana@${what}.cz`)]
    const again = await server.connect()
    await again.call('login', { resume: petr.token })
    void hold(petr)
    await jana.call('Test_Stones_Count', 0)
    const answered: number[] = []
    const counts = [petr, petr, petr, again].map((link, i) =>
      link.call<number>('Test_Stones_Count', i).then(count => answered.push(count)),
    )
    for (let i = 0; i < 50; i++) await jana.call('Test_Stones_Count', i)
    goBy(3000)
    for (let i = 0; i < 50; i++) await jana.call('Test_Stones_Count', i)
    expect(answered).toEqual([])
    const all = Promise.all(counts)
    while (answered.length < counts.length) {
      goBy(3000)
      await jana.call('Test_Stones_Count', 0)
    }
    await all
    expect(answered.filter(count => count < 3)).toEqual([0, 1, 2])
  },
)

test('jobs have their turns, too, and one that never ends is ended for good', async () => {
  const jana = await server.person('jana@prace.cz')
  const serveJana = async () => {
    for (let i = 0; i < 50; i++) await jana.call('Test_Stones_Count', i)
  }
  startJobs()
  asUser('petr', () => [1e6, 3, 1].forEach(stones => carrying.start({ stones })), '192.0.2.9')
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  await serveJana()
  expect(carried).toEqual([1e6])
  expect(log.mock.calls.flat()).toContainEqual(expect.objectContaining({ reason: 'common.tookTooLong' }))
  for (let i = 0; i < 20; i++) {
    goBy(5000)
    await serveJana()
  }
  expect(carried).toHaveLength(3)
  expect(carrying.unfinished()).toEqual([])
  stopJobs()
})

test('who has short or few pieces of work owes nothing for them', async () => {
  const petr = await server.person('petr@poctivy.cz')
  for (let i = 0; i < 100; i++) await petr.call('Test_Stones_Carry', 90)
  await petr.call('Test_Stones_Carry', 900)
  expect(await petr.call('Test_Stones_Count', 1)).toBe(1)
})
