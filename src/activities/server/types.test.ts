import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { Activities, ActivitiesHelpers } from '../data/activities.ts'
import { UserActivities, type UserActivity } from '../data/userActivities.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
let petr: Client
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  const { companyId } = await jana.call<{ companyId: string }>('Orvana_User_Me')
  petr = await server.person('petr@farma.cz', { companyId, roles: { [companyId]: ['enumerations.edit'] } })
  await add({ name: 'Lisování', system_type: FIELD, has_product: true, unit_type: 'P' })
  await add({ name: 'Dojení', system_type: 'activity_system_type_livestock', unit_type: 'O' })
  await add({ name: 'Dílna', system_type: GENERAL, force_include_fuel_report: true, fuel_unit: 'l' })
})
afterAll(() => server.close())

const [FIELD, GENERAL] = ['activity_system_type_field', 'activity_system_type_general']
const add = (type: object, who = jana) => who.call<UserActivity>('Orvana_UserActivities_Submit', type)

test.each([
  ['  Sečení trávy 2 ', 'secenitravy2'],
  ['Orba', 'orba'],
  ['orba!', 'orba2'], // its work could not be told from that of the first
  ['Transport', 'transport2'], // built in, and hidden by default
  ['???', '2'],
])('a type named %s gets the code %s', async (name, code) => {
  const { _id, type_id } = await add({ name, system_type: GENERAL })
  expect(type_id).toBe(code)
  expect(await add({ _id, name: 'Jinak', system_type: GENERAL })).toMatchObject({ name: 'Jinak', type_id: code })
})

test('a colleague uses a type and leaves it as it is', async () => {
  const { _id } = await add({ name: 'Naše', system_type: GENERAL })
  const sorry = { error: 'activity.not_saved' }
  await expect(add({ _id, name: 'Moje', system_type: GENERAL }, petr)).rejects.toMatchObject(sorry)
  await expect(petr.call('Orvana_UserActivities_Remove', { _id })).rejects.toMatchObject(sorry)
  expect(await petr.call('Orvana_UserActivities_GetUserActivity', { type_id: 'nase' })).toMatchObject({ name: 'Naše' })
  await expect(petr.call('Orvana_UserActivities_GetUserActivity', { type_id: { $ne: null } })).rejects.toMatchObject({
    error: 501,
  })
})

const questions = ['isFieldActivity', 'isLivestockActivity', 'isGeneralActivity', 'hasActivitySpecificData'] as const

test.each([
  ['fertilizing', 'field', 'data'],
  ['tilling_7', 'field'],
  ['moving', 'field', 'data'],
  ['pasturing', 'field livestock', 'data'], // animals on a field
  ['stalling', 'livestock', 'data'],
  ['transport', 'general'],
  ['scout_undecided', 'general'],
  ['lisovani', 'field', 'data'],
  ['dojeni', 'livestock'],
  ['dilna', 'general'],
  ['a type that was removed', 'general'],
])('%s is work of the kind: %s', (code, kinds, data = '') => {
  const told = asUser(jana.userId, () => questions.map(question => Activities[question](code)))
  expect(told).toEqual([kinds.includes('field'), kinds.includes('livestock'), kinds === 'general', data === 'data'])
})

test("a farm's own types stand in every list", () => {
  asUser(petr.userId, () => {
    expect(Activities.getAllPlantsActivityTypes()).toEqual(expect.arrayContaining(['planting', 'lisovani']))
    expect(Activities.getAllAnimalActivityTypes()).toEqual(expect.arrayContaining(['stalling', 'dojeni']))
    expect([
      Activities.isUserDefinedWithProduct('lisovani'),
      Activities.isUserDefinedWithProduct('harvesting'),
    ]).toEqual([true, false])
    expect([[...Activities.getForced()], [...Activities.getUnits()]]).toEqual([['dilna'], [['dilna', 'l']]])
    expect(['harvesting', 'dojeni', 'lisovani'].map(code => UserActivities.getYieldUnits(code)[0]!.value)).toEqual([
      't/ha',
      'l/ha',
      'ks',
    ])
    const norm = { activity_type: 'spraying', consumption: 12, aggregation_width: 24 }
    const norms = UserActivities.createOrUpdateFuelCons([norm, { ...norm, activity_type: 'a type that was removed' }])
    expect(norms[3]).toEqual(norm)
    expect(norms.slice(19, 22).map(({ activity_type, consumption }) => [activity_type, consumption])).toEqual([
      ['lisovani', 0],
      ['dojeni', 0],
      ['dilna', 0],
    ])
  })
})

test('types come in the order that their user gave them', async () => {
  const order = [
    { value: 'spraying', order: 0 },
    { value: 'lisovani', order: 1 },
  ]
  await petr.call('Orvana_User_UpdateActivityTypeOrder', { activityTypes: [], order })
  const types = await petr.call<{ value: string; order: number }[]>('Orvana_Activities_GetActivityTypesOptions')
  expect(types.slice(0, 3).map(({ value, order }) => [value, order])).toEqual([
    ['spraying', 0],
    ['lisovani', 1],
    ['scout_undecided', 2],
  ])
})

test.each([
  [
    'own',
    [{ type_id: 'own', theme: { color: '#ff0000', dark: false } }],
    { backgroundColor: '#ff0000', textColor: '#000000' },
  ],
  ['own', [{ type_id: 'own' }], { backgroundColor: '#bbdefb' }],
  ['spraying', undefined, { cssClass: 'red white-text', backgroundColor: '#f44336' }],
  ['tilling_7', [], { backgroundColor: '#795548' }],
])('the colour of %s', (code, own, theme) => {
  expect(ActivitiesHelpers.activityThemeByTypeId(code, own)).toMatchObject(theme)
})
