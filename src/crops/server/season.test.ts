import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import '../../accounts/server/index.ts'
import '../../eagri/server/index.ts'
import { dayOf } from '../../core/data/dates.ts'
import { EagriLandAreas } from '../../eagri/data/landBlocks.ts'
import { type FieldCrop, FieldCrops } from '../../fields/data/fieldCrops.ts'
import { type Field, Fields } from '../../fields/data/fields.ts'
import '../../fields/server/index.ts'
import { knowCrops, strip } from '../../fields/server/testing.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { hectaresOnLand, type OtherLand } from '../data/landOverTime.ts'
import { cropsOfSeason, freeOnLand, grownOnLand } from '../data/seasonCrops.ts'
import './index.ts'

vi.useFakeTimers({ toFake: ['Date'], now: new Date('2027-03-20T09:00Z') })
let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
beforeAll(async () => {
  server = await testServer()
  knowCrops('barley', 'wheat', 'rape', 'grass')
  jana = await server.person('jana@farma.cz')
})
afterAll(async () => {
  await server.close()
  vi.useRealTimers()
})

type Sown = readonly [crop_id: string, from: string, to?: string, covered_area?: number]

function fieldWith(name: string, west: number, crops: readonly Sown[], land_area?: Field['land_area']): string {
  return asUser(jana.userId, () => {
    const polygon = strip(west, west + 0.01)
    const land_area_id = Fields.insert({ name, size: 10, valid_from: new Date('2015-01-01'), polygon, land_area })
    for (const [crop_id, from, to, covered_area] of crops) {
      const time = { valid_from: new Date(`${from}T00:00`), ...(to && { valid_to: new Date(`${to}T23:59`) }) }
      FieldCrops.insert({ land_area_id, crop_id, crop_name: crop_id, covered_area, ...time, created: time.valid_from })
    }
    return land_area_id
  })
}

/** What a field grew in all seasons, as the page has it. */
async function landOf(fieldId: string) {
  const [found] = await jana.call<OtherLand[]>('Orvana_CropPlan_GetFormerLand', [fieldId])
  const land = found ?? { fieldId, former: [], later: [] }
  const ids = [fieldId, ...land.former.map(({ _id }) => _id), ...land.later.map(({ _id }) => _id)]
  return { land, crops: FieldCrops.find({ archived: null, land_area_id: { $in: ids } }).fetch() }
}

/** What the plan shows of a season on each field, by the crop's name and that of the field where it was entered. */
async function plan(fieldIds: string[], year: number) {
  const onField = ({ crop_id, land_area_id }: FieldCrop) => `${crop_id} on ${Fields.findOne(land_area_id)!.name}`
  const season = await jana.call<{ fieldId: string; fieldCrop: FieldCrop }[]>(
    'Orvana_CropPlan_OfSeason',
    fieldIds,
    year,
  )
  const onLand = await Promise.all(fieldIds.map(landOf))
  return fieldIds.map((id, i) => {
    const { land, crops } = onLand[i]!
    const cells = cropsOfSeason(grownOnLand(crops, land, year), year, Fields.findOne(id)!)
    const shown = cells.map(({ fieldCrop, clashes }) => onField(fieldCrop) + (clashes ? '!' : '')).sort()
    const ticked = season.filter(({ fieldId }) => fieldId === id).map(({ fieldCrop }) => onField(fieldCrop))
    expect(ticked.sort(), 'a season that is ticked as a whole has what the page shows').toEqual(shown)
    return shown
  })
}

test('land that was divided shows what it grew as one field, and what grows on is there once', async () => {
  const whole = fieldWith('Velké', 15, [
    ['rape', '2025-08-20', '2026-07-20', 4],
    ['barley', '2026-03-01', '2026-08-10', 6],
    ['wheat', '2026-09-25', '2027-08-10'],
  ])
  await jana.call('Orvana_Fields_CreateNewFieldsFromPolygons', whole, [strip(15, 15.004), strip(15.004, 15.01)])
  const parts = Fields.find({ previous_field_id: whole }).fetch()
  const ids = parts.map(({ _id }) => _id)
  // it was divided where the two had met
  expect(await plan(ids, 2025)).toEqual([['rape on Velké'], []])
  expect(await plan(ids, 2026)).toEqual([
    ['rape on Velké', 'wheat on Velké'],
    ['barley on Velké', 'wheat on Velké'],
  ])
  expect(await plan(ids, 2027)).toEqual(parts.map(({ name }) => [`wheat on ${name}`]))
  // the plan of last year shows the field of that time, which is not free since
  const rape = { crop_id: 'rape', valid_from: new Date('2027-08-20T00:00'), valid_to: new Date('2028-07-31T23:59') }
  await jana.call('Orvana_FieldCrops_SubmitFieldsCrop', { ...rape, land_area_id: ids[0], alone: true })
  const seasons = await Promise.all([2026, 2027, 2028].map(year => plan([whole], year)))
  expect(seasons.flat()).toEqual([
    ['barley on Velké', 'rape on Velké', 'wheat on Velké'],
    [`rape on ${parts[0]!.name}`, 'wheat on Velké'],
    [`rape on ${parts[0]!.name}`],
  ])
})

test('land that was joined shows what grew on each of its fields', async () => {
  const [code, square] = ['2', '660-1120']
  const land_area = { IDDPB: code, ZKOD: code, CTVEREC: square }
  const former = [
    fieldWith('Horní', 15.02, [['rape', '2025-08-20', '2026-07-20'], ['grass', '2026-08-20']], land_area), // prettier-ignore
    fieldWith('Dolní', 15.03, [['barley', '2026-03-01', '2026-08-10']], land_area),
    fieldWith('Úzké', 15.04, [['barley', '2026-03-10', '2026-08-01']], land_area),
  ]
  asUser(jana.userId, () => EagriLandAreas.insert({ land_area, polygon: strip(15.02, 15.05), size: 30 }))
  const fields = [{ name: 'Celé', size: 30 }]
  await jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', { code, square, fields })
  const { joined_into = '' } = Fields.findOne(former[0])!
  expect(await plan([joined_into], 2026)).toEqual([['barley on Dolní', 'grass on Horní', 'rape on Horní']])
  expect(await plan([joined_into], 2027)).toEqual([['grass on Celé']])
})

/** What each cell of a field says of a season: its crops, and their hectares where these are not all of the field. */
async function cells(fieldId: string, year: number) {
  const { land, crops } = await landOf(fieldId)
  const field = Fields.findOne(fieldId)!
  const shown = cropsOfSeason(grownOnLand(crops, land, year), year, field)
  const told = shown.map(({ fieldCrop }) => [fieldCrop.crop_id, hectaresOnLand(fieldCrop, crops, field, land, year)])
  return told.map(each => each.filter(Boolean).join(' ')).sort()
}

/** On hectares that the test says, not those of the outlines. */
async function divide(whole: string, ...sizes: number[]) {
  const borders = sizes.map((_, i) => 15 + sizes.slice(0, i + 1).reduce((sum, size) => sum + size, 0) / 1000)
  const polygons = borders.map((east, i) => strip(borders[i - 1] ?? 15, east))
  await jana.call('Orvana_Fields_CreateNewFieldsFromPolygons', whole, polygons)
  const parts = Fields.find({ previous_field_id: whole }, { sort: { size: 1 } }).fetch()
  return parts.map(({ _id }) => _id)
}

const enter = (land_area_id: string, crop_id: string, from: string, to: string) => {
  const time = { valid_from: new Date(`${from}T00:00`), valid_to: new Date(`${to}T23:59`) }
  return jana.call('Orvana_FieldCrops_SubmitFieldsCrop', { land_area_id, crop_id, ...time, alone: true })
}

test('the cells of a divided field tell what its crops had of its own land', async () => {
  const whole = fieldWith('Široké', 15, [
    ['rape', '2024-08-20', '2025-07-20', 7],
    ['wheat', '2024-09-25', '2025-08-10'],
    ['barley', '2026-03-01', '2026-08-10', 6],
    ['grass', '2026-03-01', '2026-08-10', 4],
  ])
  const [small = '', large = ''] = await divide(whole, 4, 6)
  const told = async (year: number) => [await cells(small, year), await cells(large, year)]
  expect(await told(2025), 'where nobody knows on which side it was, both have their share').toEqual([
    ['rape 2.8', 'wheat 1.2'],
    ['rape 4.2', 'wheat 1.8'],
  ])
  expect(await told(2026), 'divided where two crops had met').toEqual([['grass'], ['barley']])
  await enter(small, 'rape', '2026-08-20', '2026-11-30')
  expect(await told(2026), 'entered late on one of the parts').toEqual([['grass', 'rape'], ['barley']])

  await enter(small, 'wheat', '2027-03-25', '2027-12-31')
  await enter(large, 'barley', '2027-03-25', '2027-12-31')
  expect(await cells(whole, 2027), 'the former field, in a past season').toEqual(['barley 6', 'wheat 4'])
})

test('a crop that was entered for all of a field has there what others beside it leave, also once that is divided', async () => {
  const whole = fieldWith('Červnové', 15, [
    ['wheat', '2025-09-25', '2026-08-10'],
    ['barley', '2026-03-20', '2026-12-31', 4],
  ])
  const told = ['barley 4', 'wheat 6']
  expect(await cells(whole, 2026)).toEqual(told)
  await divide(whole, 4, 6)
  expect(await cells(whole, 2026)).toEqual(told)
})

test('the cells of a joined field tell the hectares that its crops had on all that it was joined from', async () => {
  const block = { IDDPB: '3', ZKOD: '3', CTVEREC: '660-1120' }
  const former = [
    fieldWith('Ke mlýnu', 15.06, [['rape', '2025-08-20', '2026-07-20'], ['wheat', '2026-09-25', '2027-08-10']], block), // prettier-ignore
    fieldWith('U mlýna', 15.07, [['rape', '2025-08-25', '2026-07-25', 6], ['barley', '2026-03-01', '2026-08-10', 4], ['barley', '2027-03-01', '2027-12-31']], block), // prettier-ignore
  ]
  asUser(jana.userId, () => EagriLandAreas.insert({ land_area: block, polygon: strip(15.06, 15.08), size: 20 }))
  const fields = [{ name: 'Mlýnské', size: 20 }]
  await jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', { code: '3', square: '660-1120', fields })
  const { joined_into = '' } = Fields.findOne(former[0])!
  expect(await cells(joined_into, 2026)).toEqual(['barley 4', 'rape 16', 'wheat 10'])
  expect(await cells(former[0]!, 2027), 'the barley of its neighbour').toEqual(['wheat'])
})

test('what went on to a part of its field alone had all of that before, too', async () => {
  const whole = fieldWith('Dvojí', 15, [
    ['rape', '2026-08-20', '2027-07-20', 6],
    ['wheat', '2026-09-25', '2027-08-10', 4],
  ])
  const parts = await divide(whole, 4, 6)
  expect(await Promise.all(parts.map(part => cells(part, 2026)))).toEqual([['wheat'], ['rape']])
  expect(await Promise.all(parts.map(part => cells(part, 2027)))).toEqual([['wheat'], ['rape']])
})

test('a crop that had one part of its field alone is on that in all of its seasons', async () => {
  const whole = fieldWith('Podzimní', 15, [
    ['wheat', '2025-09-28', '2026-08-31'],
    ['barley', '2026-03-20', '2026-12-31', 4],
  ])
  const parts = await divide(whole, 4, 6)
  expect(await Promise.all(parts.map(part => cells(part, 2025)))).toEqual([[], ['wheat']])
  expect(await Promise.all(parts.map(part => cells(part, 2026)))).toEqual([['barley'], ['wheat']])
  expect(await plan(parts, 2025)).toEqual([[], ['wheat on Podzimní']])
})

test('a crop is offered where another one was deleted on a part, and taken', async () => {
  const whole = fieldWith('Dlouhé', 15, [['rape', '2026-08-20', '2027-07-31']])
  const [small = ''] = await divide(whole, 4, 6)
  const { _id } = FieldCrops.findOne({ land_area_id: small, archived: null })!
  await jana.call('Orvana_FieldCrops_RemoveFieldsCrop', { _id })
  const { land, crops } = await landOf(small)
  const { from, to } = freeOnLand(crops, land, 2027)!
  expect([dayOf(from), dayOf(to)]).toEqual(['2027-03-20', '2027-12-31'])
  await enter(small, 'barley', dayOf(from), dayOf(to))
  expect(await cells(small, 2027)).toEqual(['barley'])
})

test('after a division in autumn a crop is offered behind the harvest, as before', async () => {
  vi.setSystemTime(new Date('2026-09-05T09:00Z'))
  const whole = fieldWith('Zářijové', 15, [['barley', '2026-03-20', '2026-12-31']])
  const offered = async (fieldId: string) => {
    const { land, crops } = await landOf(fieldId)
    const { from, to } = freeOnLand(crops, land, 2026)!
    return [dayOf(from), dayOf(to)]
  }
  expect(await offered(whole)).toEqual(['2026-09-01', '2026-12-31'])
  const [small = ''] = await divide(whole, 4, 6)
  // the part had the barley for the first day at least
  expect(await offered(small)).toEqual(['2026-09-06', '2026-12-31'])
})
