import { afterAll, beforeAll, expect, test } from 'vitest'
import { collection, method, record, text } from '../../data.ts'
import { answer, transact } from '../../server.ts'
import { testServer, turnsDuring } from '../../testing.ts'
import { Context, within } from './context.ts'
import { sessions } from './session.ts'
import { inTurns, later, Places, removeInTurns, turn } from './turns.ts'

const [lists, pieces] = [100, 20]
let done = 0
async function goThrough() {
  for await (const piece of inTurns(Array.from({ length: pieces }, () => 1))) done += piece
}
const goThroughAll = () => Promise.all(Array.from({ length: lists }, goThrough))

test('however many lists are gone through at once, others wait no longer than for one', async () => {
  done = 0
  const turns = await turnsDuring(goThroughAll)
  expect(done).toBe(lists * pieces)
  expect(done / turns).toBeLessThan(10)
})

test('however many lists one farm sends, another’s is gone through soon', async () => {
  done = 0
  let doneBefore = 0
  await turnsDuring(async () => {
    const all = within(new Context(() => undefined, { address: '192.0.2.1' }), goThroughAll)
    await within(new Context(() => undefined, { address: '192.0.2.2' }), goThrough)
    doneBefore = done
    await all
  })
  expect(doneBefore).toBeLessThan((lists * pieces) / 2)
})

const places = new Places(1)
test.each([
  ['short steps', (farm: string, from: string, step: () => void) => later(step, farm, from)],
  [
    'long work',
    (farm: string, from: string, step: () => void) => places.take(() => Promise.resolve(step()), undefined, farm, from),
  ],
])('however many accounts at one address wait with %s, who comes from another is soon served', async (_, wait) => {
  const served: string[] = []
  await new Promise<void>(ended => {
    const serve = (farm: string) => () => void (served.push(farm) === 21 && ended())
    for (let i = 0; i < 20; i++) void wait(`farm ${i}`, 'one address', serve(`farm ${i}`))
    void wait('another', 'another address', serve('another'))
  })
  expect(served.indexOf('another')).toBeLessThan(3)
})

test('however many accounts at one address work long, they leave a place to the others', async () => {
  const places = new Places(2, undefined, 1)
  const begun: string[] = []
  const begin = (farm: string, from: string) =>
    void places.take(() => new Promise(() => void begun.push(farm)), undefined, farm, from)
  for (const farm of ['one', 'two', 'three']) begin(farm, 'one address')
  begin('another', 'another address')
  await new Promise(setImmediate)
  expect(begun).toEqual(['one', 'another'])
})

test.each([
  ['step', (work: () => void) => work()],
  ['step that goes on by itself', queueMicrotask],
])('after a long %s of somebody, others take as many short ones as last as long', async (kind, begin) => {
  const steps: string[] = []
  await turnsDuring(
    () =>
      new Promise<void>(ended => {
        const long = () => {
          for (let i = 0; i < 100; i++) performance.now()
          if (steps.push('long') === 12) ended()
        }
        for (let i = 0; i < 2; i++) later(() => begin(long), `petr’s ${kind}`)
        for (let i = 0; i < 10; i++) later(() => steps.push('short'), 'jana')
      }),
  )
  expect(steps).toEqual(['long', ...Array<string>(10).fill('short'), 'long'])
})

const Books = collection('Test.Books', record({ _id: text().optional(), year: text() }))
let [begun, ended, steps] = [() => {}, () => {}, 0]
async function goOn() {
  begun()
  while (sessions.size) await new Promise(setImmediate)
  try {
    for (steps = 0; steps < 100; steps++) await turn()
  } finally {
    ended()
  }
}
answer(method('Test_Books_Read', { args: [], may: 'everyone', on: 'server' }), goOn)
answer(method('Test_Books_Write', { args: [], may: 'everyone', on: 'server' }), () => {
  Books.insert({ year: '2026' })
  return goOn()
})

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

test.each([
  ['Test_Books_Read', 0],
  ['Test_Books_Write', 100],
])('whoever leaves ends what is only read for him: %s', async (name, wanted) => {
  const [hasBegun, hasEnded] = [new Promise<void>(done => (begun = done)), new Promise<void>(done => (ended = done))]
  const client = await server.connect()
  void client.call(name)
  await hasBegun
  client.close()
  await hasEnded
  expect(steps).toBe(wanted)
})

test('others have their turn while what has grown old is removed', async () => {
  transact(() => ['2020', '2026'].forEach(year => Array.from({ length: 500 }, () => Books.insert({ year }))))
  expect(await turnsDuring(() => removeInTurns(Books.find({ year: { $lt: '2025' } })))).toBeGreaterThan(4)
  expect([Books.find({ year: '2020' }).count(), Books.find({ year: '2026' }).count()]).toEqual([0, 501])
})
