import { afterAll, beforeAll, expect, test } from 'vitest'
import { Users } from '../../platform/data.ts'
import { asUser, closeData, openPlatform } from '../../platform/server.ts'
import { FilterSetsApi } from '../data/filterSets.ts'
import { UserSettingsApi } from '../data/userSettings.ts'
import './index.ts'

let farmer = ''
let colleague = ''
let driver = ''
let neighbour = ''

beforeAll(() => {
  openPlatform()
  farmer = Users.insert({ companyId: 'farm' })
  colleague = Users.insert({ companyId: 'farm', roles: { farm: ['companyUser', 'fields.edit'] } })
  driver = Users.insert({ companyId: 'farm', roles: { farm: ['companyUser', 'activities.owner.edit'] } })
  neighbour = Users.insert({ companyId: 'next door' })
})
afterAll(closeData)

const submit = (user: string, set: object) => asUser(user, () => FilterSetsApi.createOrUpdateFilterSet.call(set))
const list = (user: string, type: string) => asUser(user, () => FilterSetsApi.findByFilters.call({ type }))
const period = { dateFrom: new Date(2024, 4, 1), dateTo: new Date(2024, 4, 31) }

test.each([
  [
    'a named period',
    { presetDate: 'current-month', ...period, crop: 'wheat' },
    { presetDate: 'current-month', crop: 'wheat' },
  ],
  ['a period set by hand', { presetDate: 'custom', ...period }, { presetDate: 'custom', ...period }],
])('%s is stored with the dates that it needs', async (_, filters, stored) => {
  const set = await submit(farmer, { title: 'Jaro', type: 'machine', filters })
  expect(set).toMatchObject({ filters: stored, company_id: 'farm', user_id: farmer })
  expect((await asUser(farmer, () => FilterSetsApi.findById.call({ _id: set._id! })))?.filters).toEqual(stored)
})

test('a farm shares its sets, and its neighbour has no part in them', async () => {
  const { _id } = await submit(farmer, { title: 'Sláva <b>', type: 'rentals', filters: { lv: 5 } })
  await submit(colleague, { _id, title: 'Louky', type: 'rentals', filters: { lv: 6 } })
  expect((await list(farmer, 'rentals')).items).toMatchObject([{ title: 'Louky', filters: { lv: 6 }, user_id: farmer }])

  expect(await list(neighbour, 'rentals')).toEqual({ items: [], totalItems: 0 })
  await expect(submit(neighbour, { _id, title: 'Moje', type: 'rentals' })).rejects.toMatchObject({ error: 404 })
  await asUser(neighbour, () => FilterSetsApi.removeFilterSet.call({ _id }))
  expect((await list(farmer, 'rentals')).totalItems).toBe(1)

  await asUser(colleague, () => FilterSetsApi.removeFilterSet.call({ _id }))
  expect((await list(farmer, 'rentals')).totalItems).toBe(0)
})

test('whoever may change nothing else changes and deletes only his own sets', async () => {
  const remove = (_id?: string) => asUser(driver, () => FilterSetsApi.removeFilterSet.call({ _id }))
  const [farms, own] = [await submit(farmer, { title: 'Žně', type: 'own' }), await submit(driver, { type: 'own' })]
  await expect(remove(farms._id)).rejects.toMatchObject({ error: 601 })
  await expect(submit(driver, { _id: farms._id, title: 'Moje', type: 'own' })).rejects.toMatchObject({ error: 601 })
  await submit(driver, { _id: own._id, title: 'Moje', type: 'own' })
  await remove(own._id)
  expect((await list(farmer, 'own')).items).toMatchObject([{ title: 'Žně' }])
})

test('a page of a list has the whole number beside it', async () => {
  for (const title of ['C', 'A', 'B']) await submit(farmer, { title, type: 'contracts' })
  const page = (asked: object) =>
    asUser(farmer, () => FilterSetsApi.findByFilters.call({ type: 'contracts', ...asked }))
  const titles = async (asked: object) => (await page(asked)).items.map(({ title }) => title)
  expect(await titles({ page: 0, itemsPerPage: 0, sortBy: ['title'], sortDesc: [false] })).toEqual(['A', 'B', 'C'])
  expect(await titles({ page: 2, itemsPerPage: 2, sortBy: ['title'], sortDesc: [true] })).toEqual(['A'])
  expect((await page({ page: 2, itemsPerPage: 2 })).totalItems).toBe(3)
})

test("a colleague's set can be the default of one's own list", async () => {
  const set = await submit(colleague, { title: 'Traktory', type: 'machine' })
  const own = (filterSet: object, unset?: boolean) =>
    asUser(farmer, () => UserSettingsApi.setUserDefaultFilterSet.call({ filterSet: filterSet as never, unset }))
  const known = (user: string) =>
    asUser(user, () => UserSettingsApi.getUserDefaultFilterSet.call({ filterSetType: 'machine' }))
  await own(set)
  expect([await known(farmer), await known(colleague)]).toEqual([set._id, undefined])
  await own(set, true)
  expect(await known(farmer)).toBeUndefined()
})

test('a table keeps its columns while another one gets its own', async () => {
  const save = (tables: Record<string, string[]>) =>
    asUser(farmer, () => UserSettingsApi.saveTablesSettings.call(tables))
  await save({ 'refueling-RefuelingTable': ['date', 'amount'] })
  await save({ other: ['name'] })
  expect((Users.findOne(farmer)?.profile as { tablesSettings: object }).tablesSettings).toEqual({
    'refueling-RefuelingTable': ['date', 'amount'],
    other: ['name'],
  })
  await expect(save({ other: [{ $gt: '' }] as never })).rejects.toThrow()
})

test('nobody saves so many or so large sets that his colleagues wait for them', async () => {
  const many = {
    title: 'Pole',
    type: 'many',
    filters: { field: Array.from({ length: 1000 }, (_, i) => `${i}`.padStart(24, '0')) },
  }
  const { _id } = await submit(neighbour, many)
  for (let i = 1; i < 100; i++) await submit(neighbour, { type: 'many' })
  await expect(submit(neighbour, many)).rejects.toMatchObject({ error: 413 })
  await submit(neighbour, { ...many, _id })
  await expect(submit(neighbour, { _id, filters: { field: 'x'.repeat(30_000) } })).rejects.toThrow()
})
