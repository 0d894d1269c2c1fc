import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../eagri/server/index.ts'
import { asUser } from '../../platform/server.ts'
import { testServer } from '../../platform/testing.ts'
import { Fields } from '../data/fields.ts'
import { FieldsGroups, groupOn } from '../data/fieldsGroups.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

test('a group counts the land that it has on the day, and the rest when it comes back', async () => {
  const jana = await server.person('jana@farma.cz')
  const add = (size: number, dates: object = {}) =>
    asUser(jana.userId, () => Fields.insert({ name: 'Louka', size, valid_from: new Date(2020, 0, 1), ...dates }))
  const [archived, ended] = [add(5.34), add(2, { valid_to: new Date(2024, 11, 31) })]
  const land_areas = [add(12.41), archived, ended].map(land_area_id => ({
    land_area_id,
    covered_area: Fields.findOne(land_area_id)!.size,
  }))
  await jana.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name: 'Louky', land_areas })
  const on = (year: number) => {
    const group = groupOn(FieldsGroups.findOne({ name: 'Louky' })!, new Date(year, 5, 1))
    return [group.land_areas.length, Math.round(group.covered_area * 100) / 100]
  }
  expect([on(2024), on(2025)]).toEqual([
    [3, 19.75],
    [2, 17.75],
  ])
  await jana.call('Orvana_Fields_ArchiveField', { _id: archived })
  expect(on(2025)).toEqual([1, 12.41])
  await jana.call('Orvana_Fields_UnArchiveField', { _id: archived })
  expect(on(2025)).toEqual([2, 17.75])
})
