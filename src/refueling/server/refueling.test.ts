/*
 * Runs the refuelling server against one in-memory-like farm setup and checks how station litres
 * end up in work records. Before each test a tractor gets two works between two fillings; tests
 * then add, cancel or alter fillings, works, keys and machines, and read the litres back from the
 * activities. Changes made through collections and through server methods both lead to a new
 * sharing, so an expectation right after a change shows that it was done at once. The farm, its
 * people and the tank are shared by the tests, while machines, works, fillings and store moves
 * start anew.
 */
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
// in the server's order: those who follow the same work must not undo what was done before them
import '../../accounts/server/index.ts'
import '../../activities/server/index.ts'
import './index.ts'
import '../../stores/server/index.ts'
import '../../crops/server/index.ts'
import '../../reports/server/index.ts'
import { Activities } from '../../activities/data/activities.ts'
import { Machines } from '../../machines/data/machines.ts'
import { attachTrack, forget } from '../../machines/server/detection/records.ts'
import { Users } from '../../platform/data.ts'
import { asUser, startJobs, stopJobs } from '../../platform/server.ts'
import { ItemMoves } from '../../stores/data/itemMoves.ts'
import { StoreItems } from '../../stores/data/storeItems.ts'
import { Refueling, type Refuelling } from '../data/refueling.ts'
import { takeDelivery } from './importing.ts'
import { at, filling, fillingFarm, type FillingFarm, fuelOf } from './testing.ts'

const farm: FillingFarm = await fillingFarm()
const { jana, karel, take, machine, work, told } = farm
afterAll(() => farm.server.close())

/** A tractor that has filled up before and after two works, of two hectares and of one. */
let zetor: string
/**
 * The first work says 12 l before any station tells, the second says nothing. Tests that take the
 * fillings away expect exactly these two states back.
 */
let works: string[]
const fuel = () => works.map(fuelOf)
const errorOf = (id: string) => told(id)?.fuel_distribution_error ?? undefined
/**
 * Goes through the server method as jana, so the amount counts as typed by a person. A `consumed`
 * of null takes that back and leaves the work to the station.
 */
const setFuel = (_id: string, values: object) => jana.call('Kelmora_Activities_SubmitFuel', { _id, ...values })
/**
 * Inserted once for the whole run: `beforeEach` does not clear `StoreItems`, so the id stays valid
 * in later tests.
 */
const tank = asUser(jana.userId, () => StoreItems.insert({ name: 'Nafta', unit: 'l', type: 'fuel', store_id: 's' }))
/**
 * Writes straight to the collection and so passes by the checks of `SubmitMachine`, which refuses
 * a key that another machine has.
 */
const setKey = (id: string, key: string) => Machines.update(id, { $set: { refueling_machine_pairing_key: key } })

// Filling `a` has none before it, so it can only mark where the work for `b` begins. The 100 l of
// `b` go to 2 ha and 1 ha: 100 × 2/3 = 66.67 and 100 × 1/3 = 33.33. The pause for merging is a
// setting of the farm, which outlives a test, so it is reset here.
beforeEach(() => {
  for (const each of [Activities, Refueling, Machines, ItemMoves]) each.remove({})
  farm.mergeWithin(null)
  zetor = machine('chip-1')
  works = [work(zetor, 10, 2, { fuel: { consumed: 12, unit: 'l' } }), work(zetor, 20, 1)]
  take(filling('a', 0, 80), filling('b', 30, 100))
  expect(fuel()).toEqual([66.67, 33.33])
})

// Follows one filling through its states: shared, told again, split by a late one, cancelled and
// unpaired. After each step the litres must be what the present fillings give, whatever was
// written in between.
test('diesel goes into the work since the last filling, and out of it again', async () => {
  // A tractor's litres are shared by area, so a ride of 9 km without any gets nothing, though it
  // lies before the next filling.
  const ride = work(zetor, 21, 0, { activity_type: 'transport', distance: 9000 })
  // Fuel from the farm's own tank is no matter of the station: the 7 l stay, and the 5 ha take no
  // part in the sharing.
  const ownTank = work(zetor, 22, 5, { fuel: { consumed: 7, unit: 'l', store_item_id: tank } })
  take(filling('c', 30.5, 30, { product_name: 'AdBlue' }))
  expect(fuel()).toEqual([66.67, 33.33])
  expect([ride, ownTank].map(fuelOf)).toEqual([undefined, 7])
  expect(['a', 'b', 'c'].map(errorOf)).toEqual(['first_transaction', undefined, 'not_diesel'])
  // the same once more, one that comes late, and one that was never made
  expect(take(filling('b', 30, 100))).toEqual({ added: 0, changed: 0, same: 1 })
  // A filling at 15 closes the work that ended at 10, which gets its 40 l alone. For `b` only the
  // work since 15 is left, so that one gets the whole 100 l.
  take(filling('late', 15, 40))
  expect(fuel()).toEqual([40, 100])
  take({ ...filling('late', 15, 40), cancelled: true })
  expect(fuel()).toEqual([66.67, 33.33])

  // without its key the machine has filled up nothing, and its work says again what it said
  setKey(zetor, '')
  // The litres from before the sharing are kept with the filling as `former` and written back,
  // hence 12 for the first work and nothing for the second.
  expect(fuel()).toEqual([12, undefined])
  expect(errorOf('b')).toBe('missing_machine')

  // For karel, who is of another farm, the machine does not exist: the answer is 404 rather than a
  // refusal that would tell of it.
  await expect(karel.call('Orvana_Refueling_ResetMachineRefueling', { machine_id: zetor })).rejects.toMatchObject({
    error: 404,
  })
  expect(await karel.call('Orvana_Refueling_FilterRefueling', { filter: {} })).toEqual([])
})

test.each<[string, (() => unknown)[]]>([
  ['a price was put right', [() => take(filling('b', 30, 100, { trans_price_unit_tax: 37 }))]],
  [
    'a filling in between was told and taken back',
    [() => take(filling('late', 15, 40)), () => take({ ...filling('late', 15, 40), cancelled: true })],
  ],
  [
    'the machine was paired anew',
    [
      () => jana.call('Orvana_Refueling_ResetMachineRefueling', { machine_id: zetor }),
      () => jana.call('Orvana_Refueling_ProcessCompanyRefueling'),
    ],
  ],
  ['the machine was taken for a car', ['car', 'tractor'].map(type => () => Machines.update(zetor, { $set: { type } }))],
  [
    'the work was archived and restored',
    [false, true].map(
      returnFromArchive => () => jana.call('Kelmora_Activities_ArchiveActivity', { id: works[0], returnFromArchive }),
    ),
  ],
])('litres that somebody has typed stay, and the others share the rest: %s', async (_, steps) => {
  // Typed litres are taken off the filling first: 100 - 80 leaves 20 for the other work, whatever
  // its area.
  await setFuel(works[0]!, { consumed: 80, unit: 'l' })
  expect(fuel()).toEqual([80, 20])
  // Steps run one after another, as the later one undoes or completes the earlier: a cancelled
  // filling must have been told, and a restored work archived.
  for (const step of steps) await step()
  expect(fuel()).toEqual([80, 20])
  // who empties the amount leaves it to the station again
  await setFuel(works[0]!, { consumed: null })
  expect(fuel()).toEqual([66.67, 33.33])
})

// The number 124 and the text with blanks around it are both found under `124`. Were they kept as
// sent, a second delivery could add the filling twice and a cancellation could miss it.
test.each([124, ' 124 '])('a filling is known again by its number, however that is written: %j', id_trans => {
  const sent = () => filling('', 31, 50, { id_trans })
  expect([take(sent()), take(sent())]).toMatchObject([{ added: 1 }, { same: 1 }])
  expect(take({ ...sent(), cancelled: true })).toMatchObject({ changed: 1 })
  expect(told('124')?.status).toBe('reverted')
})

// Tried in two ways: the form refuses a foreign machine, and a record inserted past the form gets
// nothing either. Its time from 17 to 18 lies between the two fillings, so if it counted, its area
// of 900 would take nearly all of the 100 l.
test("nobody gets another farm's litres by naming its machine", async () => {
  const own = { activity_type: 'tilling', done: true, from_date: at(17), to_date: at(18) }
  const land = { land_areas: [{ land_area_id: 'f9', covered_area: 900 }] }
  const foreign = { implements: [zetor], machine_id: zetor }
  await expect(karel.call('Kelmora_Activities_SubmitActivity', { ...own, ...foreign })).rejects.toMatchObject({
    error: 'incorect_form',
  })
  const theirs = asUser(karel.userId, () => Activities.insert({ ...own, ...land, machine_id: zetor } as never))
  expect([...fuel(), fuelOf(theirs)]).toEqual([66.67, 33.33, undefined])
})

test('work that was merged has the litres of its parts, and says without a station what people have said', async () => {
  await setFuel(works[1]!, { consumed: null })
  // With this hectare there are four on the filling, 25 l for each, so the merged work of three
  // has 75.
  work(zetor, 25, 1)
  await jana.call('Kelmora_Activities_MergeActivities', { ids: works })
  const whole = Activities.findOne(works[0])!.merged_to!
  expect(fuelOf(whole)).toBe(75)
  setKey(zetor, '')
  // Without the station the merged work falls back on what its parts said: 12 from the first and
  // nothing from the second.
  expect(fuelOf(whole)).toBe(12)
  // Another machine takes over the key, and its one work gets the 100 l whole. The merged work
  // still belongs to the first machine and stays at 12.
  const other = machine('chip-1')
  expect([fuelOf(work(other, 12, 1)), fuelOf(whole)]).toEqual([100, 12])
})

test('no litres of a station are lost when work with typed ones is merged', async () => {
  const merged = async (...ids: string[]) => {
    await jana.call('Kelmora_Activities_MergeActivities', { ids })
    return Activities.findOne(ids[0])!.merged_to!
  }
  await setFuel(works[0]!, { consumed: 5, unit: 'l' })
  expect(fuel()).toEqual([5, 95])
  // The sum has to hold both kinds of litres, 5 typed and 95 shared, or the filling would lose
  // some.
  expect(fuelOf(await merged(...works))).toBe(100)

  const [typed, more, left] = [work(zetor, 31, 1), work(zetor, 32, 1), work(zetor, 33, 1)]
  take(filling('c', 40, 90))
  await setFuel(typed, { consumed: 5, unit: 'l' })
  await setFuel(more, { consumed: 7, unit: 'l' })
  // Both parts were typed, so their sum of 12 counts as typed too and 90 - 12 = 78 is left for the
  // third. Shared by area, the two would have been 60 and 30.
  const whole = await merged(typed, more)
  expect([whole, left].map(fuelOf)).toEqual([12, 78])
})

// One chip passes through three machines, and each filling has to stay with the one that had the
// chip at its time, also when it is delivered long after the sale.
test('a machine that was sold keeps its litres when the next one gets its chip', () => {
  Machines.update(zetor, { $set: { deleted: true } })
  take(filling('b', 30, 90), filling('late', 15, 40), filling('new', 50, 70))
  expect(fuel()).toEqual([40, 90])
  const next = machine('chip-1')
  const first = work(next, 60, 1)
  // `later` at 18 comes after the next machine exists and still goes to the sold one. No work
  // ended between 15 and 18, so it changes no litres: the work at 20 still has the 90 l of `b`.
  take(filling('newer', 70, 80), filling('later', 18, 20))
  expect([...fuel(), fuelOf(first)]).toEqual([40, 90, 80])
  const owners = () => ['a', 'late', 'later', 'b', 'new', 'newer'].map(id => told(id)?.machine?._id)
  expect(owners()).toEqual([zetor, zetor, zetor, zetor, next, next])

  // which is sold in its turn with work that it has not filled up for, and a third one fills up on the same day
  const unfilled = work(next, 70.2, 1)
  const sell = (id: string, hours: number) => {
    // Only `Date` is faked, so code that reads the clock during the update sees the given hour
    // while timers keep running. Real time must return at once, for the later steps rely on it.
    vi.useFakeTimers({ toFake: ['Date'], now: at(hours) })
    Machines.update(id, { $set: { deleted: true } })
    vi.useRealTimers()
  }
  sell(zetor, 31)
  sell(next, 70.3)
  const third = machine('chip-1')
  const last = work(third, 71, 1)
  // `third` is that machine's first filling and only opens its count; `last` then gives 60 l to
  // the work at 71. The work at 70.2 is of the machine before, which fills up no more, and stays
  // empty.
  take(filling('third', 70.5, 30), filling('last', 72, 60), filling('latest', 19, 10))
  expect([...fuel(), fuelOf(first), fuelOf(last)]).toEqual([40, 90, 80, 60])
  expect(owners()).toEqual([zetor, zetor, zetor, zetor, next, next])
  expect(['third', 'last'].map(id => told(id)?.machine?._id)).toEqual([third, third])
  // without a chip the third one has filled up nothing, and the others no more than before
  setKey(third, '')
  expect(fuelOf(unfilled)).toBeUndefined()
  expect([...fuel(), fuelOf(first), fuelOf(last)]).toEqual([40, 90, 80, undefined])
  expect(['third', 'last'].map(id => told(id)?.machine?._id)).toEqual([undefined, undefined])
  setKey(third, 'chip-1')
  expect([...fuel(), fuelOf(first), fuelOf(last)]).toEqual([40, 90, 80, 60])
})

// Fillings count as one when they are of the same product and at most the set pause apart, even
// with another product in between. The refill takes the time of its last filling, which decides
// what work it closes.
test('fillings of two kinds of diesel that take turns lose nothing when one is taken back', () => {
  farm.mergeWithin(120)
  const early = [work(zetor, 40.5, 1), work(zetor, 41.2, 1), work(zetor, 43, 1)]
  const diesel = { product_name: 'Diesel' }
  take(filling('1', 41, 100), filling('2', 41.5, 30, diesel), filling('3', 42.5, 50), filling('4', 44, 60))
  // Fillings 1, 3 and 4 follow each other by 90 minutes and make one refill of 210 l at 44. The 30
  // l at 41.5 stand alone and close the first two works with 15 each, so only the work at 43 is
  // left for the 210.
  expect(early.map(fuelOf)).toEqual([15, 15, 210])
  take({ ...filling('3', 42.5, 50), cancelled: true })
  // Without filling 3 there are 180 minutes between 1 and 4, more than 120, so each of the three
  // closes the one work before it.
  expect(early.map(fuelOf)).toEqual([100, 30, 60])
})

// A car's litres go by distance. The ride without one gets nothing until its track is attached;
// then 90 km and 10 km share the 100 l as 90 and 10.
test('kilometres that a GPS unit tells later count', () => {
  Machines.update(zetor, { $set: { type: 'car' } })
  const rides = [undefined, 10_000].map((distance, i) =>
    work(zetor, 40 + 5 * i, 0, { activity_type: 'transport', distance }),
  )
  take(filling('c', 50, 100))
  expect(rides.map(fuelOf)).toEqual([undefined, 100])
  const track = { from: at(39).getTime(), to: at(40).getTime(), metres: 90_000, driven: 3600, fields: [] }
  attachTrack(Activities.findOne(rides[0])!, Machines.findOne(zetor)!, track as never)
  expect(rides.map(fuelOf)).toEqual([90, 10])
})

// The station's litres replace the fuel that the unit told, so the record differs from its
// `telematics`. That must not pass for a person's change, which would keep the ride from being
// removed.
test('a ride that is told anew as a part of another one goes, though it was given litres', () => {
  Machines.update(zetor, { $set: { type: 'car' } })
  const track = { distance: 9000, fuel: { consumed: 8, unit: 'l/km' } }
  const telematics = { ...track, from_date: at(44), to_date: at(45) }
  const ride = work(zetor, 45, 0, { ...track, activity_type: 'transport', proposed_by_scout: true, telematics })
  take(filling('c', 50, 100))
  expect(fuelOf(ride)).toBe(100)
  forget(ride)
  expect(Activities.findOne(ride)).toBeUndefined()
  expect(errorOf('c')).toBe('missing_activities')
})

// Choosing the tank turns the shown share into the work's own litres and books them out of the
// store once. The station's 100 l then go to the other work alone, and giving up the tank restores
// both shares and leaves no valid move.
test.each([0, 1])("whoever chooses the farm's own tank means the litres that he sees: work %i", async place => {
  const seen = fuel()[place]
  await setFuel(works[place]!, { store_item_id: tank })
  expect([fuel()[place], fuel()[1 - place]]).toEqual([seen, 100])
  expect(ItemMoves.find({ store_item_id: tank, archived: null }).fetch()).toMatchObject([{ amount: seen }])
  await setFuel(works[place]!, { store_item_id: StoreItems.DO_NOT_USE_STORE })
  expect(fuel()).toEqual([66.67, 33.33])
  expect(ItemMoves.find({ store_item_id: tank, archived: null }).count()).toBe(0)
})

test('work that takes something from a store has its litres all the same', async () => {
  const seed = asUser(jana.userId, () => StoreItems.insert({ name: 'Osivo', unit: 'kg', type: 'other', store_id: 's' }))
  const inputs = [
    { id: 'a', input_type: 'other', input_name: 'Osivo', dose: 5, dose_unit: 'kg/ha', store_item_id: seed },
  ]
  const sown = work(zetor, 25, 1, { fuel: { consumed: 6.5, unit: 'l/ha' }, inputs })
  // The 6.5 l/ha that came with the work give way to the station: 100 l on 4 ha are 25 for each.
  expect([...fuel(), fuelOf(sown)]).toEqual([50, 25, 25])
  const land_areas = [{ land_area_id: 'f1', covered_area: 2 }]
  asUser(jana.userId, () =>
    Activities.update(sown, { $set: { land_areas, inputs: [...inputs, { ...inputs[0]!, id: 'b' }] } }),
  )
  // Now the sown work has 2 ha of 5, so the shares are 40, 20 and 40.
  expect([...fuel(), fuelOf(sown)]).toEqual([40, 20, 40])
  await setFuel(works[0]!, { consumed: null })
  await jana.call('Kelmora_Activities_MergeActivities', { ids: [sown, works[0]] })
  expect([fuelOf(works[1]!), fuelOf(Activities.findOne(sown)!.merged_to!)]).toEqual([20, 80])
  // Two inputs of the same seed, each 5 kg/ha on 2 ha, make 20 kg, and after the merge they are
  // still booked once, not for the parts and the whole.
  expect(ItemMoves.find({ store_item_id: seed, archived: null }).map(({ amount }) => amount)).toEqual([20])
})

// Rights for one machine must not reach another's fillings by a detour. A filling can be claimed
// by several of its marks, so the number plate is refused just as the chip is, while a key that no
// filling of another machine names is accepted.
test("whoever may change one machine alone can't take the fillings from another", async () => {
  const companyId = farm.company()._id
  const own = machine('chip-2')
  const roles = { [companyId]: ['machines.view', 'machines.edit', `machine.${own}`] }
  const petr = await farm.server.person('petr@farma.cz', { companyId, roles })
  const reset = petr.call('Orvana_Refueling_ResetMachineRefueling', { machine_id: zetor })
  await expect(reset).rejects.toMatchObject({ error: 404 })
  // by its key, or by another one that its fillings have
  take(filling('b', 30, 100, { device_number_plate: '1A2 3456' }))
  for (const refueling_machine_pairing_key of ['chip-1', '1A2 3456'])
    await expect(
      petr.call('Kelmora_Machines_SubmitMachine', { _id: own, refueling_machine_pairing_key }),
    ).rejects.toMatchObject({ reason: 'refueling.pairing.othersKey' })
  expect(fuel()).toEqual([66.67, 33.33])
  await petr.call('Kelmora_Machines_SubmitMachine', { _id: own, refueling_machine_pairing_key: 'chip-3' })
})

test('a key belongs to one machine, and moves to another with its fillings or not at all', async () => {
  const other = machine('')
  const submit = (values: object) => jana.call<string>('Kelmora_Machines_SubmitMachine', values)
  for (const values of [{ _id: other }, { name: 'Nový' }])
    await expect(submit({ ...values, refueling_machine_pairing_key: 'chip-1' })).rejects.toMatchObject({
      error: 'machines.fuelKeyInOther',
    })
  expect(await submit({ _id: zetor, refueling_machine_pairing_key: 'chip-1' })).toBe(zetor)

  // `before` is the key that the caller has seen on the machine. If it no longer holds, the move
  // is refused and nothing is changed, as is a move of a key that `from` does not have.
  const move = (values: object) => jana.call('Orvana_Refueling_MoveKey', { from: zetor, to: other, ...values })
  const third = machine('chip-3')
  const before = { from: 'chip-1' }
  await expect(move({ key: 'chip-1', before: { from: 'chip-0' } })).rejects.toBeTruthy()
  await expect(move({ key: 'chip-3', before })).rejects.toBeTruthy()
  expect([told('b')?.machine?._id, Machines.findOne(third)?.refueling_machine_pairing_key]).toEqual([zetor, 'chip-3'])
  await move({ key: 'chip-1', before })
  expect(told('b')?.machine?._id).toBe(other)
})

test('a key belongs to one person, and moves to another whole', async () => {
  const person = (name: string) => farm.server.person(`${name}@farma.cz`, { companyId: farm.company()._id })
  const [first, second] = [(await person('eva')).userId!, (await person('jiri')).userId!]
  const keyOf = (id: string) => Users.findOne(id)?.profile?.refueling_user_pairing_key
  const give = (_id: string, key: string) =>
    jana.call('Orvana_Users_CreateOrUpdateUserInCompany', { _id, profile: { refueling_user_pairing_key: key } })
  await give(first, 'card-1')
  take(filling('c', 40, 10, { uk_driver: 'card-1' }))
  await expect(give(second, 'card-1')).rejects.toMatchObject({ error: 'refueling.pairing.keyInOther' })

  const move = { from: first, to: second, key: 'card-1' }
  // The same rule as for machines: an empty `before` does not match the key that the person has,
  // so the move is refused.
  await expect(jana.call('Orvana_Refueling_MoveUserKey', { ...move, before: {} })).rejects.toBeTruthy()
  await expect(
    karel.call('Orvana_Refueling_MoveUserKey', { ...move, before: { from: 'card-1' } }),
  ).rejects.toMatchObject({ error: 404 })
  expect(keyOf(first)).toBe('card-1')
  await jana.call('Orvana_Refueling_MoveUserKey', { ...move, before: { from: 'card-1' } })
  expect([keyOf(first), keyOf(second), told('c')?.user?._id]).toEqual([undefined, 'card-1', second])
})

test('of two machines with one key it is always the same that has the fillings', () => {
  // The lowest id is put in second place on purpose, so that neither the first nor the last one
  // inserted could win by chance.
  const ids = ['b', 'a', 'c'].map(sign => machine('chip-9', { _id: sign.repeat(24) }))
  take(filling('c', 40, 10, { uk_device: 'chip-9' }))
  expect(told('c')?.machine?._id).toBe(ids[1])
})

test('a long delivery lets others in before it is whole', async () => {
  const many = Array.from({ length: 200 }, (_, i) => filling(`m${i}`, 40 + i, 10))
  const delivery = takeDelivery(farm.company(), 'fuelomat', many)
  // One turn of the event loop is enough to look in between: the delivery must have paused by then
  // with part of the fillings still to come.
  await new Promise(setImmediate)
  expect(Refueling.find({}).count()).toBeLessThan(200)
  expect(await delivery).toEqual({ added: 200, changed: 0, same: 0 })
})

// No more than the last 300 works share a filling, here 1 l each, and the first two of 302 keep
// their own 5. When the last is archived it gets its 5 back, and the work at place 1 moves up
// among the 300.
test('of very much work on one filling the last has burned it', () => {
  const many = Array.from({ length: 302 }, (_, i) => work(zetor, 40 + i, 1, { fuel: { consumed: 5, unit: 'l' } }))
  const ends = () => [0, 1, 2, 301].map(place => fuelOf(many[place]!))
  take(filling('c', 400, 300))
  expect(ends()).toEqual([5, 5, 1, 1])
  Activities.update(many[301], { $set: { archived: new Date() } })
  expect(ends()).toEqual([5, 1, 1, 5])
})

test('the fillings of ten years follow a change a moment later', async () => {
  const often = machine('chip-2')
  const burned = [work(often, 49.5, 1), work(often, 50.5, 1)]
  // With 601 fillings the machine is above the 600 that are gone through at once, so changes of
  // settings and keys are left to a job. That is why the litres are first expected unchanged and
  // then waited for.
  const many = Array.from({ length: 601 }, (_, i) => filling(`m${i}`, 40 + i, 10, { uk_device: 'chip-2' }))
  await takeDelivery(farm.company(), 'fuelomat', [...many, filling('can', 50.2, 30, { uk_device: 'chip-2' })])
  const litres = () => burned.map(fuelOf)
  expect(litres()).toEqual([10, 10])
  startJobs()
  farm.mergeWithin(20)
  expect(litres()).toEqual([10, 10])
  // `can` comes 12 minutes after the filling at 50, so with a pause of 20 they count as one of 40
  // l for the work at 49.5. The work at 50.5 is closed by the filling at 51 either way.
  await vi.waitFor(() => expect(litres()).toEqual([40, 10]), 10_000)
  farm.mergeWithin(null)
  await vi.waitFor(() => expect(litres()).toEqual([10, 10]), 10_000)
  setKey(often, '')
  expect(litres()).toEqual([10, 10])
  await vi.waitFor(
    () => expect([told('m600')?.machine, ...litres()]).toEqual([undefined, undefined, undefined]),
    10_000,
  )
  stopJobs()
})

// One name for diesel has to find fillings under its other names as well and leave out AdBlue. The
// list runs from the newest to the oldest, and the machine's new name shows on fillings from
// before the renaming.
test('the list has diesel under all of its names, and calls machines as they are called now', async () => {
  take(filling('c', 31, 50, { product_name: 'Diesel' }), filling('d', 32, 7, { product_name: 'AdBlue' }))
  Machines.update(zetor, { $set: { name: 'Starý Zetor' } })
  const name = await jana.call('Orvana_Refueling_GetDieselName')
  const list = await jana.call<Refuelling[]>('Orvana_Refueling_FilterRefueling', { filter: { fuel_types: [name] } })
  expect(list.map(({ id_trans, machine }) => [id_trans, machine?.name])).toEqual(
    ['c', 'b', 'a'].map(id => [id, 'Starý Zetor']),
  )
})
