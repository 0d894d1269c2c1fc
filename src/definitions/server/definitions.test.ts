/*
 * Runs the calls for attributes, lists, the map of lists and the farm's own register entries
 * against one test server, as three people from two farms. It covers who may change what, what
 * stays readable after deletion, how saves by two people are merged, and how a new name reaches
 * fields, work and stores. The tests share the database, so each works with names or ids of its
 * own. Names in work and stores may change after the call has answered, and are therefore polled.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { Activities } from '../../activities/data/activityRecords.ts'
import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'
import { EagriFertilizersNitro } from '../../eagri/data/codeLists/fertilizers.ts'
import { EagriPlantsProtections } from '../../eagri/data/codeLists/protections.ts'
import { FieldCrops } from '../../fields/data/fieldCrops.ts'
import { collections, Users } from '../../platform/data.ts'
import { asUser, startJobs, stopJobs, transact } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { ItemMoves } from '../../stores/data/itemMoves.ts'
import { StoreItems } from '../../stores/data/storeItems.ts'
import { CustomAttributes } from '../data/customAttributes.ts'
import { QueryHelper } from '../data/given.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
/** The farm's administrator, a driver of his, and the owner of another farm. */
let jana: Client, petr: Client, karel: Client
beforeAll(async () => {
  server = await testServer()
  // The renaming tests below wait for jobs to carry new names into recorded work; without this
  // their polls would run out.
  startJobs()
  jana = await server.person('jana@farma.cz')
  const farm = Users.findOne(jana.userId)!.companyId!
  petr = await server.person('petr@farma.cz', { companyId: farm, roles: { [farm]: ['activities.view'] } })
  karel = await server.person('karel@statek.cz')
})
afterAll(() => {
  // Jobs use the server's data, so they are stopped before it closes.
  stopJobs()
  return server.close()
})

const call = <R = { _id: string }>(by: Client, method: string, asked: object) =>
  by.call<R>(`Orvana_CustomAttributes_${method}`, asked)
/**
 * Sorted by name, so that the expected lists can be compared in a fixed order. What a test asks is
 * spread over this and may replace any of it.
 */
const all = { page: 0, itemsPerPage: -1, sortBy: ['name'], sortDesc: [false], totalItems: 0 }
const names = async (by: Client, finder: string, asked: object = {}) => {
  const { items } = await call<{ items: { name: string }[] }>(by, finder, { ...all, ...asked })
  return items.map(({ name }) => name)
}
/**
 * The first is what a caller without the right gets, the second what anyone gets for a record that
 * his farm does not have.
 */
const [refused, gone] = [{ error: 601 }, { error: 404 }]

test('colleagues fill in the attributes and choose from the lists; who keeps the lists changes them', async () => {
  const list = await call(jana, 'SaveEnumeration', { name: 'Směny', adapter: 'default', label: ['name'] })
  const enumeration_id = list._id
  // A null id has to be taken like a missing one: this creates a value, just as the next call does
  // without any id.
  const night = await call(jana, 'SaveEnumerationValue', { enumeration_id, name: 'Noční', value: null, _id: null })
  await call(jana, 'SaveEnumerationValue', { enumeration_id, name: 'Časná', value: 'od 4 hodin' })
  const shift = { name: 'Směna', type: 'enumeration', type_id: enumeration_id, context: ['activity'], filterable: true }
  const { _id } = await call(jana, 'SaveCustomAttribute', shift)
  await call(jana, 'SaveCustomAttribute', { name: 'Barva', type: 'text', context: ['machine', 'implement'] })

  const attributes = (by: Client, asked: object) => names(by, 'FindCustomAttributesByFilters', asked)
  expect(await attributes(petr, { context: 'activity' })).toEqual(['Směna'])
  // Several kinds widen the search: an attribute is found if it belongs to at least one of them.
  expect(await attributes(petr, { context: ['activity', 'implement'] })).toEqual(['Barva', 'Směna'])
  expect(await attributes(petr, { context: ['activity', 'implement'], filterable: true })).toEqual(['Směna'])
  const values = (by: Client, asked: object = {}) =>
    names(by, 'FindEnumerationValuesByFilters', { enumeration_id, ...asked })
  expect(await values(petr)).toEqual(['Časná', 'Noční'])
  // Lists are searched like the objects are, without regard to capitals and diacritics.
  expect(await values(petr, { search: 'CAS' })).toEqual(['Časná'])
  expect(await attributes(karel, { _id: [_id] })).toEqual([])
  expect(await values(karel)).toEqual([])

  // The driver fails on his rights. The other owner has the rights, but on his own farm, so for
  // him the record is not there.
  await expect(call(petr, 'SaveCustomAttribute', { ...shift, _id })).rejects.toMatchObject(refused)
  await expect(call(karel, 'SaveCustomAttribute', { ...shift, _id })).rejects.toMatchObject(gone)
  await expect(call(karel, 'SaveEnumerationValue', { enumeration_id, name: 'Moje' })).rejects.toMatchObject(gone)
  await expect(call(karel, 'DeleteEnumerationValue', { ...night, enumeration_id })).rejects.toMatchObject(gone)
  // a list that is still asked for stays
  await expect(call(jana, 'DeleteEnumeration', { _id: enumeration_id })).rejects.toMatchObject({ error: 409 })

  // what was deleted is offered no more, and work that holds it still says its name
  await call(jana, 'DeleteEnumerationValue', { _id: night._id, enumeration_id })
  // The attribute has to go before its list: while it was alive and used the list, deleting the
  // list was refused with 409.
  await call(jana, 'DeleteCustomAttribute', { _id })
  expect(await values(petr)).toEqual(['Časná'])
  // Asked for by id, a deleted value still comes back, which lets old work show its name.
  expect(await values(petr, { _id: [night._id] })).toEqual(['Noční'])
  expect(await attributes(petr, { context: 'activity' })).toEqual([])
  expect(await attributes(petr, { _id: [_id] })).toEqual(['Směna'])
  await call(jana, 'DeleteEnumeration', { _id: enumeration_id })
  expect(await names(petr, 'FindByFilters')).toEqual([])
})

test('of two people at one record each keeps what he has changed', async () => {
  const attribute = { name: 'Zakázka', type: 'text', context: ['activity'], filterable: false }
  const { _id } = await call(jana, 'SaveCustomAttribute', attribute)
  // What is sent is the whole record as first saved, with the changes over it; before names the
  // fields this person has touched and the values he saw in them.
  const save = (changed: object, before: object) =>
    call(jana, 'SaveCustomAttribute', { _id, ...attribute, ...changed, before })
  await save({ filterable: true }, { filterable: false })
  // This save still carries filterable as false, though the one before has set it to true. Since
  // before names just the name, the stored true must survive.
  await save({ name: 'Číslo zakázky' }, { name: 'Zakázka' })
  expect(await call(petr, 'GetCustomAttributeById', { _id })).toMatchObject({ name: 'Číslo zakázky', filterable: true })
  // The name he saw is no longer the stored one, so nothing is written, and the error tells the
  // field and its present value for the form to show.
  await expect(save({ name: 'Objednávka' }, { name: 'Zakázka' })).rejects.toMatchObject({
    details: { fields: ['name'], now: { name: 'Číslo zakázky' } },
  })
})

test('records of one kind are asked only for the attributes that they have', async () => {
  const attribute = (name: string, ...context: string[]) =>
    call(jana, 'SaveCustomAttribute', { name, type: 'text', context }).then(({ _id }) => _id)
  const [order, colour, both] = [
    await attribute('Objednávka', 'activity'),
    await attribute('Lak', 'machine'),
    await attribute('Provoz', 'activity', 'machine'),
  ]
  // The last key belongs to no attribute and has to vanish from each query. The third attribute
  // belongs to both kinds and so appears in both.
  const values = { [order]: 'A1', [colour]: ['červená'], [both]: '0', missing: 'x' }
  const query = (context: 'activity' | 'machine', { userId }: Client, asked: object = values) =>
    QueryHelper.getQueryFromCustomAttributesByContext(context, asked as typeof values, { _id: userId! })
  const field = (id: string) => `custom_attributes.${id}`
  const zero = { [field(both)]: { $alike: '0' } }
  // The colour is left out because work does not have that attribute. Asking for it would find no
  // work at all.
  expect(query('activity', petr)).toEqual({ [field(order)]: { $alike: 'A1' }, ...zero })
  // A list of choices becomes $in, a single text $alike.
  expect(query('machine', petr)).toEqual({ [field(colour)]: { $in: ['červená'] }, ...zero })
  // An empty choice and an empty text ask for nothing; as conditions they would hide the records
  // that have something filled in.
  expect(query('machine', petr, { [colour]: [], [both]: '' })).toEqual({})
  // The other farm has none of these attributes, so their ids yield no condition for it.
  expect(query('machine', karel)).toEqual({})
})

test('a list keeps its kind while it has values, is told by fields that it has, and numbers each value once', async () => {
  const list = { name: 'Pracovníci', adapter: 'ekosoftWorkers', label: ['internal_id', 'name'] }
  const { _id } = await call(jana, 'SaveEnumeration', list)
  const at = (name: string) => ({ error: 409, details: [{ name }] })
  const save = (changed: object) => call(jana, 'SaveEnumeration', { ...list, _id, ...changed })
  // Lists of this adapter have no field called value, so a label that uses it is refused at the
  // label.
  await expect(save({ label: ['name', 'value'] })).rejects.toMatchObject(at('label'))

  const value = (given: object) => call(jana, 'SaveEnumerationValue', { enumeration_id: _id, ...given })
  const first = await value({ internal_id: '7', name: 'Novák' })
  await expect(value({ internal_id: '7', name: 'Malý' })).rejects.toMatchObject(at('internal_id'))
  const second = await value({ internal_id: '8', name: 'Malý' })
  // A value may keep its own number: the check for duplicates must not count the record that is
  // being saved. Taking the 7 of the first one is refused in the next step.
  await value({ _id: second._id, internal_id: '8', name: 'Malá' })
  await expect(value({ _id: second._id, internal_id: '7', name: 'Malá' })).rejects.toMatchObject(at('internal_id'))

  const own = { adapter: 'default', label: ['name'] }
  // Two values are still in the list, so its adapter is fixed; once both are deleted the same save
  // goes through.
  await expect(save(own)).rejects.toMatchObject(at('adapter'))
  for (const { _id: id } of [first, second])
    await call(jana, 'DeleteEnumerationValue', { _id: id, enumeration_id: _id })
  expect(await save(own)).toMatchObject(own)
})

test('what an attribute takes changes only as long as no record has it filled in', async () => {
  // Two lists are needed so that type_id can be moved from one to the other.
  const [shifts, orders] = await Promise.all(
    ['Směny', 'Zakázky'].map(name => call(jana, 'SaveEnumeration', { name, adapter: 'default', label: ['name'] })),
  )
  const attribute = { name: 'Směna', type: 'enumeration', type_id: shifts!._id, context: ['user'] }
  const { _id } = await call(jana, 'SaveCustomAttribute', attribute)
  const save = (changed: object, before?: object) =>
    call(jana, 'SaveCustomAttribute', { _id, ...attribute, ...changed, before })
  // Writes straight into the profile of a colleague, not of the one who saves, so the search for
  // filled values has to cover the whole farm.
  const fill = (value: unknown) => Users.update(petr.userId, { $set: { [`profile.custom_attributes.${_id}`]: value } })

  fill('early')
  const held = (name: string) => ({ error: 409, details: [{ name, type: 'held' }] })
  await expect(save({ type_id: orders!._id })).rejects.toMatchObject(held('type_id'))
  // Turning it into text drops type_id as well, so both fields differ from what is stored; type is
  // looked at first and is the one named.
  await expect(save({ type: 'text' }, { type: 'enumeration' })).rejects.toMatchObject(held('type'))
  // A filled value does not stand in the way of a new name, since the kind of value stays the
  // same.
  await save({ name: 'Ranní směna' }, { name: 'Směna' })

  // another one under the same name takes its place in the forms
  const another = await call(jana, 'SaveCustomAttribute', { ...attribute, type: 'text', replaces: _id })
  expect(await names(petr, 'FindCustomAttributesByFilters', { context: 'user' })).toEqual(['Směna'])
  // Has to go before the saves below, which send the name "Směna" again and would clash with it
  // while it is alive.
  await call(jana, 'DeleteCustomAttribute', { _id: another._id })
  await expect(save({ name: 'Jiná směna' })).rejects.toMatchObject(gone)
  // Brings the first attribute back directly, because a save does not reach one that is archived.
  CustomAttributes.update(_id, { $set: { archived: null } })

  // Null, an empty text and an empty list all count as not filled in. Each round moves the
  // attribute to the other list and back, so the next one starts from the same state.
  for (const empty of [null, '', []]) {
    fill(empty)
    await save({ type_id: orders!._id })
    await save({})
  }
  // as text it has no use for its list, which may go
  await save({ type: 'text' }, { type: 'enumeration' })
  // Was held by the attribute until it became text; this would be refused with 409 if type_id had
  // stayed behind.
  await call(jana, 'DeleteEnumeration', { _id: shifts!._id })
  await save({ type: 'text', name: 'Poznámka' }, { name: 'Směna' })
  expect(await call(jana, 'GetCustomAttributeById', { _id })).not.toHaveProperty('type_id')
})

test('a crop that is renamed is called so on the fields where it grows, alone or in a mixture, and in the stores', async () => {
  await jana.call('Orvana_UserCrop_Submit', { NAZEV: 'Svazenka' })
  const { _id } = EagriCrops.findOne({ 'lpi:NAZEV': 'Svazenka' })!
  const company_id = Users.findOne(jana.userId)!.companyId!
  const sown = { valid_from: new Date(2026, 3, 1), land_area_id: 'field', company_id }
  const own = { ...sown, user_id: jana.userId!, crop_id: _id, crop_name: 'Svazenka' }
  // Belongs to a colleague, so the new name has to reach the records of the whole farm. The
  // mixture has a crop_id of its own and must keep its own name; just the matching part inside it
  // changes, which here had no name before.
  const mixture = { ...sown, user_id: petr.userId!, crop_id: '5', crop_name: 'Směs', mixture: true }
  const ids = [own, { ...mixture, crops: [{ crop_id: '105', crop_name: 'Oves' }, { crop_id: _id }] }].map(crop =>
    FieldCrops.insert(crop),
  )
  // Here crop_id is the id of the record on the field, not of the crop in the register, so the
  // stores have to find the renamed crop by way of the field.
  const crop_areas = [
    { crop_id: ids[0]!, crop_name: 'Svazenka', covered_area: 2 },
    { crop_id: 'oats', crop_name: 'Oves', covered_area: 1 },
  ]
  const move = ItemMoves.insert({ store_item_id: 'seed', direction: 1, crop_areas, user_id: jana.userId!, company_id })
  await jana.call('Orvana_UserCrop_Submit', { _id, NAZEV: 'Svazenka vratičolistá' })
  const renamed = { crop_name: 'Svazenka vratičolistá' }
  await expect
    .poll(() => ids.map(id => FieldCrops.findOne(id)))
    .toMatchObject([renamed, { crop_name: 'Směs', crops: [{ crop_name: 'Oves' }, renamed] }])
  await expect.poll(() => ItemMoves.findOne(move)!.crop_areas).toMatchObject([renamed, { crop_name: 'Oves' }])
})

/**
 * Sent with each fertiliser that is submitted below. The name is missing because every test adds
 * its own.
 */
const compost = {
  TYP_MJ: 'H',
  CH_N: 1,
  CH_P: 0,
  CH_K: 0,
  CH_MG: 0,
  CH_CA: 0,
  CH_S: 0,
  CH_C: 0,
  dry_substance: 50,
  organic_substance: 20,
}
// Each row gives the kind of input, the field that links a store card to the entry, the call that
// saves the entry, the field that holds its name, the other values to send and the register.
test.each([
  ['fertiliser', 'fertilizer', 'fertilizer_id', 'Orvana_UserFertilizers_Submit', 'NAZ', compost, EagriFertilizersNitro],
  [
    'product',
    'protection',
    'plants_protection_id',
    'Orvana_UserPlantsProtections_Submit',
    'OJP',
    {},
    EagriPlantsProtections,
  ],
] as const)(
  'a %s that is renamed is called so in work and on its card',
  async (_, type, onCard, submit, key, given, register) => {
    await jana.call(submit, { ...given, [key]: `Náš ${type}` })
    const { _id } = register.findOne({ [key]: `Náš ${type}` } as never)! as { _id: string }
    const company_id = Users.findOne(jana.userId)!.companyId!
    const card = (name: string) =>
      StoreItems.insert({ name, store_id: 'barn', [onCard]: _id, user_id: petr.userId!, company_id })
    // The first card bears the name of the entry and follows it. The second was named by the farm
    // itself and must stay as it is, though it is linked to the same entry.
    const cards = [card(`Náš ${type}`), card('Hromada za stodolou')]
    const inputs = [
      {
        id: 'a',
        input_type: type,
        input_id: _id,
        input_name: `Náš ${type}`,
        store_item_id: 'DONT_USE_STORE',
        dose: 20,
      },
      { id: 'b', input_type: type, input_id: 'other', input_name: 'Jiný', store_item_id: 'DONT_USE_STORE', dose: 1 },
    ]
    const time = { from_date: new Date(2026, 3, 1, 8), to_date: new Date(2026, 3, 1, 9) }
    const work = Activities.direct.insert({
      activity_type: 'spraying',
      ...time,
      inputs,
      user_id: petr.userId!,
      company_id,
    } as never)
    await jana.call(submit, { ...given, _id, [key]: 'Od cesty' })
    const rename = (name: string) => register.update(_id, { $set: { [key]: name } })
    // Three new names within one transaction, on top of the one that was submitted just before.
    // Work has to end with the last of them, whatever order the jobs run in.
    asUser(jana.userId!, () => transact(() => ['Z kopce', 'Od lesa', 'Z Lhoty'].forEach(rename)))
    const named = () => Activities.findOne(work)!.inputs!.map(({ input_name }) => input_name)
    // The second input points to another entry, so its name must not be touched.
    await expect.poll(named).toEqual(['Z Lhoty', 'Jiný'])
    expect(cards.map(id => StoreItems.findOne(id)!.name)).toEqual(['Z Lhoty', 'Hromada za stodolou'])
    // all work of the farm is looked through for the last name alone
    const renamings = () =>
      collections
        .get('Jobs')!
        .find({ 'given._id': _id })
        .map(job => job['state'])
        .slice(-3)
    // Of the jobs for the three names given at once the first two are stopped and the last one
    // runs to its end. Taking the last three leaves out the job of the earlier rename.
    await expect.poll(renamings).toEqual(['stopped', 'stopped', 'done'])
  },
)

test('several entries that are renamed at once get their names in work that used them all', async () => {
  const names = ['Digestát', 'Fugát', 'Separát']
  for (const NAZ of names) await jana.call('Orvana_UserFertilizers_Submit', { ...compost, NAZ })
  const ids = names.map(NAZ => EagriFertilizersNitro.findOne({ NAZ })!._id)
  const used = { input_type: 'fertilizer', store_item_id: 'DONT_USE_STORE', dose: 20 }
  // One piece of work uses all three entries. A renaming that wrote back a list of inputs read too
  // early would undo the names set by the others.
  const inputs = ids.map((input_id, i) => ({ ...used, id: input_id, input_id, input_name: names[i] }))
  const time = { from_date: new Date(2026, 3, 2, 8), to_date: new Date(2026, 3, 2, 9) }
  const work = Activities.direct.insert({
    activity_type: 'fertilizing',
    ...time,
    inputs,
    user_id: jana.userId,
  } as never)
  const rename = (id: string, i: number) => EagriFertilizersNitro.update(id, { $set: { NAZ: `${names[i]} z Lhoty` } })
  // All three renames end in the same transaction, so their jobs are due together and meet at the
  // same record.
  asUser(jana.userId!, () => transact(() => ids.forEach(rename)))
  const named = () => Activities.findOne(work)!.inputs!.map(({ input_name }) => input_name)
  await expect.poll(named).toEqual(names.map(name => `${name} z Lhoty`))
})

test.each([
  [
    'attribute of the same records',
    'Orvana_CustomAttributes_SaveCustomAttribute',
    'name',
    { type: 'text', context: ['user'] },
  ],
  ['list', 'Orvana_CustomAttributes_SaveEnumeration', 'name', { adapter: 'default', label: ['name'] }],
  ['type of objects', 'Orvana_CustomObject_SubmitCustomObjectType', 'name', {}],
  ['fertiliser', 'Orvana_UserFertilizers_Submit', 'NAZ', compost],
  ['product', 'Orvana_UserPlantsProtections_Submit', 'OJP', {}],
])('two of one name are refused at their field: %s', async (_, submit, field, given) => {
  const save = (by: Client, name: string) => by.call(submit, { ...given, [field]: name })
  await save(jana, 'Stáj u lesa')
  // Spaces around a name and capitals do not make it a different one. The error has to name the
  // field as the form knows it, which differs between the registers.
  await expect(save(jana, ' STÁJ u lesa ')).rejects.toMatchObject({ details: [{ name: field }] })
  // Names must differ within a farm, not between farms.
  await save(karel, 'Stáj u lesa')
})

test('an attribute may be called as one of other records is, until both are asked for together', async () => {
  const save = (given: object) => call(jana, 'SaveCustomAttribute', { name: 'Středisko', type: 'text', ...given })
  await save({ context: ['machine'] })
  const { _id } = await save({ context: ['user'] })
  // Adding implement is fine, since no attribute of that name is there; adding machine in the next
  // step meets the first one, though the name itself was not changed.
  await save({ _id, context: ['user', 'implement'] })
  await expect(save({ _id, context: ['user', 'machine'] })).rejects.toMatchObject({ details: [{ name: 'name' }] })
})

test.each([
  ['as it stands', 'Řepka ozimá', true],
  ['without diacritics', 'repka ozima', true],
  ['in mixed capitals, with spaces around', ' ŘePkA ozimá ', true],
  ['by a part of it', 'Řepka', false],
  ['when nothing is typed', ' ', true],
])('an attribute that was filled in is found %s', (_, typed, isFound) => {
  // The spaces are there to be cut when the record is inserted; the list beside them must come
  // through unchanged.
  const held = { code: ' Řepka ozimá ', shift: ['a'] }
  const work = { activity_type: 'tilling', from_date: new Date(2026, 3, 1, 8), to_date: new Date(2026, 3, 1, 9) }
  const _id = Activities.insert({ ...work, custom_attributes: held, user_id: jana.userId! } as never)
  expect(Activities.findOne(_id)!.custom_attributes).toEqual({ code: 'Řepka ozimá', shift: ['a'] })
  // The whole value is compared, so "Řepka" does not find "Řepka ozimá", while a lone space counts
  // as nothing typed and adds no condition.
  const asked = QueryHelper.getQueryFromCustomAttributes({ code: typed })
  // The id keeps the records of the other rounds out of the count, which is therefore 1 or 0.
  expect(Activities.find({ _id, ...asked }).count()).toBe(Number(isFound))
})

test('a fertiliser that the farm has spread is known for it, and to nobody else', async () => {
  const spread = (by: Client, _id: string) => by.call('Orvana_UserFertilizers_IsSpread', { _id })
  const work = { activity_type: 'fertilizing', from_date: new Date(2026, 3, 1, 8), to_date: new Date(2026, 3, 1, 9) }
  const inputs = [{ id: 'a', input_type: 'fertilizer', input_id: 'compost', store_item_id: 'heap', dose: 20 }]
  Activities.insert({ ...work, inputs, user_id: jana.userId! } as never)
  // The second id was never used in work, and the third call asks for the right id from a farm
  // that has not spread it.
  expect(await Promise.all([spread(jana, 'compost'), spread(jana, 'slurry'), spread(karel, 'compost')])).toEqual([
    true,
    false,
    false,
  ])
})

test('two people map works and crops at a time, all works by one list', async () => {
  const lists = await Promise.all(
    ['Práce', 'Střediska'].map(async name => {
      const { _id } = await call(jana, 'SaveEnumeration', { name, adapter: 'default', label: ['name'] })
      const value = await call(jana, 'SaveEnumerationValue', { enumeration_id: _id, name })
      return { enumeration_id: _id, enumeration_values: [value._id] }
    }),
  )
  const [works, places] = lists as [object, object]
  const row = (context_id: string, values: object, context = 'activity') => ({ context, context_id, ...values })
  const mapped = async (by: Client, context = 'activity') => {
    const asked = { ...all, sortBy: ['context_id'], context }
    const { items } = await call<{ items: { context_id: string }[] }>(by, 'FindEnumerationsMapByFilters', asked)
    return items.map(item => item.context_id)
  }
  // The keys of before are the kind and the id joined by a colon. Null means that the person saw
  // no such row.
  const save = (map: object[], before?: object) => call(jana, 'SaveEnumerationsMap', { map, before })

  await save([row('planting', works), row('105', places, 'crop')])
  // neither saw what the other has done
  await save([row('planting', works), row('tilling', works)], { 'activity:tilling': null })
  // Planting is named in before but missing from the map, so it is deleted. Tilling is missing
  // too, but was not named, and stays.
  await save([row('moving', works)], { 'activity:planting': works, 'activity:moving': null })
  expect(await mapped(petr)).toEqual(['moving', 'tilling'])
  expect(await mapped(petr, 'crop')).toEqual(['105'])
  expect(await mapped(karel)).toEqual([])
  // He saw no row for tilling, but by now there is one, so his save is refused and does not
  // replace it.
  await expect(save([row('tilling', places)], { 'activity:tilling': null })).rejects.toMatchObject({
    error: 'common.changedMeanwhile',
  })
  // Works that are mapped already use the first list, so a further one from the second list is
  // refused. The crop was free to use it, being of another kind.
  await expect(save([row('cutting', places)], { 'activity:cutting': null })).rejects.toMatchObject({ error: 409 })
  await expect(call(petr, 'SaveEnumerationsMap', { map: [] })).rejects.toMatchObject(refused)
  // The list in this row belongs to another farm, and so is not found.
  await expect(call(karel, 'SaveEnumerationsMap', { map: [row('tilling', works)] })).rejects.toMatchObject(gone)
  // without the rows that were changed the map is taken as a whole
  await save([row('tilling', works)])
  // The crop row is gone as well: a map that comes without before replaces the rows of all kinds.
  expect([await mapped(petr), await mapped(petr, 'crop')]).toEqual([['tilling'], []])
})
