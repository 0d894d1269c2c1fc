/*
 * Calls the methods and publications of machines and implements through a test server, as
 * signed-in people of one or several farms, and compares what is stored or sent back. Most tests
 * make a person with a farm of his own, save something as him and then try the same as a colleague
 * with fewer roles, as a stranger, or with outdated values. Three concerns run through them: saves
 * that do not overwrite each other, rights that hold in each way to the data, and units that sit
 * in one place at a time.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { Users } from '../../accounts/data/users.ts'
import { testServer } from '../../platform/testing.ts'
import { CurrentActiveConnections } from '../data/bluetooth.ts'
import { findImplementWidth } from '../data/implementWidth.ts'
import { MImplements } from '../data/implements.ts'
import { type Machine, machineName, Machines } from '../data/machines.ts'
import { TrackersAssignments } from '../data/trackersAssignments.ts'
import { TrackersEvents } from '../data/trackersEvents.ts'
import './index.ts'

/**
 * One server and one set of data serve the whole run and nothing is cleared in between. That is
 * why the tests sign people up under addresses that no other test uses, and so work in farms of
 * their own.
 */
let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

const SUBMIT = 'Kelmora_Machines_SubmitMachine'
/**
 * Joins an existing company with just the named roles. Without this second argument server.person
 * gives somebody with a company of his own, who may edit there.
 */
const colleague = (companyId: string, ...roles: string[]) => ({ companyId, roles: { [companyId]: roles } })
const companyOf = (userId: string | undefined) => Users.findOne(userId)!.companyId!

test('a save changes the fields that it holds: null empties one, an absent one stays', async () => {
  const jana = await server.person('jana@farma.cz')
  const due = new Date('2026-04-16')
  const plough = { name: 'Pluh', activity_type: 'tilling_2' }
  const default_implement_id = await jana.call<string>('Orvana_MImplements_Submit', plough)
  const given = { name: 'Zetor', default_implement_id, inspection_due_date: due, scout_min_activity_time: 300 }
  const _id = await jana.call<string>(SUBMIT, given)
  await jana.call(SUBMIT, { _id, inspection_due_date: null })
  // What is left of the given fields was not sent in the second save, so finding it again shows
  // that absent fields stay.
  const { inspection_due_date: _, ...rest } = given
  // A machine without a unit holds an empty string here, not a missing field.
  expect(Machines.findOne(_id)).toMatchObject({ ...rest, tracker_id: '' })
  expect(Machines.findOne(_id)).not.toHaveProperty('inspection_due_date')
  await jana.call(SUBMIT, { _id, default_implement_id: null, scout_min_activity_time: null, name: 'Forterra' })
  const stored = Machines.findOne(_id)!
  // Null does not empty this field: it goes from the given 300 to 600, while the implement in the
  // same save disappears.
  expect(stored).toMatchObject({ name: 'Forterra', scout_min_activity_time: 600 })
  expect(stored).not.toHaveProperty('default_implement_id')
  // A name cannot be emptied on a stored machine, nor be missing on a new one; the two cases
  // answer with different errors.
  await expect(jana.call(SUBMIT, { _id, name: null })).rejects.toMatchObject({ error: 'validation-error' })
  await expect(jana.call(SUBMIT, { registration: '1J2 3456' })).rejects.toMatchObject({ error: 501 })
})

test('costs are saved apart from the rest, and keys that nobody knows fall away', async () => {
  const jana = await server.person('naklady@farma.cz')
  const _id = await jana.call<string>(SUBMIT, { name: 'Zetor', registration: '1J2 3456' })
  // The consumption is text with a decimal comma, as people write it, and is stored as the number
  // 18.5.
  const fuel_cons = [{ activity_type: 'tilling_2', consumption: '18,5', aggregation_width: 2, key: 1 }]
  await jana.call('Kelmora_Machines_UpdateAdditionalInfoMachine', { _id, fuel_cons, transport_fuel_consumption: 30 })
  // This method keeps to costs: the name sent along is ignored, so the machine is still called
  // Zetor. The norms are absent here and therefore stay.
  await jana.call('Kelmora_Machines_UpdateAdditionalInfoMachine', { _id, transport_fuel_consumption: null, name: 'X' })
  const stored = Machines.findOne(_id)!
  expect(stored).toMatchObject({ name: 'Zetor', fuel_cons: [{ consumption: 18.5 }] })
  expect(stored).not.toHaveProperty('transport_fuel_consumption')
})

test('two people at one machine: each keeps his own fields, and the second at the same one is asked', async () => {
  const jana = await server.person('dva@farma.cz')
  const _id = await jana.call<string>(SUBMIT, { name: 'Zetor', note: 'Nový' })
  await jana.call(SUBMIT, { _id, note: 'Po opravě' })
  // What he saw as the name is still stored, so the save passes although the note was changed in
  // the meantime. The comparison is made for the fields in before, not for the whole machine.
  await jana.call(SUBMIT, { _id, name: 'Forterra', before: { name: 'Zetor' } })
  // He saw the first note, but the stored one is already the second, so this save would wipe out a
  // change that he does not know of.
  const late = { _id, note: 'Prodat', before: { note: 'Nový' } }
  await expect(jana.call(SUBMIT, late)).rejects.toMatchObject({ error: 'common.changedMeanwhile' })
  expect(Machines.findOne(_id)).toMatchObject({ name: 'Forterra', note: 'Po opravě' })
})

test('insurance belongs to a machine of the farm, and a price that has no end yet gets one', async () => {
  const jana = await server.person('pojisteni@farma.cz')
  const karel = await server.person('soused@statek.cz')
  const machine_id = await jana.call<string>(SUBMIT, { name: 'Zetor' })
  const save = (who: typeof jana, price: object) => who.call<string>('Orvana_Machines_SaveInsurancePrice', price)
  const price = { machine_id, name: 'Havarijní', price: 1450, valid_from: new Date('2026-01-01') }
  const _id = await save(jana, { ...price, valid_to: null })
  // The machine belongs to the other farm, and is answered as if it did not exist.
  await expect(save(karel, price)).rejects.toMatchObject({ error: 404 })
  // The end would come before the start of the price.
  await expect(save(jana, { ...price, _id, valid_to: new Date('2025-01-01') })).rejects.toThrow()
  await save(jana, { ...price, _id, valid_to: new Date('2026-06-30') })
  const asked = (who: typeof jana) => who.call('Orvana_Machines_GetInsurancePricesByMachineId', { machine_id })
  // Reading the prices of a foreign machine gives an empty list, whereas saving to it is an error.
  expect(await asked(karel)).toEqual([])
  expect(await asked(jana)).toMatchObject([{ _id, price: 1450, valid_to: new Date('2026-06-30') }])
  await jana.call('Orvana_Machines_DeleteInsurancePrice', { _id })
  expect(await asked(jana)).toEqual([])
})

/**
 * The hours run over midnight and the days name the whole week. Several tests below use it as a
 * valid guard.
 */
const night = { from: '19:00', to: '04:00', days: [1, 2, 3, 4, 5, 6, 0], created: new Date('2026-01-15') }

test('a guard that is switched on has hours in which it guards', async () => {
  const jana = await server.person('okno@farma.cz')
  // Two ways of having no hours: no item at all, and an item without a day. Either is refused as
  // long as active is true, and the error names the guard as the field to mend.
  for (const items of [[], [{ ...night, days: [] }]]) {
    const saved = jana.call(SUBMIT, { name: 'Zetor', guard: { active: true, items } })
    await expect(saved).rejects.toMatchObject({ details: [{ name: 'guard' }] })
  }
})

test('who may edit machines and not guard them leaves guard and order alone', async () => {
  const jana = await server.person('hlidani@farma.cz')
  const petr = await server.person('petr@farma.cz', colleague(companyOf(jana.userId), 'machines.edit', 'machines.view'))
  const guard = { active: true, items: [night] }
  const _id = await jana.call<string>(SUBMIT, { name: 'Zetor', guard })
  // The save passes and the name changes, but the guard in it is dropped without an error. The
  // methods that do nothing but order or guard refuse him outright below.
  await petr.call(SUBMIT, { _id, name: 'Forterra', guard: { active: false, items: [] } })
  expect(Machines.findOne(_id)).toMatchObject({ name: 'Forterra', guard })
  const order = [{ _id, order: 3 }]
  const refused = { error: 'machines.edit.unauthorized' }
  await expect(petr.call('Kelmora_Machines_ChangeOrder', { order })).rejects.toMatchObject(refused)
  await expect(petr.call('Kelmora_Machines_SubmitBulkGuard', { ids: [_id], guard })).rejects.toMatchObject(refused)
  await jana.call('Kelmora_Machines_ChangeOrder', { order })
  expect(Machines.findOne(_id)?.order).toBe(3)
})

test.each([
  ['Kelmora_Machines_ChangeOrder', Machines, SUBMIT, { name: 'Zetor' }],
  ['Kelmora_MImplements_ChangeOrder', MImplements, 'Orvana_MImplements_Submit', { name: 'Pluh', activity_type: 'tilling_2' }], // prettier-ignore
])('%s writes a row once, however often it is named', async (method, rows, submit, given) => {
  const jana = await server.person(`${method.toLowerCase()}@farma.cz`)
  const _id = await jana.call<string>(submit, given)
  let writes = 0
  // Counts real updates of the collection, since the final order alone would look the same after
  // three writes.
  rows.after.update.push(() => void writes++)
  // The same row with the orders 1, 2 and 3: the last one holds, and it costs one write.
  await jana.call(method, { order: [1, 2, 3].map(order => ({ _id, order })) })
  expect([writes, rows.findOne(_id)?.order]).toEqual([1, 3])
})

test('a farm puts in the units that it holds, and each machine keeps the rides of its own time', async () => {
  const jana = await server.person('gps@farma.cz')
  const _id = await jana.call<string>(SUBMIT, { name: 'Zetor' })
  const put = (tracker_id: string) => jana.call(SUBMIT, { _id, tracker_id })
  const from = new Date(2026, 0, 1)
  // X is held by somebody of another farm, so putting it in has to fail although the unit exists.
  TrackersAssignments.insert({ tracker_id: 'X', owner_id: (await server.person('jina@farma.cz')).userId!, from })
  await expect(put('X')).rejects.toMatchObject({ error: 'machines.tracker.notAssigned' })
  for (const tracker_id of ['A', 'B']) TrackersAssignments.insert({ tracker_id, owner_id: jana.userId!, from })
  // The assignment of C has an end, and C is refused with the same error as the foreign X.
  TrackersAssignments.insert({ tracker_id: 'C', owner_id: jana.userId!, from, to: new Date(2026, 1, 1) })
  await put('A')
  await put('B')
  await expect(put('C')).rejects.toMatchObject({ error: 'machines.tracker.notAssigned' })
  const { tracker_history = [], ...machine } = Machines.findOne(_id)!
  expect(machine.tracker_id).toBe('B')
  // A ends at the very moment when B begins, so no time between them is lost or counted twice. The
  // array must match in length too, which shows that the refused units left no trace.
  expect(tracker_history).toMatchObject([{ tracker_id: 'A', to: tracker_history[1]?.from }, { tracker_id: 'B' }])
  // The entry that still runs is known by having no end.
  expect(tracker_history[1]).not.toHaveProperty('to')
})

test.each([
  [SUBMIT, { name: 'Zetor' }],
  ['Orvana_MImplements_Submit', { name: 'Pluh', activity_type: 'tilling_2' }],
])('%s: two people who fill in different attributes of the farm’s own both keep theirs', async (method, named) => {
  const jana = await server.person(`${method.toLowerCase()}@farma.cz`)
  const began = { hall: 'A', owner: 'Eva' }
  // Whoever saves sends the whole object, as a form would, together with the state that it was
  // opened with.
  const _id = await jana.call<string>(method, { ...named, custom_attributes: began })
  const save = (changed: object) =>
    jana.call(method, { _id, custom_attributes: { ...began, ...changed }, before: { custom_attributes: began } })
  await save({ hall: 'B' })
  // The hall goes out as A although B is stored by now. As before holds A too, it counts as
  // untouched and B survives; the owner alone is written.
  await save({ owner: 'Jan' })
  // Here the hall does differ from what was seen, A to C, and somebody else has made it B since.
  await expect(save({ hall: 'C' })).rejects.toMatchObject({ error: 'common.changedMeanwhile' })
  // The table runs this for machines and implements, and the id is found in one of the two
  // collections.
  const stored = Machines.findOne(_id) ?? MImplements.findOne(_id)
  expect(stored?.custom_attributes).toEqual({ hall: 'B', owner: 'Jan' })
})

test('a machine that was sold leaves the lists and keeps its name', async () => {
  const jana = await server.person('prodej@farma.cz')
  const karel = await server.person('karel@statek.cz')
  const [sold, left] = await Promise.all(['Zetor', 'Liaz'].map(name => jana.call<string>(SUBMIT, { name })))
  await jana.follow('Orvana_Machines_All')
  // Somebody of another farm cannot remove it, and learns no more than that there is no such
  // machine.
  await expect(karel.call('Kelmora_Machines_RemoveMachine', { _id: sold })).rejects.toMatchObject({ error: 404 })
  await jana.call('Kelmora_Machines_RemoveMachine', { _id: sold })
  // The removal reaches the subscriber some time after the call has returned, so the test waits
  // for it.
  await jana.until(() => jana.all('Kelmora.Machines').length === 1)
  expect(await jana.call<Machine[]>('Kelmora_Machines_GetAllMachines')).toMatchObject([{ _id: left }])
  // what it has cost while it worked goes on counting
  expect(await jana.call<Machine[]>('Kelmora_Machines_GetAllMachines', { removed: true })).toHaveLength(2)
  expect(machineName(sold)).toBe('Zetor')
  expect(await jana.call('Kelmora_Machines_GetSelectOptions', { list: [sold] })).toMatchObject([{ name: 'Zetor' }])
  // Once sold it can still be named, but no longer be saved.
  await expect(jana.call(SUBMIT, { _id: sold, name: 'Zetor 2' })).rejects.toMatchObject({ error: 404 })
})

test('work goes on naming the machines and implements that were sold', async () => {
  const jana = await server.person('jmena@farma.cz')
  const machine = await jana.call<string>(SUBMIT, { name: 'Zetor' })
  const drill = { name: 'Secí stroj', activity_type: 'planting', width: 4 }
  const implement = await jana.call<string>('Orvana_MImplements_Submit', drill)
  await jana.call('Kelmora_Machines_RemoveMachine', { _id: machine })
  await jana.call('Orvana_MImplements_Remove', { _id: implement })
  await Promise.all([jana.follow('Orvana_Machines_AllList'), jana.follow('Orvana_MImplements_AllList')])
  // These lists hand out removed rows as well, marked as deleted, so that a reader can tell them
  // from those in use.
  expect(jana.all('Kelmora.Machines')).toMatchObject([{ name: 'Zetor', deleted: true }])
  expect(jana.all('Orvana.MImplements')).toMatchObject([{ name: 'Secí stroj', width: 4, deleted: true }])
})

test('whose roles name machines sees these alone, and of the others their names', async () => {
  const jana = await server.person('role@farma.cz')
  const [one, other] = await Promise.all(['Zetor', 'Liaz'].map(name => jana.call<string>(SUBMIT, { name })))
  const cost = { amortization: { purchase_price: 2_450_000 } }
  for (const _id of [one, other]) await jana.call('Kelmora_Machines_UpdateAdditionalInfoMachine', { _id, ...cost })
  const roles = ['machines.view', `machine.${one}`, 'machine.without_machine']
  const petr = await server.person('ridic@farma.cz', colleague(companyOf(jana.userId), ...roles))
  const asked = (method: string, given?: object) => petr.call<Machine[]>(`Kelmora_Machines_${method}`, given)
  // Written past the method, which would want an assignment of the unit to this farm.
  Machines.update(one, { $set: { tracker_id: 'seen' } })
  Machines.update(other, { $set: { tracker_id: 'hidden' } })
  // The second one names the hidden machine outright, and still must not bring it.
  await Promise.all([petr.follow('Orvana_Machines_All'), petr.follow('Orvana_Machines_All', other)])
  await petr.follow('Orvana_CurrentTrackers_All')
  expect(petr.all('Kelmora.Machines')).toMatchObject([{ _id: one }])
  expect(petr.all('Orvana.CurrentTrackers')).toMatchObject([{ tracker_id: 'seen' }])
  expect(await asked('GetAllMachines')).toMatchObject([{ _id: one, ...cost }])
  expect(await asked('GetSelectOptions', {})).toMatchObject([{ _id: one }])
  // Both ways reach beyond his roles on purpose, because work of others has to show a name. The
  // costs must not come along.
  for (const named of [
    await asked('GetAllMachines', { all: true }),
    await asked('GetSelectOptions', { list: [other] }),
  ]) {
    const hidden = named.find(({ _id }) => _id === other)
    expect(hidden).toMatchObject({ name: 'Liaz' })
    expect(hidden).not.toHaveProperty('amortization')
  }
})

test('whose roles name machines and implements changes these alone', async () => {
  const jana = await server.person('vse@farma.cz')
  const plough = { name: 'Pluh', activity_type: 'tilling_2' }
  // Makes two alike, one that his roles will name and one that they will not, so that the answers
  // can differ by the roles alone.
  const made = async (method: string, given: object) =>
    [await jana.call<string>(method, given), await jana.call<string>(method, given)] as const
  const [tractor, hidden] = await made(SUBMIT, { name: 'Zetor' })
  const [drill, hiddenDrill] = await made('Orvana_MImplements_Submit', plough)
  const petr = await server.person(
    'jen-sve@farma.cz',
    colleague(
      companyOf(jana.userId),
      'machines.view',
      'machines.edit',
      'machines_guarding.edit',
      `machine.${tractor}`,
      `implement.${drill}`,
    ),
  )
  const guard = { active: true, items: [night] }
  const insurance = { name: 'Povinné ručení', price: 420, valid_from: new Date('2026-01-01') }
  // Functions, since the methods take the id under different keys: _id, ids or machine_id. The
  // removal has to come last, as the tractor is gone after it.
  const ways: [string, (_id: string) => object][] = [
    [SUBMIT, _id => ({ _id, note: 'Můj' })],
    ['Kelmora_Machines_UpdateAdditionalInfoMachine', _id => ({ _id, transport_fuel_consumption: 30 })],
    ['Kelmora_Machines_SubmitBulkGuard', _id => ({ ids: [_id], guard })],
    ['Orvana_Machines_SaveBTESettings', _id => ({ _id, bte: { user_threshold: 5 } })],
    ['Orvana_Machines_SaveInsurancePrice', machine_id => ({ ...insurance, machine_id })],
    ['Orvana_MachinesAttachments_CreateOrUpdate', machine_id => ({ machine_id, type: 'green-card' })],
    ['Kelmora_Machines_RemoveMachine', _id => ({ _id })],
  ]
  const before = Machines.findOne(hidden)
  // The hidden one is tried first and the permitted one straight after with the same input, which
  // shows that the refusal comes from the machine and not from a faulty call.
  for (const [method, given] of ways) {
    await expect(petr.call(method, given(hidden)), method).rejects.toMatchObject({ error: 404 })
    await petr.call(method, given(tractor))
  }
  // an order of what he sees would be none of the whole, and what he added would be gone for him
  for (const [method, given] of [
    ['Kelmora_Machines_ChangeOrder', { order: [{ _id: tractor, order: 2 }] }],
    [SUBMIT, { name: 'Zetor 25' }],
  ] as const)
    await expect(petr.call(method, given)).rejects.toMatchObject({ error: 'machines.edit.unauthorized' })
  // Compared whole, so a field changed by any of the refused calls would show.
  expect(Machines.findOne(hidden)).toEqual(before)
  // Reading does not fail for a hidden machine, but what comes back does not carry its id.
  expect(await petr.call('Orvana_Machines_GetBTESettings', { _id: hidden })).not.toHaveProperty('_id')

  // Saving goes before removing for the same reason as with the machines above.
  for (const [method, change] of [
    ['Orvana_MImplements_Submit', { name: 'Můj' }],
    ['Orvana_MImplements_Remove', {}],
  ] as const) {
    const given = (_id: string) => ({ _id, ...change })
    await expect(petr.call(method, given(hiddenDrill)), method).rejects.toMatchObject({ error: 404 })
    await petr.call(method, given(drill))
  }
  expect(MImplements.findOne(hiddenDrill)).toMatchObject(plough)
})

const COSTS = 'Kelmora_Machines_UpdateAdditionalInfoMachine'
test('a machine takes no absurd figures, and no people or implements of other farms', async () => {
  const jana = await server.person('meze@farma.cz')
  const karel = await server.person('cizi@statek.cz')
  const _id = await jana.call<string>(SUBMIT, { name: 'Zetor' })
  const foreign = await karel.call<string>('Orvana_MImplements_Submit', { name: 'Pluh', activity_type: 'tilling_2' })
  // A finite number and so valid as a type; it takes a limit of its own to refuse it.
  const norm = { activity_type: 'tilling_2', consumption: 1e308, aggregation_width: 3 }
  // Texts that are far too long, a date in the year 1, and people or implements that this farm
  // does not have. Each is sent alone with the id, so that no other field can be the cause of the
  // refusal.
  for (const [method, change] of [
    [SUBMIT, { custom_attributes: { colour: 'x'.repeat(900_000) } }],
    [SUBMIT, { inspection_due_date: new Date('0001-01-01') }],
    [SUBMIT, { default_driver_id: karel.userId }],
    [SUBMIT, { default_implement_id: foreign }],
    [COSTS, { m_implements: [{ implement_id: 'nobody', consumption: 5 }] }],
    [COSTS, { fuel_cons: [norm] }],
    [COSTS, { amortization: { depreciation: [{ year: 2026, price: 'x'.repeat(800_000) }] } }],
  ] as const)
    await expect(jana.call(method, { _id, ...change }), JSON.stringify(change).slice(0, 80)).rejects.toThrow()
  // A call without an id must not fall on some machine or make a new one.
  for (const method of [COSTS, 'Kelmora_Machines_RemoveMachine'])
    await expect(jana.call(method, {})).rejects.toMatchObject({ error: 404 })
  // The field as such is fine: a driver from the same farm is taken.
  await jana.call(SUBMIT, { _id, default_driver_id: jana.userId })
  expect(Machines.findOne(_id)).toMatchObject({ default_driver_id: jana.userId })
})

test('implements: the chip in capitals, a basic set that comes once, and only for who may edit machines', async () => {
  const jana = await server.person('agregace@farma.cz')
  const petr = await server.person('divak@farma.cz', colleague(companyOf(jana.userId), 'machines.view'))
  const pluh = { name: 'Pluh', activity_type: 'tilling_2', tracker_id: '00:ab:cd:ef:fe:ff', volume: 3 }
  const _id = await jana.call<string>('Orvana_MImplements_Submit', pluh)
  expect(MImplements.findOne(_id)).toMatchObject({ tracker_id: '00:AB:CD:EF:FE:FF', name: 'Pluh' })
  await expect(petr.call('Orvana_MImplements_Submit', pluh)).rejects.toMatchObject({
    error: 'machines.edit.unauthorized',
  })
  // The removal refuses the same person with another error than the save does.
  await expect(petr.call('Orvana_MImplements_Remove', { _id })).rejects.toMatchObject({ error: 601 })
  expect(await jana.call('Orvana_MImplements_CreateDefaultSet')).toBe(15)
  // The second call finds the set in place and adds nothing, so with the plough there are 15 + 1 =
  // 16 implements below.
  expect(await jana.call('Orvana_MImplements_CreateDefaultSet')).toBe(0)
  const all = (who: typeof jana, asked?: object) => who.call('Kelmora_MImplements_GetAllImplements', asked)
  const eva = await server.person('bez-prav@farma.cz', colleague(companyOf(jana.userId), 'stores.view'))
  expect(await all(petr)).toHaveLength(16)
  await expect(all(eva)).rejects.toMatchObject({ error: 601 })
  // With this flag the list is open to a colleague who has no right to machines, and it is the
  // full one.
  expect(await all(eva, { not_use_role: true })).toHaveLength(16)
})

test('the width comes from the implement that was used, the fixed one, or the norm of the work', async () => {
  const jana = await server.person('zabery@farma.cz')
  const made = (name: string, width: number | null) =>
    jana.call<string>('Orvana_MImplements_Submit', { name, width, activity_type: 'planting' })
  // The third has no width at all, which is not the same as an implement that cannot be found.
  const [drill, roller, bare] = [await made('Secí stroj', 4), await made('Válce', 6), await made('Vlek', null)]
  const machine = await jana.call<string>(SUBMIT, { name: 'Zetor', default_implement_id: roller })
  const fuel_cons = [{ activity_type: 'planting', consumption: 6, aggregation_width: 3 }]
  await jana.call('Kelmora_Machines_UpdateAdditionalInfoMachine', { _id: machine, fuel_cons })
  // The drill that was used gives 4, ahead of the 6 of the fixed roller and the 3 of the norm.
  expect(findImplementWidth(machine, [drill, roller], 'planting')).toBe(4)
  // The named implement does not exist, so the fixed one of the machine steps in.
  expect(findImplementWidth(machine, ['gone'], 'planting')).toBe(6)
  // This one exists but has no width. The answer is then the 3 of the norm and not the 6 of the
  // fixed roller, which was not the implement in use.
  expect(findImplementWidth(machine, [bare], 'planting')).toBe(3)
  // The machine has a norm for planting alone, so nothing is left to take a width from. The answer
  // is null and not 0.
  expect(findImplementWidth(machine, [bare], 'cutting')).toBe(null)
  expect(findImplementWidth('nobody', [], 'planting')).toBe(null)
})

test('a unit or a chip is in one place at a time, and whoever puts it into another is told where', async () => {
  const jana = await server.person('dvakrat@farma.cz')
  TrackersAssignments.insert({ tracker_id: 'once', owner_id: jana.userId!, from: new Date(2026, 0, 1) })
  const [first, second] = [
    await jana.call<string>(SUBMIT, { name: 'Zetor', tracker_id: 'once' }),
    await jana.call<string>(SUBMIT, { name: 'Liaz' }),
  ]
  // A function and not a promise, as the same move is tried twice: refused while the first machine
  // holds the unit, and passed once it is free.
  const move = () => jana.call(SUBMIT, { _id: second, tracker_id: 'once' })
  await expect(move()).rejects.toMatchObject({ error: 'machines.tracker.inOther' })
  // Saving a machine with the unit that it already has is no conflict with itself.
  await jana.call(SUBMIT, { _id: first, tracker_id: 'once', note: 'beze změny' })
  await jana.call(SUBMIT, { _id: first, tracker_id: '' })
  await move()
  const [left, taken] = [first, second].map(id => Machines.findOne(id)!.tracker_history!)
  // The first machine's time with the unit ends no later than the second one's begins, so a ride
  // cannot belong to both. The same moment is allowed.
  expect(left![0]!.to!.getTime()).toBeLessThanOrEqual(taken![0]!.from.getTime())

  // The chip of an implement follows the same rule, with an error of its own.
  const chip = { activity_type: 'tilling_2', tracker_id: '00:AB:CD:EF:FE:01' }
  await jana.call('Orvana_MImplements_Submit', { ...chip, name: 'Pluh' })
  const again = jana.call('Orvana_MImplements_Submit', { ...chip, name: 'Brány' })
  await expect(again).rejects.toMatchObject({ error: 'machines.chip.onOther' })
})

test('what a machine has cost and when it is guarded is for those who may see machines', async () => {
  const jana = await server.person('cena@farma.cz')
  const guard = { active: true, items: [night] }
  const _id = await jana.call<string>(SUBMIT, { name: 'Zetor', guard })
  await jana.call('Kelmora_Machines_UpdateAdditionalInfoMachine', { _id, amortization: { purchase_price: 2_450_000 } })
  // Makes a colleague with this single role and gives the machines that the subscription brings
  // him.
  const told = async (role: string) => {
    const person = await server.person(`${role}@farma.cz`, colleague(companyOf(jana.userId), role))
    await person.follow('Orvana_Machines_All')
    return person.all('Kelmora.Machines')
  }
  const whole = { name: 'Zetor', guard, amortization: { purchase_price: 2_450_000 } }
  expect(await told('machines.view')).toMatchObject([whole])
  // Other roles still need the machine by name, so the row comes, but without the guard and the
  // costs.
  const [shown] = await told('stores.view')
  expect(shown).toMatchObject({ _id, name: 'Zetor' })
  expect(shown).not.toHaveProperty('guard')
  expect(shown).not.toHaveProperty('amortization')
})

test('two people set the chips of one machine: each keeps his own, and the second at the same one is asked', async () => {
  const jana = await server.person('prahy@farma.cz')
  const _id = await jana.call<string>(SUBMIT, { name: 'Zetor' })
  const save = (bte: object, before?: object) => jana.call('Orvana_Machines_SaveBTESettings', { _id, bte, before })
  // Nothing is stored for this chip yet, and the save passes with 20 given as the value seen
  // before.
  await save({ user_thresholds: { A: 5 } }, { user_thresholds: { A: 20 } })
  await save({ implement_thresholds: { B: 7 } }, { implement_thresholds: { B: 20 } })
  const stored = { user_thresholds: { A: 5 }, implement_thresholds: { B: 7 } }
  expect(Machines.findOne(_id)?.bte).toMatchObject(stored)
  // Compared chip by chip: A is 5 by now and not 20. The error carries the current value under its
  // path, so that the person can be shown what he would overwrite.
  await expect(save({ user_thresholds: { A: 9 } }, { user_thresholds: { A: 20 } })).rejects.toMatchObject({
    error: 'common.changedMeanwhile',
    details: { now: { 'user_thresholds.A': 5 } },
  })
  // The same change passes once before names the stored 5, and the threshold of chip B outlives
  // it.
  await save({ user_thresholds: { A: 9 } }, { user_thresholds: { A: 5 } })
  expect(Machines.findOne(_id)?.bte).toMatchObject({ ...stored, user_thresholds: { A: 9 } })
})

test('who may see his own work alone is told where his own key fob is, and nobody else’s', async () => {
  const jana = await server.person('klicenky@farma.cz')
  const company_id = companyOf(jana.userId)
  const petr = await server.person(
    'jen-svoje@farma.cz',
    colleague(company_id, 'machines.view', 'activities.owner.view'),
  )
  // Written in small letters, while the connections and events below hold capitals; the two have
  // to be matched regardless of case.
  Users.update(petr.userId, { $set: { 'profile.trackerId': 'aa:01' } })
  const date = new Date()
  for (const [device_mac, holder_id] of [
    ['AA:01', petr.userId!],
    ['AA:02', jana.userId!],
  ] as const) {
    // Both fobs share the company, the unit and the machine, so that nothing but the fob itself
    // can tell the two rows apart.
    const seen = { company_id, tracker_id: 'fobs', device_mac, machine_id: 'any' }
    CurrentActiveConnections.insert({ ...seen, connected: date })
    TrackersEvents.insert({ ...seen, holder_id, date, event: 'connected' })
  }
  await petr.follow('Orvana_CurrentActiveConnections_All')
  await petr.follow('Orvana_TrackersEvents_AllByMachine', 'any')
  const { items } = await petr.call<{ items: object[] }>('Orvana_TrackerEvents_GetEvents', {})
  // Two subscriptions and a method lead to the same places, and a filter missing in one of them
  // would bring a second row there.
  for (const told of [petr.all('Orvana.CurrentActiveConnections'), petr.all(TrackersEvents.name), items])
    expect(told).toMatchObject([{ device_mac: 'AA:01' }])
})
