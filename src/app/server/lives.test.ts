/*
 * Plays the `life` of each area that has one on a test server, under a clock that the test sets.
 * The seed decides which life is played, and openFarm gives it a farm with a farmer and a driver.
 */
import { globSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { test, vi } from 'vitest'
import { Users } from '../../accounts/data/users.ts'
import { Life, type LifeOfArea, Lives, testServer } from '../../platform/testing.ts'
import { loadAreas } from './areas.ts'

// `npm run lives` plays on with other seeds.
const seed = Number(process.env.LIVES_SEED ?? 1)
/**
 * With 0 one life is still played. It has to stay below 60, for the test itself ends after an
 * hour.
 */
const minutes = Number(process.env.LIVES_MINUTES ?? 0)
const busy = process.env.LIVES_AREAS?.split(',')

/** A Monday in spring: the farm has a year behind it and a harvest before it. */
const BEGIN = new Date('2026-03-02T08:00Z')

async function livesOfAreas(): Promise<Lives> {
  await loadAreas()
  const source = join(import.meta.dirname, '..', '..')
  const found: Record<string, LifeOfArea> = {}
  // Sorted, so that the order of areas does not hang on the file system.
  for (const file of globSync('*/server/life.ts', { cwd: source }).toSorted()) {
    const { life } = (await import(join(source, file))) as { life: LifeOfArea }
    found[basename(dirname(dirname(file)))] = life
  }
  return new Lives(found, busy)
}

async function openFarm() {
  vi.setSystemTime(BEGIN)
  const server = await testServer()
  const farmer = await server.person('jana@farma.cz')
  const companyId = Users.findOne(farmer.userId)!.companyId!
  const roles = { [companyId]: ['activities.owner.view', 'activities.owner.edit'] }
  const driver = await server.person('ridic@farma.cz', { companyId, roles })
  return { life: new Life(farmer, driver, now => vi.setSystemTime(now)), close: () => server.close() }
}

test('whatever people do on a farm, in any order, its laws hold', async () => {
  // Only Date is faked: timers go on, and performance.now() below measures real time.
  vi.useFakeTimers({ toFake: ['Date'] })
  const lives = await livesOfAreas()
  const end = performance.now() + minutes * 60_000
  let next = seed
  // Seeds count upwards from the first: 1, 2, 3.
  do await lives.play(next++, 6, openFarm)
  while (performance.now() < end)
}, 3_600_000)
