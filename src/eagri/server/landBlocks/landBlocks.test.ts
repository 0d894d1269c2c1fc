import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../../accounts/server/index.ts'
import { Users } from '../../../platform/data.ts'
import { asUser } from '../../../platform/server.ts'
import { type Client, testServer } from '../../../platform/testing.ts'
import type { Field } from '../../../fields/data/fields.ts'
import { EagriLandAreas, type FieldsCheck, type LandBlock } from '../../data/landBlocks.ts'
import '../../../fields/server/index.ts'
import '../../../eagri/server/index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client

const version = (PLATNOSTOD: string, PLATNOSTDO: string | null, VYMERA = '1') => ({ PLATNOSTOD, PLATNOSTDO, VYMERA })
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

beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  const { companyId } = Users.findOne(jana.userId)!
  const add = (ZKOD: string, size: number, land: object, more: object = {}) =>
    asUser(jana.userId, () =>
      EagriLandAreas.insert({
        user_id: jana.userId!,
        company_id: companyId,
        created: new Date(),
        size,
        land_area: { IDDPB: ZKOD, ZKOD, CTVEREC: '660-1120', VYMERA: String(size), ...land },
        polygon: square,
        ...more,
      }),
    )
  add('1201/1', 12.5, version('2015-05-01', null, '12.5'))
  add('a.b', 13.5, version('2015-05-01', null, '13.5'))
  add('axb', 13.51, version('2020-01-01', null), { land_area_hist: [version('2015-05-01', '2019-12-31')] })
  add('ended', 2, version('2015-05-01', '2019-12-31'), { land_area_hist: [version('2015-05-01', '2019-12-31')] })
  add('unknown', 3, version('2030-01-01', null))
})
afterAll(() => server.close())

const codes = async (filters: object) => {
  const { landAreas } = await jana.call<{ landAreas: LandBlock[] }>(
    'Orvana_EagriLandAreas_GetLandAreasFiltered',
    filters,
  )
  return landAreas.map(block => block.land_area!.ZKOD).sort()
}

test.each([
  ['today', {}, ['1201/1', 'a.b', 'axb', 'unknown']],
  ['the last day of a version', { validIn: new Date(2019, 11, 31, 15) }, ['1201/1', 'a.b', 'axb', 'ended', 'unknown']],
  ['a size, a hectare up and down', { search: '12,5' }, ['1201/1', 'a.b']],
  ['no size for 0', { search: '0' }, ['1201/1', 'a.b', 'axb', 'unknown']], // the square has one
  ['signs as they stand', { search: 'a.b' }, ['a.b']],
])('blocks are found by %s', async (_, filters, expected) => {
  expect(await codes(filters)).toEqual(expected)
})

test('the list of a block’s fields says which there are, and nobody else’s', async () => {
  const update = (fields: object[], code = '1201/1') =>
    jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', { code, square: '660-1120', fields })
  const fields = async () => {
    const listed = await jana.call<{ fields: Field[] }>('Orvana_Fields_GetFieldsFilteredList', {})
    return listed.fields
  }
  await update([{ name: 'Celé', size: 12.5, user_id: 'somebody', company_id: 'else' }])
  const [whole] = await fields()
  expect(whole).toMatchObject({ name: 'Celé', polygon: square, land_area: { ZKOD: '1201/1' } })
  const stored = await jana.call<Field>('Orvana_Fields_GetById', whole!._id)
  expect(stored).toMatchObject({ user_id: jana.userId, can_update: true })

  await update([], '')
  expect(await fields()).toHaveLength(1)
  await update([{ ...whole, size: 9999 }])
  expect(await fields()).toMatchObject([{ _id: whole!._id, size: expect.closeTo(40.6, 0) }])
  await update([{ ...whole, size: 12.5 }])

  const valid_to = new Date(2050, 4, 3, 10)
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
  expect(faults).toContainEqual(['1201/1', 12.45])
  expect(check).toMatchObject({ activeFieldsCount: 2, activeFieldsArea: 12.45, missingLandAreas: [] })

  await update([])
  expect(await fields()).toEqual([])
  await expect(jana.call('Orvana_EagriLandAreas_RemoveByFilters', {})).rejects.toMatchObject({ error: 501 })
})
