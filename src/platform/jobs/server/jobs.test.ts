import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { callersPlace } from '../../accounts/server/throttle.ts'
import { Context, within } from '../../link/server/context.ts'
import { Places } from '../../link/server/turns.ts'
import { testServer } from '../../testing.ts'
import { Failure } from '../../methods/failure.ts'
import { rowsApart, workApart } from './apart.ts'
import type { endless, hungry, numbers, refusing } from './apartTrial.ts'
import { atStart, convertFirst, job, startJobs, stopJobs } from './jobs.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

test.each([
  ['a job that may have ended the server', { mostEnds: 0 }, false, 1, true],
  ['one that may have ended it amid its next step', { mostEnds: 0 }, true, 1, true],
  ['one that comes further each time', { mostEnds: 1 }, true, 3, false],
  ['one that is no likely cause', { mostEnds: 1 }, false, 2, true],
])('%s is begun again, or given up and told', async (name, bounds, comesFurther, times, isTold) => {
  let begun = 0
  const told: object[] = []
  const trial = job<{ file: string }>(
    name,
    (_, running) => {
      begun++
      if (comesFurther) running.reach({ done: begun })
      return new Promise(() => {})
    },
    { ...bounds, givenUp: given => void told.push(given) },
  )
  startJobs()
  const id = trial.start({ file: 'pole.zip' })
  await expect.poll(() => begun).toBe(1)
  // a server that falls stops nothing
  startJobs()
  startJobs()
  expect([begun, told]).toEqual([times, isTold ? [{ file: 'pole.zip' }] : []])
  trial.stop(id)
  stopJobs()
})

test('a job goes on however often the server was stopped amid it', async () => {
  let begun = 0
  const trial = job('patient', () => new Promise(() => void begun++), { mostEnds: 0 })
  startJobs()
  const id = trial.start({})
  await expect.poll(() => begun).toBe(1)
  for (const times of [2, 3]) {
    stopJobs()
    startJobs()
    expect(begun).toBe(times)
  }
  trial.stop(id)
  stopJobs()
})

test('a job that waits for memory goes on however often the server has ended meanwhile', async () => {
  let begun = 0
  const full = () => Promise.reject(new Failure(413, 'common.tooManyRecords'))
  const trial = job('waiting', () => (begun++, full()), { mostEnds: 0 })
  startJobs()
  const id = trial.start({})
  for (const times of [1, 2, 3]) {
    await expect.poll(() => begun).toBe(times)
    startJobs()
  }
  trial.stop(id)
  stopJobs()
})

test('a job that waits behind another isn’t given up with it', async () => {
  const begun: number[] = []
  const trial = job<{ n: number }>('queued', ({ n }) => new Promise(() => void begun.push(n)), {
    mostEnds: 0,
    places: new Places(1),
  })
  startJobs()
  for (const n of [1, 2]) trial.start({ n })
  await expect.poll(() => begun).toEqual([1])
  startJobs()
  const left = trial.unfinished()
  expect(left).toMatchObject([{ given: { n: 2 } }])
  trial.stop(left[0]!.id)
  stopJobs()
})

test('a job has its turns with all that comes from its caller’s address, also after a restart', async () => {
  const places: string[] = []
  const trial = job('placed', () => new Promise(() => void places.push(callersPlace())))
  startJobs()
  const id = within(new Context(() => undefined, { address: '192.0.2.1' }), () => trial.start({}))
  await expect.poll(() => places.length).toBe(1)
  stopJobs()
  startJobs()
  expect(places).toEqual(['192.0.2.1', '192.0.2.1'])
  trial.stop(id)
  stopJobs()
})

test('what an earlier version has stored is converted before anything else works with it', async () => {
  const done: string[] = []
  atStart(() => done.push('a mail'))
  job('unfinished', async () => void done.push('a job')).start({})
  convertFirst(() => void done.push('converted'))
  startJobs()
  await expect.poll(() => done.length).toBe(3)
  expect(done[0]).toBe('converted')
  stopJobs()
})

const trials = new URL('./apartTrial.ts', import.meta.url)
const callFrom = <R>(address: string, work: () => R, gone?: AbortSignal) =>
  within(new Context(() => undefined, { address, gone }), work)
const tooMuch = { error: 413, reason: 'common.tooMuchAtOnce' }

test('work apart ends at its bounds, told in a line, and fails with its own reason', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue()
  const failures = await Promise.allSettled([
    workApart<typeof endless>(trials, 'endless', undefined, { seconds: 0.5 }),
    callFrom('other', () => workApart<typeof hungry>(trials, 'hungry', undefined, { megabytes: 50 })),
    rowsApart<typeof numbers>(trials, 'numbers', 300_000),
  ])
  for (const failure of failures) expect(failure).toMatchObject({ reason: tooMuch })
  expect(log.mock.calls.flat().sort()).toEqual([
    'The work endless was ended: it took more than 0.5 s',
    expect.stringMatching(/^The work hungry was ended: .*out of memory$/),
  ])
  log.mockRestore()
  const refused = workApart<typeof refusing>(trials, 'refusing', 'trial.broken')
  await expect(refused).rejects.toMatchObject({ error: 501, reason: 'trial.broken' })
  const rows = await rowsApart<typeof numbers>(trials, 'numbers', 3)
  expect([rows.length, rows.at(2), rows.at(3), ...rows]).toEqual([3, { n: 2 }, undefined, { n: 0 }, { n: 1 }, { n: 2 }])
})

test('however much work a farm has, others have their turn, and whoever leaves gives up his own', async () => {
  const gone = new AbortController()
  const count = (farm: string) => callFrom(farm, () => rowsApart<typeof numbers>(trials, 'numbers', 3))
  const workEndlessly = () => workApart<typeof endless>(trials, 'endless', undefined, { seconds: 2 })
  const greedy = callFrom('greedy', () => Promise.allSettled([1, 2, 3].map(workEndlessly)), gone.signal)
  expect(await count('modest')).toHaveLength(3)
  gone.abort(new Failure(400, 'common.connectionLost'))
  // what is under way comes to its end: a device with little patience would never get rid of it
  const left = { reason: { reason: 'common.connectionLost' } }
  expect(await greedy).toMatchObject([{ reason: tooMuch }, left, left])
  expect(await count('greedy')).toHaveLength(3)
})
