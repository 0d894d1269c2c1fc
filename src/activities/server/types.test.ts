/*
 * Runs the farm's own types of work against a test server: how they get their codes, who may
 * change them, what the accounting calls them and how they are sorted and coloured. Two users
 * share one company, and the three types made at the start, lisovani, dojeni and dilna, are
 * counted on by later tests. What a test writes stays on the server for those after it, so names
 * and codes must not be reused carelessly. Functions that depend on the current user are called
 * within `asUser`.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { EnumerationValues } from '../../definitions/data/enumerations.ts'
import { EnumerationsMap } from '../../definitions/data/enumerationsMap.ts'
import { addTexts } from '../../platform/data.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { ActivitiesHelpers } from '../data/activities.ts'
import { Activities } from '../data/given.ts'
import type { TypeOption } from '../data/questions.ts'
import { builtInName } from '../data/typeLooks.ts'
import type { TypeNames } from '../data/typeNames.ts'
import { UserActivities, type UserActivity } from '../data/userActivities.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
let petr: Client
// The hook runs after the whole module is evaluated, so it can use `add`, FIELD and GENERAL, which
// are declared below it.
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  const { companyId } = await jana.call<{ companyId: string }>('Orvana_User_Me')
  // The second user joins the first one's company with the right to edit its lists and no other.
  petr = await server.person('petr@farma.cz', { companyId, roles: { [companyId]: ['enumerations.edit'] } })
  // These three differ in what later tests read from them: a product and pieces as the unit,
  // animals, and fuel that has to be reported in litres.
  await add({ name: 'Lisování', system_type: FIELD, has_product: true, unit_type: 'P' })
  await add({ name: 'Dojení', system_type: 'activity_system_type_livestock', unit_type: 'O' })
  await add({ name: 'Dílna', system_type: GENERAL, force_include_fuel_report: true, fuel_unit: 'l' })
})
afterAll(() => server.close())

const [FIELD, GENERAL] = ['activity_system_type_field', 'activity_system_type_general']
/**
 * Submits as the first user unless another is given; an `_id` in the type makes it a change of
 * that type.
 */
const add = (type: object, who = jana) => who.call<UserActivity>('Orvana_UserActivities_Submit', type)

test.each([
  ['  Sečení trávy 2 ', 'secenitravy2'],
  ['Orba', 'orba'],
  ['orba!', 'orba2'], // its work could not be told from that of the first
  ['Transport', 'transport2'], // built in, and hidden by default
  ['???', '2'],
])('a type named %s gets the code %s', async (name, code) => {
  // Codes are the names in lower case without accents, spaces or signs, and a number follows if
  // that is taken or empty: "orba!" would be orba, which the row before has, so it becomes orba2.
  const { _id, type_id } = await add({ name, system_type: GENERAL })
  expect(type_id).toBe(code)
  const other = `${name.trim()} jinak`
  // Renaming leaves the code alone, since work refers to its type by it. It also frees the name,
  // so the next row does not clash with it.
  expect(await add({ _id, name: other, system_type: GENERAL })).toMatchObject({ name: other, type_id: code })
})

test('no two types that are offered have one name', async () => {
  const first = await add({ name: 'Vláčení', system_type: FIELD })
  const second = await add({ name: 'Vláčení luk', system_type: FIELD })
  const taken = { error: 409, details: [{ name: 'name' }] }
  // Case, accents and outer spaces make no difference, so " vlaceni " is the same name as
  // "Vláčení".
  await expect(add({ name: ' vlaceni ', system_type: GENERAL })).rejects.toMatchObject(taken)
  await expect(add({ ...second, name: 'VLÁČENÍ' })).rejects.toMatchObject(taken)
  // The names of built-in kinds are taken as well.
  await expect(add({ name: builtInName('fertilizing'), system_type: FIELD })).rejects.toMatchObject(taken)
  // A type that keeps its name does not clash with itself.
  expect(await add({ ...first, system_type: GENERAL })).toMatchObject({ name: 'Vláčení', system_type: GENERAL })
})

test("types are the farm's: whoever keeps its lists changes them, and two people are told of each other", async () => {
  const { _id } = await add({ name: 'Naše', system_type: GENERAL })
  const karel = await server.person('karel@statek.cz')
  // Somebody from another farm gets the same answer as if the type did not exist.
  const gone = { error: 404 }
  await expect(add({ _id, name: 'Moje', system_type: GENERAL }, karel)).rejects.toMatchObject(gone)
  await expect(karel.call('Orvana_UserActivities_Remove', { _id })).rejects.toMatchObject(gone)
  // `before` tells what the writer saw. The first change still finds "Naše" and goes through; the
  // second carries the same `before`, but the name is "Společná" by then, so it is refused.
  const renamed = { _id, system_type: GENERAL, before: { name: 'Naše' } }
  expect(await add({ ...renamed, name: 'Společná' }, petr)).toMatchObject({ name: 'Společná', type_id: 'nase' })
  await expect(add({ ...renamed, name: 'Jiná' })).rejects.toMatchObject({ error: 'common.changedMeanwhile' })
  await expect(petr.call('Orvana_UserActivities_GetUserActivity', { type_id: { $ne: null } })).rejects.toMatchObject({
    error: 501,
  })
})

test('a type that was given up is offered no more, and work of it keeps its name and its kind', async () => {
  const { _id, type_id } = await add({ name: 'Mulčování', system_type: FIELD })
  await petr.call('Orvana_UserActivities_Remove', { _id })
  const offered = await jana.call<{ value: string }[]>('Orvana_Activities_GetActivityTypesOptions')
  expect(offered.map(({ value }) => value)).not.toContain(type_id)
  expect(await jana.call('Orvana_Activities_GetUserActivitieTranslations')).toMatchObject({ [type_id]: 'Mulčování' })
  // A removed type must still tell its kind, or work of it would fall under general, as unknown
  // codes do.
  expect(asUser(jana.userId, () => Activities.isFieldActivity(type_id))).toBe(true)
  // lists are filtered by it while there is work of it
  const work = { activity_type: type_id, from_date: new Date(), to_date: new Date() }
  await jana.call('Kelmora_Activities_SubmitActivity', work)
  // Called with true it asks for the list without former types, and with nothing for the one that
  // keeps those with work.
  const codes = async (...given: true[]) =>
    (await jana.call<{ value: string }[]>('Orvana_Activities_GetActivityTypesOptions', ...given)).map(
      ({ value }) => value,
    )
  // The same type is in the list for filtering and missing from the one for new work.
  expect([(await codes()).includes(type_id), (await codes(true)).includes(type_id)]).toEqual([true, false])
  // a new type of this name is another one, and so is its work
  expect(await add({ name: 'Mulčování', system_type: GENERAL })).toMatchObject({ type_id: 'mulcovani2' })
  await expect(add({ _id, name: 'Zpět', system_type: FIELD })).rejects.toMatchObject({ error: 404 })
})

test('kinds of work are called as the accounting knows them, for as long as it is connected', async () => {
  addTexts('cs', { 'activities.stalling': 'Ustájení' })
  // The ids of the values are plain words here, so that the assignments below can be read at a
  // glance.
  const [list, fertilizing, pressing, keeping] = ['list', 'fertilizing', 'pressing', 'keeping']
  asUser(jana.userId, () => {
    const value = { enumeration_id: list, name: '$t(yes)' }
    EnumerationValues.insert({ ...value, _id: fertilizing, internal_id: '22' })
    EnumerationValues.insert({ ...value, _id: pressing, internal_id: '7' })
    EnumerationValues.insert({ enumeration_id: list, name: 'Ustájení', _id: keeping, internal_id: '51' })
    const row = { context: 'activity', enumeration_id: list } as const
    EnumerationsMap.insert({ ...row, context_id: 'fertilizing', enumeration_values: [fertilizing, pressing] })
    // This id has no value, so lisovani gets no accounting name, yet it counts as assigned when
    // the offer is limited further down.
    EnumerationsMap.insert({ ...row, context_id: 'lisovani', enumeration_values: ['gone'] })
    // two kinds that are paid alike
    for (const context_id of ['dojeni', 'stalling'])
      EnumerationsMap.insert({ ...row, context_id, enumeration_values: [keeping] })
  })
  const names = () => petr.call<TypeNames>('Orvana_Activities_GetTypeNames')
  // What is saved replaces the former integrations, so an empty object disconnects the accounting.
  const connect = (integrations: object) => jana.call('Orvana_User_SaveCompanyIntegrations', { integrations })
  expect(await names()).toMatchObject({ own: { lisovani: 'Lisování' }, accounting: {} })
  await connect({ ekosoft: { enabled: true } })
  // Two values of one kind are joined by a comma, and "$t(yes)" comes through as it was stored.
  // Stalling and dojeni share value 51, so dojeni is told apart by its own name.
  expect((await names()).accounting).toEqual({
    fertilizing: '22 - $t(yes), 7 - $t(yes)',
    stalling: '51 - Ustájení',
    dojeni: '51 - Dojení',
  })
  await connect({})
  expect((await names()).accounting).toEqual({})

  const offered = async () => {
    const types = await petr.call<TypeOption[]>('Orvana_Activities_GetActivityTypesOptions', true)
    return types.filter(({ isOffered }) => isOffered).map(({ value }) => value)
  }
  expect(await offered()).toContain('dojeni')
  const settings = { view_settings: { show_only_mapped_activity_types: true } }
  await jana.call('Orvana_User_SaveCompanyProfile', { profile: settings })
  // Scout_undecided was assigned nothing and is offered all the same; the other four are those
  // assigned above.
  expect(await offered()).toEqual(['scout_undecided', 'fertilizing', 'stalling', 'lisovani', 'dojeni'])
  // The setting stays on, but with no assignment left it limits nothing, which later tests rely on
  // as well.
  asUser(jana.userId, () => EnumerationsMap.remove({}))
  expect(await offered()).toContain('dojeni')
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
  // Field and livestock may hold together, as for pasturing, so they are looked for within the
  // text. General excludes both and is compared as a whole.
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
    // Dilna alone was made with a forced fuel report and a fuel unit, so it is the single entry in
    // both.
    expect([[...Activities.getForced()], [...Activities.getUnits()]]).toEqual([['dilna'], [['dilna', 'l']]])
    // Harvesting has the built-in unit, while the other two follow the unit_type they were made
    // with: O gives l/ha and P gives ks.
    expect(['harvesting', 'dojeni', 'lisovani'].map(code => UserActivities.getYieldUnits(code)[0]!.value)).toEqual([
      't/ha',
      'l/ha',
      'ks',
    ])
    const norm = { activity_type: 'spraying', consumption: 12, aggregation_width: 24 }
    // One norm is for a known kind and one for a code that no type has.
    const norms = UserActivities.createOrUpdateFuelCons([norm, { ...norm, activity_type: 'a type that was removed' }])
    // The given norm takes the place of its kind in the full list, here the fourth.
    expect(norms[3]).toEqual(norm)
    // The farm's types come after 19 other entries, and those without a norm get a consumption of
    // 0. They are sorted below so that their order among themselves does not matter.
    const own = norms.slice(19, 22).map(({ activity_type, consumption }) => `${activity_type} ${consumption}`)
    expect(own.sort()).toEqual(['dilna 0', 'dojeni 0', 'lisovani 0'])
  })
})

test('types come in the order that their user gave them', async () => {
  const order = [
    { value: 'spraying', order: 0 },
    { value: 'lisovani', order: 1 },
  ]
  await petr.call('Orvana_User_UpdateActivityTypeOrder', { activityTypes: [], order })
  const types = await petr.call<{ value: string; order: number }[]>('Orvana_Activities_GetActivityTypesOptions')
  // The two ordered types come first with their own numbers, and the rest are numbered on from 2.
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
  // A type's own theme wins, one without a theme falls back to a default colour, and built-in
  // codes need no list of own types. Just the keys given in a row are compared.
  expect(ActivitiesHelpers.activityThemeByTypeId(code, own)).toMatchObject(theme)
})
