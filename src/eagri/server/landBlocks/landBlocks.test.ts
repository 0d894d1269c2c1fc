/*
 * Calls the land block methods on a test server as one signed-in person and compares the answers
 * and stored records. The blocks put in at the start are shared, and later tests add more that
 * stay, so the order counts: the exact lists of codes in the first test hold only before those
 * additions. Sizes and dates lie close to the limits that the methods keep.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../../accounts/server/index.ts'
import { asUser } from '../../../platform/server.ts'
import { type Client, testServer, turnsDuring } from '../../../platform/testing.ts'
import { type Field, Fields } from '../../../fields/data/fields.ts'
import type { FieldsOnBlock } from '../../../fields/data/fieldsOnBlock.ts'
import { EagriLandAreas, EagriLandAreasApi, type FieldsCheck, type LandBlock } from '../../data/landBlocks.ts'
import '../../../fields/server/index.ts'
import '../../../eagri/server/index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client

/**
 * Without a third argument VYMERA is '1', whatever size the block itself has.
 */
const version = (PLATNOSTOD: string, PLATNOSTDO: string | null, VYMERA = '1') => ({ PLATNOSTOD, PLATNOSTDO, VYMERA })
/**
 * Three corners and the first one again, which closes the ring.
 */
const square = {
  type: 'Polygon' as const,
  coordinates: [
    [
      [15.6, 49.4],
      [15.61, 49.4],
      [15.61, 49.41],
      [15.6, 49.4],
    ],
  ],
}

/**
 * IDDPB and ZKOD are the same text, so a test can ask by either. Later keys win: the VYMERA of a
 * version replaces the one made from size, and a polygon of undefined in `more` leaves the block
 * without an outline.
 */
const add = (ZKOD: string, size: number, land: object, more: object = {}) =>
  asUser(jana.userId, () =>
    EagriLandAreas.insert({
      created: new Date(),
      size,
      land_area: { IDDPB: ZKOD, ZKOD, CTVEREC: '660-1120', VYMERA: String(size), ...land },
      polygon: square,
      ...more,
    }),
  )

beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  add('1201/1', 12.5, version('2015-05-01', null, '12.5'))
  add('a.b', 13.5, version('2015-05-01', null, '13.5'))
  // This block tests two limits: 13.51 is just over a hectare from 12.5, and its name would match
  // 'a.b' if the dot were read as a pattern.
  add('axb', 13.51, version('2020-01-01', null), { land_area_hist: [version('2015-05-01', '2019-12-31')] })
  add('ended', 2, version('2015-05-01', '2019-12-31'), { land_area_hist: [version('2015-05-01', '2019-12-31')] })
  // It begins in 2030 and has no past records, yet the lists below expect it on both days asked
  // for.
  add('unknown', 3, version('2030-01-01', null))
})
afterAll(() => server.close())

/**
 * Sorted, so that the order of the answer doesn't matter.
 */
const codes = async (filters: object) => {
  const { landAreas } = await jana.call<{ landAreas: LandBlock[] }>(
    'Orvana_EagriLandAreas_GetLandAreasFiltered',
    filters,
  )
  return landAreas.map(block => block.land_area!.ZKOD).sort()
}

// A search for 12,5 reaches 13.5, exactly one hectare away. The day in 2019 is given with an hour
// in the afternoon, and a version that ends on that day must still count.
test.each([
  ['today', {}, ['1201/1', 'a.b', 'axb', 'unknown']],
  ['the last day of a version', { validIn: new Date(2019, 11, 31, 15) }, ['1201/1', 'a.b', 'axb', 'ended', 'unknown']],
  ['a size, a hectare up and down', { search: '12,5' }, ['1201/1', 'a.b']],
  ['no size for 0', { search: '0' }, ['1201/1', 'a.b', 'axb', 'unknown']], // the square has one
  ['signs as they stand', { search: 'a.b' }, ['a.b']],
])('blocks are found by %s', async (_, filters, expected) => {
  expect(await codes(filters)).toEqual(expected)
})

test('lists and their sums have the hectares of the day', async () => {
  const district = { KUNAZEV: 'Lhota' }
  const land_area_hist = [version('2015-05-01', '2019-12-31', '4.5'), version('2020-01-01', null, '5')]
  add('measured anew', 5, { ...version('2020-01-01', null, '5'), district }, { land_area_hist })
  // On 1 January 2016 the older version holds, so the count of hectares, the list and the
  // districts must all say 4.5 and not the present 5.
  const asked = { search: 'measured anew', districts: ['Lhota'], validIn: new Date(2016, 0, 1) }
  const { allCount, detailed } = await jana.call<{ allCount: number; detailed: { land_area_ha: number } }>(
    'Orvana_EagriLandAreas_GetStats',
    asked,
  )
  expect([allCount, detailed.land_area_ha]).toEqual([1, 4.5])
  const land = { size: 4.5, land_area: { VYMERA: '4.5' } }
  expect(await jana.call('Orvana_EagriLandAreas_GetLandAreasFiltered', asked)).toMatchObject({ landAreas: [land] })
  expect(await jana.call('Orvana_EagriLandAreas_GetLandAreasForDistrict', asked)).toMatchObject({
    districts: { Lhota: { fields: [land] } },
  })
  // Taken away again, so that later tests don't meet this block.
  EagriLandAreas.remove({ 'land_area.ZKOD': 'measured anew' })
})

test('others have their turn while somebody asks for very many districts', async () => {
  const districts = Array.from({ length: 1000 }, (_, i) => `Lhota ${i}`)
  const asking = () => EagriLandAreasApi.getLandAreasForDistrict.call({ districts })
  // What the call answers isn't looked at; only the number of turns counts, and it must exceed 40
  // for a thousand districts.
  expect(await turnsDuring(() => asUser(jana.userId, asking))).toBeGreaterThan(40)
})

test('the list of a block’s fields says which there are, and nobody else’s', async () => {
  const update = (fields: object[], code = '1201/1') =>
    jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', { code, square: '660-1120', fields })
  const fields = async () => {
    const listed = await jana.call<{ fields: Field[] }>('Orvana_Fields_GetFieldsFilteredList', {})
    return listed.fields
  }
  // The entry names a foreign owner, but the stored field must have the caller's user_id. It sends
  // no outline either, and gets the block's.
  await update([{ name: 'Celé', size: 12.5, user_id: 'somebody', company_id: 'else' }])
  const [whole] = await fields()
  expect(whole).toMatchObject({ name: 'Celé', polygon: square, land_area: { ZKOD: '1201/1' } })
  const stored = await jana.call<Field>('Orvana_Fields_GetById', whole!._id)
  expect(stored).toMatchObject({ user_id: jana.userId, can_update: true })

  const valid_to = new Date(2050, 4, 3, 10)
  // The first entry has an id and changes the stored field; the second has none and begins a new
  // one. With two in the list can_update turns false, and an end at ten o'clock moves to the last
  // millisecond of its day.
  await update([
    { ...whole, size: 6.25, valid_to },
    { name: 'Druhá půlka', size: 6.2 },
  ])
  expect((await fields()).map(field => field.name).sort()).toEqual(['Celé', 'Druhá půlka'])
  const half = (await fields()).find(field => field.name === 'Celé')!
  expect(await jana.call('Orvana_Fields_GetById', half._id)).toMatchObject({
    can_update: false,
    valid_to: new Date(2050, 4, 3, 23, 59, 59, 999),
  })

  const validIn = new Date()
  const check = await jana.call<FieldsCheck>('Orvana_EagriLandAreas_CheckFields', { eagriUserName: '-1', validIn })
  const faults = check.mismatchFields.map(({ landArea, fieldsArea }) => [landArea.land_area!.ZKOD, fieldsArea])
  // The halves make 6.25 + 6.2 = 12.45 on a block of 12.5, and the missing 0.05 is enough to be
  // told.
  expect(faults).toContainEqual(['1201/1', 12.45])
  expect(check).toMatchObject({ activeFieldsCount: 2, activeFieldsArea: 12.45, missingLandAreas: [] })

  // An empty list is a valid one and archives both halves, whereas removing blocks without any
  // filter must be refused.
  await update([])
  expect(await fields()).toEqual([])
  await expect(jana.call('Orvana_EagriLandAreas_RemoveByFilters', {})).rejects.toMatchObject({ error: 501 })
})

// The sums are 13.06, 13.11 and 12.99 on 13.05 hectares: 0.01 off is let pass, 0.06 either way is
// told. On the small block 0.04 is the whole of it, so the least difference told has to depend on
// size.
test.each([
  ['off by what was rounded', 13.05, [6.53, 6.53], false],
  ['larger than it', 13.05, [6.53, 6.58], true],
  ['smaller than it', 13.05, [6.5, 6.49], true],
  ['missing on a small one', 0.04, [], true],
])('the check with the registry tells of a block whose fields are %s', async (name, size, parts, isTold) => {
  add(name, size, version('2015-05-01', null, String(size)), { polygon: undefined })
  const { land_area } = EagriLandAreas.findOne({ 'land_area.ZKOD': name })!
  const valid_from = new Date(2020, 0, 1)
  // Inserted straight into the collection, so the sums arise without the update by list having a
  // say.
  for (const size of parts) asUser(jana.userId, () => Fields.insert({ name, size, valid_from, land_area }))
  const asked = { eagriUserName: '-1', validIn: new Date() }
  const { mismatchFields } = await jana.call<FieldsCheck>('Orvana_EagriLandAreas_CheckFields', asked)
  // Blocks and fields of the earlier rows are still there, so the answer is searched for this
  // row's block instead of being compared whole.
  expect(mismatchFields.some(({ landArea }) => landArea.land_area!.ZKOD === name)).toBe(isTold)
})

test('parts that begin later are shown, stay one when they are entered again, and never double the land', async () => {
  add('8120458', 12.22, version('2015-05-01', null, '12.22'))
  const block = async (day = new Date()) => {
    const { fields, later } = await jana.call<FieldsOnBlock>('Orvana_EagriNG_GetFieldsByIddpb', '8120458', day)
    return { fields, later, names: [fields, later].map(list => list.map(({ name }) => name).sort()) }
  }
  const update = (fields: object[]) =>
    jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', { code: '8120458', square: '660-1120', fields })
  // The whole ends one millisecond before the parts begin, so at no instant do both count.
  const [end, valid_from] = [new Date(2049, 11, 31, 23, 59, 59, 999), new Date(2050, 0, 1)]
  await update([{ name: 'U Olší', size: 12.22, valid_from: new Date(2020, 0, 1) }])
  const [whole] = (await block()).fields
  const parts = ['Olše A', 'Olše B'].map(name => ({ name, size: 6.11, valid_from }))

  const refused = { error: 409 }
  // From 2050 on there would be 12.22 + 6.11 + 6.11 = 24.44 hectares on a block of 12.22. The next
  // line makes sure that nothing of the refused list was stored.
  await expect(update([{ ...whole }, ...parts])).rejects.toMatchObject(refused) // the whole goes on beside its parts
  expect((await block()).names).toEqual([['U Olší'], []])

  const list = [{ ...whole, valid_to: end }, ...parts]
  // The second round sends the parts without ids once more. They must be recognised as those
  // already stored, or four would be listed.
  for (const _ of ['first', 'again']) {
    await update(list)
    expect((await block()).names).toEqual([['U Olší'], ['Olše A', 'Olše B']])
    expect((await block(valid_from)).names).toEqual([['Olše A', 'Olše B'], []])
  }
  const other = { name: 'Olše C', size: 6.11, valid_from: new Date(2050, 5, 1) }
  // The list leaves out the two parts already stored, but they still count: with the third there
  // would be 18.33 hectares from June 2050.
  await expect(update([list[0]!, other])).rejects.toMatchObject(refused)
  // Taking the end away brings the whole back beside its parts, 24.44 hectares again, though the
  // list itself has a single entry.
  await expect(update([{ ...whole, valid_to: null }])).rejects.toMatchObject(refused)
  await update([{ ...whole, name: 'U Olšin', valid_to: end }])
})

test('a size is what the outline bears out, and without an outline what a field can have', async () => {
  add('drawn', 40.6, version('2015-05-01', null, '40.6'))
  add('bare', 0, version('2015-05-01', null, '0'), { polygon: undefined })
  const update = (code: string, size: number, more = {}) =>
    jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', {
      code,
      square: '660-1120',
      fields: [{ name: code, size, ...more }],
    })
  // Matched by reason, so a refusal on other grounds doesn't pass for this one.
  const tooMuch = { reason: 'fields.outline.lessLand' }
  await expect(update('drawn', 9999)).rejects.toMatchObject(tooMuch)
  await expect(update('drawn', 0.004)).rejects.toMatchObject({ reason: 'fields.list.sizeTooSmall' })
  await update('drawn', 20)
  const { fields } = await jana.call<FieldsOnBlock>('Orvana_EagriNG_GetFieldsByIddpb', 'drawn')
  const { _id } = fields[0]!
  // A field that exists already is held to the same limit as a new one when its size is changed.
  await expect(update('drawn', 9999, { _id })).rejects.toMatchObject(tooMuch)
  // what the registry has brought stays when something else is changed
  Fields.update(_id, { $set: { size: 43 } })
  // 43 is more than the 40.6 of the block, but the size is sent as it is stored and only the name
  // differs, so the change goes through.
  await update('drawn', 43, { _id, name: 'Jiné' })
  expect(Fields.findOne(_id)).toMatchObject({ name: 'Jiné', size: 43 })

  // This block has neither an outline nor hectares to measure against: 9999 is still refused, with
  // another error, while 12 is taken.
  await expect(update('bare', 9999)).rejects.toMatchObject({ error: 501 })
  await update('bare', 12)
})
