/*
 * Tests the lists of fields through a running server: filters, pages, villages, mass archiving and
 * the settings of each user. `beforeAll` builds one set of fields that all tests share, and the
 * expected counts rest on it, so a test that added or archived Jana's fields would upset the
 * others. Most calls go through a client; those about long work run directly as Eva, who has a
 * thousand fields.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { EagriLandAreasApi } from '../../eagri/data/landBlocks.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer, turnsDuring } from '../../platform/testing.ts'
import { type Field, Fields, FieldsApi } from '../data/fields.ts'
import { getOutlines } from '../data/outlines.ts'
import { knowCrops } from './testing.ts'
import './index.ts'
import '../../eagri/server/index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
/** Has very many fields. */
let eva: Client
/**
 * Ids by field name, filled by `add`, so that tests can ask for a field by the name it was given.
 */
const ids: Record<string, string> = {}
const since = new Date(2020, 0, 1)
/**
 * Months count from zero, so this is 1 June 2024, inside the crops' validity from 1 January to 31
 * December.
 */
const now = new Date(2024, 5, 1)

const many = (name: string) => Array.from({ length: 1000 }, (_, i) => `${name} ${i}`)

beforeAll(async () => {
  server = await testServer()
  knowCrops('oats')
  jana = await server.person('jana@farma.cz')
  const karel = await server.person('karel@statek.cz')
  const add = async (who: Client, name: string, size: number, village: string, crop?: string) => {
    const district = { KUNAZEV: village, KUNAZEV_na: village, KUKOD: village }
    const field = { name, size, valid_from: since, land_area: { KULTURA: 'R', district } }
    const land_area_id = (ids[name] = await who.call<string>('Orvana_Fields_CreateField', field))
    const valid = { valid_from: new Date(2024, 0, 1), valid_to: new Date(2024, 11, 31) }
    if (crop) await who.call('Orvana_FieldCrops_SubmitFieldsCrop', { land_area_id, crop_id: crop, ...valid })
  }
  // Size equals the number, which makes the order by size easy to read. Numbers 3, 6, 9 and 12 lie
  // in Ves and the other eight in Lhota; only 1 and 2 have oats.
  for (let i = 1; i <= 12; i++) await add(jana, `Lán ${i}`, i, i % 3 ? 'Lhota' : 'Ves', i < 3 ? 'oats' : undefined)
  // This field ended in 2020 yet has oats for 2024. It is larger than the twelve, so it would head
  // the lists if ended fields were let in.
  await add(jana, 'Bývalé', 30, 'Lhota', 'oats')
  await jana.call('Orvana_Fields_UpdateFieldValidity', { _id: ids['Bývalé'], valid_from: since, valid_to: since })
  await add(jana, 'V archivu', 31, 'Ves')
  await jana.call('Orvana_Fields_ArchiveField', { _id: ids['V archivu'] })
  // Belongs to another user and is the largest of all, so it would come first in Jana's lists if
  // ownership were not kept.
  await add(karel, 'Lán souseda', 50, 'Lhota', 'oats')
  eva = await server.person('eva@lany.cz')
  // Inserted straight into the collection instead of through a thousand method calls. These fields
  // have no size, village or entry in `ids`.
  for (const name of many('Lán')) Fields.direct.insert({ user_id: eva.userId!, name, valid_from: since })
})
afterAll(() => server.close())

const names = (fields: readonly Field[]) => fields.map(field => field.name)

// `allCount` counts all matches before paging. For example, "lán 1" matches 12, 11, 10 and 1;
// skipping one and taking two leaves 11 and 10, with a count of 4. Without a crop there are 12 - 2
// = 10.
test.each([
  ['the largest first', { limit: 3 }, ['Lán 12', 'Lán 11', 'Lán 10'], 12],
  ['the next page', { limit: 2, skip: 3 }, ['Lán 9', 'Lán 8'], 12],
  ['a name, paged as well', { search: 'lán 1', limit: 2, skip: 1 }, ['Lán 11', 'Lán 10'], 4],
  ['archived fields alone', { archived: true }, ['V archivu'], 1],
  ['fields with a crop', { search_crop_id: 'oats' }, ['Lán 2', 'Lán 1'], 2],
  ['fields without a crop', { search_crop_id: '0', limit: 1 }, ['Lán 12'], 10],
  ['crops by their name', { search: 'oats' }, ['Lán 2', 'Lán 1'], 2],
  ['a village', { cadastral_area: 'Ves', limit: 1 }, ['Lán 12'], 4],
  ['no such land use', { cultures: ['T'] }, [], 0],
  ['keys of the screen itself', { season: 2024, search: null, limit: 1 }, ['Lán 12'], 12],
])('%s', async (_, filters, found, allCount) => {
  const answer = await jana.call<{ fields: Field[] }>('Orvana_Fields_GetFieldsFilteredList', {
    validIn: now,
    ...filters,
  })
  expect({ ...answer, fields: names(answer.fields) }).toEqual({ fields: found, allCount })
})

test('an id finds its field alone, and those of an activity stay listed when they have ended', async () => {
  const list = (filters: object) =>
    jana.call<{ fields: Field[] }>('Orvana_Fields_GetFieldsFilteredList', { validIn: now, limit: 1, ...filters })
  expect(names((await list({ search: `id: ${ids['Lán 5']}` })).fields)).toEqual(['Lán 5'])
  expect(names((await list({ search: `id:${ids['Lán souseda']}` })).fields)).toEqual([])
  // The ended field is found when asked for by id, the archived one and the neighbour's are not.
  // Those two are larger, 31 and 50 against 30, so with a limit of 1 either would take its place
  // if let through.
  expect(names((await list({ ids: [ids['Bývalé'], ids['V archivu'], ids['Lán souseda']] })).fields)).toEqual(['Bývalé'])
})

test('fields come by villages, each with its own pages', async () => {
  const ask = (filters: object) =>
    jana.call<{ districts: Record<string, { fields: Field[]; count: number }> }>(
      'Orvana_Fields_GetFieldsForDistrict',
      { validIn: now, ...filters },
      true,
    )
  expect(await jana.call('Orvana_Fields_GetDistricts', { validIn: now })).toEqual(['Lhota', 'Ves'])
  const { districts } = await ask({ districts: ['Ves', 'Lhota'], limit: 2 })
  // Comparing entries rather than objects also checks that villages come in the order asked for,
  // Ves before Lhota.
  expect(Object.entries(districts).map(([name, { fields, count }]) => [name, names(fields), count])).toEqual([
    ['Ves', ['Lán 12', 'Lán 9'], 4],
    ['Lhota', ['Lán 11', 'Lán 10'], 8],
  ])
  // A limit of -1 lifts the page size. Here `count` is what remains after the skip, 8 - 2 = 6, not
  // the whole village.
  const next = await ask({ districts: ['Lhota'], limit: -1, skip: 2 })
  expect(next.districts.Lhota).toMatchObject({ count: 6, fields: { length: 6 } })
  expect(await ask({})).toBeUndefined()
})

test.each<[string, () => Promise<unknown>]>([
  ['very many villages are', () => FieldsApi.getFieldsForDistrict.call({ validIn: now, districts: many('Lhota') })],
  ['very many fields are', () => FieldsApi.getByIds.call(many('Lán'))],
  ['very many outlines are', () => getOutlines.call(many('Lán'))],
  ['the bounds of all land are', () => EagriLandAreasApi.getBoundaries.call()],
  ['a page with a text is', () => FieldsApi.getFieldsFilteredList.call({ search: 'x', limit: 1 })],
  ['all fields with a text are', () => FieldsApi.getFieldsFiltered.call({ search: 'x' })],
  ['the villages of a text are', () => FieldsApi.getDistricts.call({ search: 'x' })],
])('others have their turn while %s asked for', async (_, asking) => {
  // `asUser` makes Eva the caller without going through a client. The work has to leave more than
  // five turns to others, so a method that ran through in one go would fail even with a right
  // result.
  expect(await turnsDuring(() => asUser(eva.userId, asking))).toBeGreaterThan(5)
})

test('an empty filter archives nothing', async () => {
  await expect(jana.call('Orvana_Fields_RemoveFieldsByFilters', {})).rejects.toMatchObject({ error: 501 })
  await expect(jana.call('Orvana_Fields_RemoveFieldsByFilters', { source: '' })).rejects.toMatchObject({ error: 501 })
  await jana.call('Orvana_Fields_RemoveFields', { cids: [] })
  // An empty list of ids is accepted while the two filters are refused, so only the count shows
  // that nothing went: still the twelve valid fields.
  const { allCount } = await jana.call<{ allCount: number }>('Orvana_Fields_GetFieldsFilteredList', { validIn: now })
  expect(allCount).toBe(12)
})

test('everybody keeps his own way of looking at the list', async () => {
  // A new person who hides the outer `eva` within this test and starts without settings.
  const eva = await server.person('eva@farma.cz')
  const settings = (who: Client) => who.call('Orvana_FieldsSettings_GetSettings')
  const save = (who: Client, changes: object) => who.call('Orvana_FieldsSettings_SubmitSettings', changes)
  await save(jana, { _id: jana.userId, showTable: true, defaultSort: 'landAreaAsc' })
  // Sends `showTable` alone; the sort order saved before has to survive, so saving merges the
  // changes into what is there.
  await save(jana, { _id: jana.userId, showTable: false })
  // The `_id` has to be the caller's own. Eva's settings staying undefined below shows that the
  // refused call wrote nothing.
  await expect(save(jana, { _id: eva.userId, showTable: true })).rejects.toMatchObject({ error: 601 })
  expect(await settings(jana)).toEqual({ showTable: false, defaultSort: 'landAreaAsc' })
  expect(await settings(eva)).toBeUndefined()
})
