/*
 * Takes one evidence through insert, change and removal by its owner on a running test server,
 * while a second user's change and removal are refused in between. Both follow the same
 * publication, and the test waits on what reaches the owner before it compares, as a finished call
 * doesn't mean that the follower has the data yet.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { testServer } from '../../platform/testing.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

test('an evidence is kept, changed and removed by its own farm alone', async () => {
  const [jana, karel] = [await server.person('jana@farma.cz'), await server.person('karel@statek.cz')]
  for (const person of [jana, karel]) await person.follow('Orvana_ManuresReports_All')
  const kept = () => jana.all('Kelmora.ManuresReports')
  const evidence = { name: 'Rok 2025', year: 2025, land_area_ha: 120.5, arable_land_area_ha: 98 }
  await jana.call('Orvana_ManuresReportInsert', evidence)
  await jana.until(() => kept().length === 1)
  expect(kept()).toMatchObject([{ ...evidence, version: 1, user_id: jana.userId, categories_l1: [] }])

  const { _id } = kept()[0]!
  await expect(karel.call('Orvana_ManuresReportInsert', { ...evidence, _id, name: 'Cizí' })).rejects.toBeDefined()
  await expect(karel.call('Orvana_ManuresReports_Remove', { _id })).rejects.toMatchObject({ error: 404 })
  // With an _id the same method changes the kept record and adds none; its name shows that the
  // refused change left no trace.
  await jana.call('Orvana_ManuresReportInsert', { ...evidence, _id, nitrogen_rule: true })
  await jana.until(() => kept()[0]?.nitrogen_rule === true)
  expect(kept()).toMatchObject([{ _id, name: 'Rok 2025' }])
  expect(karel.all('Kelmora.ManuresReports')).toEqual([])

  await jana.call('Orvana_ManuresReports_Remove', { _id })
  await jana.until(() => !kept().length)
})
