import { afterAll, beforeAll, expect, test } from 'vitest'
import { testServer } from '../../testing.ts'
import { rowsApart, workApart } from './apart.ts'
import type { endless, hungry, numbers, refusing } from './apartTrial.ts'
import { job, startJobs, stopJobs } from './jobs.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

test.each([
  ['a job that may have ended the server', { mostEnds: 0 }, false, 1, true],
  ['one that has come further since it was begun', { mostEnds: 0 }, true, 3, false],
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

const trials = new URL('./apartTrial.ts', import.meta.url)
const tooMuch = { error: 413, reason: 'common.tooMuchAtOnce' }

test('work apart ends at its bounds, and fails with its own reason', async () => {
  const failures = await Promise.allSettled([
    workApart<typeof endless>(trials, 'endless', undefined, { seconds: 0.5 }),
    workApart<typeof hungry>(trials, 'hungry', undefined, { megabytes: 50 }),
    rowsApart<typeof numbers>(trials, 'numbers', 300_000),
  ])
  for (const failure of failures) expect(failure).toMatchObject({ reason: tooMuch })
  const refused = workApart<typeof refusing>(trials, 'refusing', 'trial.broken')
  await expect(refused).rejects.toMatchObject({ error: 501, reason: 'trial.broken' })
  const rows = await rowsApart<typeof numbers>(trials, 'numbers', 3)
  expect([rows.length, rows.at(2), rows.at(3), ...rows]).toEqual([3, { n: 2 }, undefined, { n: 0 }, { n: 1 }, { n: 2 }])
})
