/*
 * Asks a running test server which works still lack something that the book needs. One farm is
 * made before the tests and shared by them, so the first test narrows its question by type and
 * year, and the second makes a field of its own for each case and asks for that field only.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../activities/server/index.ts'
import { EagriPlantsProtections } from '../../eagri/data/codeLists/index.ts'
import '../../eagri/server/index.ts'
import '../../fields/server/index.ts'
import type { LackingWork } from '../data/lacking.ts'
import './index.ts'
import { testFarm } from './testFarm.ts'

let farm: Awaited<ReturnType<typeof testFarm>>
beforeAll(async () => void (farm = await testFarm()))
afterAll(() => farm.server.close())

test('a fertilising whose fertiliser nobody entered is no row of the book, yet the book names it', async () => {
  const { feed, jana, newField, server, work } = farm
  const field = newField('Lán')
  feed({ [field]: 10 }, '2026-03-01', 50)
  // Only this work is expected back. The next three each miss the question in one way: the day
  // lies in 2025, the type is not asked for, or the work is archived.
  const bare = work('fertilizing', { [field]: 10 }, '2026-03-10')
  work('fertilizing', { [field]: 10 }, '2025-03-10')
  work('spraying', { [field]: 10 }, '2026-03-10')
  work('fertilizing', { [field]: 10 }, '2026-03-11', { archived: new Date() })

  const asked = { types: ['fertilizing'], from: new Date('2026-01-01'), to: new Date('2026-12-31') }
  const ask = (who = jana) => who.call<{ works: LackingWork[]; count: number }>('Orvana_Reports_GetLackingWorks', asked)
  expect(await ask()).toMatchObject({
    count: 1,
    works: [{ activity_id: bare, fields: ['Lán'], lacks: ['fertilizer'] }],
  })
  expect(await ask(await server.person('karel@statek.cz'))).toMatchObject({ count: 0, works: [] })
})

// The last column is undefined where the work should not be listed: no work comes back then, so
// works[0]?.lacks is undefined too.
test.each<[what: string, approved: string[], reason: string | undefined, lacks: string[] | undefined]>([
  ['the only thing that its product is approved against', ['fuzariózy klasů'], undefined, undefined],
  ['one of several, whose name has a comma', ['pýr, ovsík', 'bodlák'], 'pýr, ovsík', undefined],
  ['nobody knows which of several', ['pýr', 'bodlák'], undefined, ['purpose']],
  ['nothing that the register knows', [], undefined, ['purpose']],
])('a spraying against %s', async (what, approved, reason, lacks) => {
  const { jana, newField, work } = farm
  EagriPlantsProtections.insert({ _id: what, OJP: what, ROZHODNUTI: { POUZITI: approved.map(SO => ({ SO })) } })
  const used = { input_type: 'protection', input_id: what, dose: 1, dose_unit: 'l/ha', store_item_id: '-1' }
  const field = newField(what)
  // Without a reason nothing is spread in, so the input has no protection key at all.
  const inputs = [{ ...used, ...(reason && { protection: { reason } }) }]
  work('spraying', { [field]: 10 }, '2026-05-10', { inputs })
  const asked = { types: ['spraying'], fieldIds: [field] }
  const { works } = await jana.call<{ works: LackingWork[] }>('Orvana_Reports_GetLackingWorks', asked)
  expect(works[0]?.lacks).toEqual(lacks)
})
