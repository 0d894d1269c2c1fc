import * as fc from 'fast-check'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import {
  afterCommit,
  collection,
  collections,
  currentCaller,
  method,
  newId,
  randomId,
  record,
  text,
  whole,
} from '../../data.ts'
import { answer, settings, transact } from '../../server.ts'
import { Client, testServer } from '../../testing.ts'
import { inPlaceOf } from '../../documents/ids.ts'
import { decode, type ToBrowser } from '../wire.ts'

const Moves = collection('Test.Moves', record({ _id: text().optional(), user_id: text(), kilos: whole() }), {
  indexes: ['user_id'],
})
const store = (kilos: number) => Moves.insert({ _id: newId(), user_id: currentCaller().userId!, kilos })
const done: string[] = []
let goOn = () => {}
let halfDone = 0

method('Test_Moves_Store', { args: [whole()], may: 'signedIn', run: store })
method('Test_Moves_Read', { args: [], may: 'signedIn', run: () => void done.push('read') })
method('Test_Moves_Mail', { args: [], may: 'signedIn', run: () => afterCommit(() => done.push('mail')) })
const inTwo = method('Test_Moves_InTwo', { args: [whole()], may: 'signedIn', on: 'server' })
answer(inTwo, async kilos => {
  halfDone++
  store(kilos)
  await pause(1)
  halfDone--
  return store(kilos)
})
const held = method('Test_Moves_Held', { args: [], may: 'signedIn', on: 'server' })
answer(held, async () => {
  store(1)
  await new Promise<void>(resolve => (goOn = resolve))
  done.push('held')
  return done.length
})

const folder = mkdtempSync(join(tmpdir(), 'orvana-'))
let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer(folder)))
beforeEach(() => void (done.length = 0))
afterAll(async () => {
  await server.close()
  rmSync(folder, { recursive: true })
})

/** A new link of somebody who has signed in before. */
async function linkOf({ token }: Client): Promise<Client> {
  const client = await Client.connect(server.port)
  await client.call('login', { resume: token })
  return client
}

interface Call {
  name: string
  params: unknown[]
  seed: string
}
const call = (name: string, ...params: unknown[]): Call => ({ name, params, seed: randomId() })

const send = (link: Client, { name, params, seed }: Call, again = false) =>
  ask(link, { msg: 'method', method: name, params, randomSeed: seed, ...(again && { again }) })

function ask(link: Client, message: object): Promise<Extract<ToBrowser, { msg: 'result' }>> {
  const id = randomId()
  link.send({ ...message, id })
  return new Promise(resolve =>
    link.socket.on('message', data => {
      const message = decode((data as Buffer).toString()) as ToBrowser
      if (message.msg === 'result' && message.id === id) resolve(message)
    }),
  )
}
const movesOf = ({ userId }: Client) => Moves.find({ user_id: userId }).fetch()

test('a call that is sent again gets its first answer, and is not carried out again', async () => {
  const jana = await server.person('jana@farm.cz')
  for (const name of ['Test_Moves_Store', 'Test_Moves_InTwo']) {
    const wanted = call(name, 5)
    const { result } = await send(jana, wanted)
    expect(result).toBeTruthy()
    expect(await send(await linkOf(jana), wanted, true)).toMatchObject({ result })
    // the first sending may be late
    expect(await send(jana, wanted)).toMatchObject({ result })
  }
  expect(movesOf(jana)).toHaveLength(3)
})

test.each([
  ['only read', 'Test_Moves_Read', ['read', 'read']],
  ['sent a mail', 'Test_Moves_Mail', ['mail']],
])('of a call that %s', async (_, name, expected) => {
  const jana = await server.person(`${name}@farm.cz`)
  const wanted = call(name)
  await send(jana, wanted)
  await send(await linkOf(jana), wanted, true)
  expect(done).toEqual(expected)
})

test('the same seed is another call when another person sends it', async () => {
  const [jana, petr] = [await server.person('seed1@farm.cz'), await server.person('seed2@farm.cz')]
  const wanted = call('Test_Moves_Read')
  await send(jana, wanted)
  await send(petr, wanted, true)
  expect(done).toEqual(['read', 'read'])
})

test('who asks again while the work is under way waits for its end, and so does what he asks next', async () => {
  const jana = await server.person('held@farm.cz')
  const wanted = call('Test_Moves_Held')
  void send(jana, wanted)
  while (!movesOf(jana).length) await pause(1)
  jana.socket.terminate()
  const link = await linkOf(jana)
  const answers = Promise.all([send(link, wanted, true), send(link, call('Test_Moves_Read'))])
  await pause(20)
  expect(done).toEqual([])
  goOn()
  expect((await answers)[0].result).toBe(1)
  expect(done).toEqual(['held', 'read'])
})

const takeBack = (link: Client, { seed }: Call) => ask(link, { msg: 'cancel', randomSeed: seed })

test('nobody fills the disk by taking back what he has never sent', async () => {
  const before = settings.farmRecordsMegabytes
  settings.farmRecordsMegabytes = 0.02
  const jana = await server.person('never@farm.cz')
  const reasons: unknown[] = []
  for (let i = 0; i < 300; i++) reasons.push((await takeBack(jana, call('Test_Moves_Read'))).error?.reason)
  settings.farmRecordsMegabytes = before
  expect(reasons[0]).not.toBe('common.farmRecordsFull')
  expect(reasons.at(-1)).toBe('common.farmRecordsFull')
})

test('what is taken back is not carried out when it arrives after all', async () => {
  const jana = await server.person('late@farm.cz')
  for (const name of ['Test_Moves_Store', 'Test_Moves_InTwo']) {
    const wanted = call(name, 5)
    expect(await takeBack(jana, wanted)).toMatchObject({ error: { error: 'link.cancelled' } })
    expect(await send(jana, wanted)).toMatchObject({ error: { error: 'link.cancelled' } })
  }
  expect(movesOf(jana)).toEqual([])
})

test('what waits behind other work can still be taken back, and who is too late learns what he has done', async () => {
  const jana = await server.person('back@farm.cz')
  const [first, next] = [call('Test_Moves_Held'), call('Test_Moves_Store', 5)]
  void send(jana, first)
  const refused = send(jana, next)
  while (!movesOf(jana).length) await pause(1)
  const late = takeBack(jana, first)
  expect(await takeBack(jana, next)).toMatchObject({ error: { error: 'link.cancelled' } })
  goOn()
  expect(await late).toMatchObject({ result: 1 })
  expect(await refused).toMatchObject({ error: { error: 'link.cancelled' } })
  expect(movesOf(jana).map(({ kilos }) => kilos)).toEqual([1])
  const read = call('Test_Moves_Read')
  await send(jana, read)
  expect(await takeBack(jana, read)).toHaveProperty('error')
})

test('what was mended is stored once, though a device set back to its backup sends both again', async () => {
  const jana = await server.person('backup@farm.cz')
  const refused = call('Test_Moves_Store', 5)
  const mended = () => ({ ...refused, seed: inPlaceOf(refused.seed) })
  expect(await send(jana, mended())).toHaveProperty('result')
  for (const again of [refused, mended()])
    expect(await send(jana, again)).toMatchObject({ error: { reason: 'common.alreadyExists' } })
  expect(movesOf(jana)).toHaveLength(1)
})

test.each([
  ['the server ended in the middle of it', randomId(), true],
  ['its answer is no longer kept', '5f000000' + 'a'.repeat(16), false],
])('the outcome is said to be unsure when %s', async (_, seed, begun) => {
  const jana = await server.person(`${seed}@farm.cz`)
  if (begun) collections.get('CallsCarriedOut')!.insert({ _id: `${jana.userId}/${seed}`, at: new Date() })
  const answer = await send(jana, { ...call('Test_Moves_InTwo', 1), seed }, true)
  expect(answer.error).toMatchObject({ error: 'link.lost' })
  expect(movesOf(jana)).toEqual([])
})

test('no login is kept among the answers', async () => {
  const jana = await server.person('login@farm.cz')
  const { result } = await send(jana, call('login', { resume: jana.token }))
  expect(result).toMatchObject({ token: jana.token })
  const kept = collections.get('CallsCarriedOut')!.find().fetch()
  expect(JSON.stringify(kept)).not.toContain(jana.token)
})

test('lost and repeated calls and restarts leave the records of two farms as if the line had been good', async () => {
  const people = [await server.person('one@farm.cz'), await server.person('two@farm.cz')]
  const fate = fc.constantFrom('cut at once', 'cut later', 'restart')
  const work = fc.record({
    who: fc.nat(1),
    name: fc.constantFrom('Test_Moves_Store', 'Test_Moves_InTwo'),
    kilos: fc.nat(100),
    fates: fc.array(fate, { maxLength: 3 }),
  })
  await fc.assert(
    fc.asyncProperty(fc.array(work, { minLength: 1, maxLength: 6 }), async works => {
      transact(() => Moves.remove({}))
      let links = await Promise.all(people.map(linkOf))
      const expected: number[][] = [[], []]
      for (const { who, name, kilos, fates } of works) {
        const wanted = call(name, kilos)
        expected[who]!.push(...(name === 'Test_Moves_InTwo' ? [kilos, kilos] : [kilos]))
        for (const [i, fate] of fates.entries()) {
          void send(links[who]!, wanted, i > 0)
          if (fate !== 'cut at once') await pause(5)
          links[who]!.socket.terminate()
          if (fate === 'restart') {
            // a body cut in two is said to be unsure, and that is tried above
            do await pause(5)
            while (halfDone)
            await server.close()
            server = await testServer(folder)
            links = await Promise.all(people.map(linkOf))
          } else links[who] = await linkOf(people[who]!)
        }
        expect(await send(links[who]!, wanted, fates.length > 0)).not.toHaveProperty('error')
      }
      expect(people.map(person => movesOf(person).map(move => move.kilos))).toEqual(expected)
      links.forEach(link => link.close())
    }),
    { numRuns: 25 },
  )
})
