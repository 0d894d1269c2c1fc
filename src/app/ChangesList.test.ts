// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { Users } from '../accounts/data/users.ts'
import { Activities, ActivitiesApi, type Activity } from '../activities/data/activities.ts'
import { CurrentActivities } from '../activities/data/currentActivities.ts'
import '../activities/ui/list/WorkInWords.vue'
import { FieldCrops, FieldCropsApi } from '../fields/data/fieldCrops.ts'
import { Fields, FieldsApi } from '../fields/data/fields.ts'
import { MImplementsApi } from '../machines/data/implements.ts'
import { Machines, MachinesApi } from '../machines/data/machines.ts'
import { NotesApi } from '../notes/data/notes.ts'
import { addAreas, type Area, startMirror } from '../platform/browser.ts'
import { addTexts } from '../platform/data.ts'
import { setSent } from '../platform/documents/browser/mirror.ts'
import type { Change } from '../platform/link/browser/calls.ts'
import { outcome } from '../platform/link/browser/outcome.ts'
import { stateOf } from '../platform/store/browser/modules.ts'
import { freshStores } from '../platform/testing/browser/freshStores.ts'
import { RefuelingApi } from '../refueling/data/refueling.ts'
import { RentalsApi } from '../rentals/data/rentals.ts'
import { ItemMovesApi } from '../stores/data/itemMovesApi.ts'
import { StoreItemsApi } from '../stores/data/storeItemsApi.ts'
import globalDialogStore from '../shell/store/globalDialogStore.ts'
import ChangesList from './ChangesList.vue'

/**
 * `vi.mock` is moved above the imports, so the array that its factory uses has to be hoisted too.
 * It starts empty, and a test that needs a change of its own pushes it here.
 */
const own = vi.hoisted((): Change[] => [])
// Only `ownChanges` is replaced; everything else of the module stays real. It hands out the same
// array each time, so what is pushed later is seen as well.
vi.mock('../platform/link/browser/calls.ts', async original => ({
  ...(await original<object>()),
  ownChanges: () => own,
}))

// Registers the areas of all neighbouring folders before any test runs. They are loaded eagerly,
// so no test has to wait for the index files themselves.
addAreas(Object.values(import.meta.glob<Area>('../*/index.ts', { eager: true, import: 'default' })))

/** Names come with parts of the program that a busy machine takes a while to load. */
const soon = (check: () => void) => vi.waitFor(check, 10_000)

test('a change is named by what it changes', () => {
  // Each key is the text expected for the method beside it. Both lists below are made from this
  // one object, so their order agrees and a new pair is all that another case needs.
  const named = {
    'menu.fields': FieldsApi.updateFieldName,
    'menu.machines': MachinesApi.submitMachine,
    'menu.implements': MImplementsApi.submit,
    'menu.notes': NotesApi.createOrUpdateNote,
    'shell.menu.refueling': RefuelingApi.moveKey,
    'menu.rentals': RentalsApi.submitRental,
    'menu.stores': StoreItemsApi.submitStoreItem,
    'stores.move.name': ItemMovesApi.submitItemMove,
  }
  // The method's name also serves as the seed, which makes each seed different. Padding brings
  // short names to 24 characters and leaves longer ones whole.
  const changes = Object.values(named).map(({ name }) => ({ method: name, seed: name.padEnd(24, '0'), params: [] }))
  const list = mount(ChangesList, { props: { changes }, global: { stubs: { VBtn: true } } })
  expect(list.findAll('b').map(name => name.text())).toEqual(Object.keys(named))
})

test('works that wait together are told apart by what was done, where and when', async () => {
  // Months count from zero in `Date`, so month 4 with day 4 is expected as 04.05.2026. The two
  // works differ in kind and day, and neither has a field, which the line has to say too.
  const changes = [
    { activity_type: 'tilling', from_date: new Date(2026, 4, 4) },
    { activity_type: 'irrigating', from_date: new Date(2026, 4, 5) },
  ].map((work, i) => ({ method: ActivitiesApi.submitActivity.name, seed: `${i}`.padEnd(24, '0'), params: [work] }))
  const list = mount(ChangesList, { props: { changes }, global: { stubs: { VBtn: true, VIcon: true } } })
  const told = () => list.findAll('.change').map(line => line.text())
  await soon(() =>
    expect(told()).toEqual([
      'activities.tiling activities.list.withoutField 04.05.2026',
      'activities.irrigating activities.list.withoutField 05.05.2026',
    ]),
  )
})

test('what waits to be deleted is told by its record', async () => {
  startMirror()
  const day = (date: number) => ({ activity_type: 'tilling', from_date: new Date(2026, 4, date) })
  // Only these three records are known. The ids 'x' and 'y' used below have none, which is what
  // the second change is about.
  setSent(Activities.name, 'a', () => ({ _id: 'a', ...day(4) }))
  setSent(Activities.name, 'b', () => ({ _id: 'b', ...day(5) }))
  setSent(Machines.name, 'c', () => ({ _id: 'c', name: 'Zetor' }))
  const changes = [
    [ActivitiesApi.removeActivity.name, { id: 'a' }],
    [ActivitiesApi.removeActivity.name, { id: ['b', 'x', 'y'] }],
    [MachinesApi.removeMachine.name, { _id: 'c' }],
  ].map(([method, given], i) => ({ method: method as string, seed: `${i}`.padEnd(24, '0'), params: [given] }))
  const list = mount(ChangesList, { props: { changes }, global: { stubs: { VBtn: true, VIcon: true } } })
  // The second change deletes three works, of which only 'b' has a record: the line shows its
  // date, 05.05.2026, and sums up the rest as others. A single id and a list of ids both have to
  // be understood.
  await soon(() =>
    expect(list.findAll('.change').map(line => line.text())).toEqual([
      expect.stringContaining('04.05.2026'),
      expect.stringMatching(/05\.05\.2026 .*activities\.list\.others/),
      expect.stringContaining('Zetor'),
    ]),
  )
})

test('a ride that a colleague has deleted is told by its field, as the machine knows it', async () => {
  startMirror()
  setSent(Fields.name, 'f', () => ({ _id: 'f', name: 'Za humny' }))
  // The ride is put only among the current activities and not among the activities, as if the work
  // itself were gone. Its field comes from `land_area_ids`.
  const ride = { activity_type: 'scout_undecided', land_area_ids: ['f'], from_date: new Date(2026, 5, 21) }
  setSent(CurrentActivities.name, 'r', () => ({ _id: 'r', ...ride }))
  const params = [{ id: 'r', activityType: 'tilling' }]
  const change = { method: ActivitiesApi.changeActivityType.name, seed: '0'.repeat(24), params }
  const changes = [{ ...change, refused: 'activity.not_found' }]
  const list = mount(ChangesList, { props: { changes }, global: { stubs: { VBtn: true, VIcon: true } } })
  // The kind is the one that the change asks for, not the undecided one of the ride; the field and
  // the day come from the ride's record.
  await soon(() => expect(list.find('.change').text()).toMatch(/activities\.tiling Za humny 21\.06\.2026$/))
})

test('a work whose record the page was never sent is looked up', async () => {
  startMirror()
  const work = { _id: 'e', activity_type: 'tilling', from_date: new Date(2026, 4, 6) } as Activity
  // No record is set for 'e', so its day can only come from this answer. The spy is taken back at
  // the end, since later tests share the same method.
  const asked = vi.spyOn(ActivitiesApi.getById, 'call').mockResolvedValue(work)
  const params = [{ id: 'e', activityType: 'irrigating' }]
  const changes = [{ method: ActivitiesApi.changeActivityType.name, seed: '0'.repeat(24), params }]
  const list = mount(ChangesList, { props: { changes }, global: { stubs: { VBtn: true, VIcon: true } } })
  // The new kind comes from the change itself and the date from the work that was looked up.
  await soon(() => expect(list.find('.change').text()).toMatch(/type\s+activities\.irrigating .*06\.05\.2026$/))
  asked.mockRestore()
})

test('the hours of a work that two have changed are told once', async () => {
  // Two dates from one list of hours: 7 and 12 o'clock on the same day, expected as 07:00–12:00.
  const [from_date, to_date] = [7, 12].map(hour => new Date(2026, 4, 4, hour))
  // The same values go into the change and into `others`, so the hours could be told from either
  // side. The deadline is there to show that the remaining values are still told.
  const others = { done: true, from_date, to_date, deadline: new Date(2026, 4, 9) }
  const params = [{ activity_type: 'tilling', ...others }]
  const change = { method: ActivitiesApi.submitActivity.name, seed: '0'.repeat(24), params }
  const changes = [{ ...change, refused: 'common.changedMeanwhile', others }]
  const list = mount(ChangesList, { props: { changes }, global: { stubs: { VBtn: true, VIcon: true } } })
  // The end of the pattern is what proves it: after the hours only the deadline may follow, so a
  // second mention of 07:00–12:00 would fail.
  await soon(() => expect(list.find('.change').text()).toMatch(/04\.05\.2026 07:00–12:00 9\. 5\. 2026$/))
})

test('what two have changed is named, with what both have told', () => {
  // The sentence is given here so that the test can see what is put in for `fields`; a bare key
  // would not show it.
  addTexts('cs', { 'widgets.form.changedSince': 'Mezitím se změnilo: {{fields}}.' })
  const change = { method: 'x', seed: '0'.repeat(24), params: [{}], refused: 'common.changedMeanwhile' }
  // `contested` already holds both values in words. The text has to end with it, so the raw `note`
  // from `others` must not follow.
  const changes = [{ ...change, others: { note: 'v noci' }, contested: 'Spotřeba nafty (uloženo 20 l, u vás 3 l/ha)' }]
  const list = mount(ChangesList, { props: { changes }, global: { stubs: { VBtn: true } } })
  expect(list.text()).toMatch(/Mezitím se změnilo: Spotřeba nafty \(uloženo 20 l, u vás 3 l\/ha\)\.$/)
})

test('a machine or a driver that two have changed is told by its name', () => {
  // The text is its own key followed by the placeholder, so the pattern below can find both the
  // sentence and what was filled in.
  addTexts('cs', { 'shell.connection.now': 'shell.connection.now {{text}}' })
  startMirror()
  setSent(Machines.name, '6b36cefb0cd5af34ee313a25', () => ({ _id: '6b36cefb0cd5af34ee313a25', name: 'Fendt' }))
  setSent(Users.name, 'petr', () => ({ _id: 'petr', profile: { name: 'Petr Novák' } }))
  // The machine and the driver have records and are told by name. The id under `coworkers` has
  // none here, and as the pattern ends with the driver's name, it must not appear.
  const others = { machine_id: '6b36cefb0cd5af34ee313a25', driver_id: 'petr', coworkers: '6b36cefb83a5291fe28114a0' }
  const changes = [{ method: 'x', seed: '0'.repeat(24), params: [{}], refused: 'common.changedMeanwhile', others }]
  const list = mount(ChangesList, { props: { changes }, global: { stubs: { VBtn: true, VIcon: true } } })
  expect(list.text()).toMatch(/shell\.connection\.now Fendt, Petr Novák$/)
})

test('crops that wait are told apart by what grows where, and works in the archive are named', async () => {
  startMirror()
  const { createOrUpdateFieldsCrop: submit, removeFieldsCrop: remove } = FieldCropsApi
  const [valid_from, valid_to] = [new Date(2026, 2, 1), new Date(2026, 7, 31)]
  // This record gives the crop, field and days for the changes below that carry nothing but its
  // id.
  const barley = { _id: 'k', land_area_id: 'f', crop_id: '97', crop_name: 'Ječmen', valid_from, valid_to }
  setSent(Fields.name, 'f', () => ({ _id: 'f', name: 'Za humny' }))
  setSent(FieldCrops.name, 'k', () => barley)
  setSent(Activities.name, 'd', () => ({ _id: 'd', activity_type: 'tilling', from_date: new Date(2026, 4, 6) }))
  // The first change brings all its details along, the second and third only point to the stored
  // crop, and the last one points to a work. The field's name is looked up in each of the three
  // crop changes, as they know only its id.
  const changes = [
    [submit.name, { land_area_id: 'f', crop_id: '1', crop_name: 'Pšenice', valid_from, valid_to }],
    [submit.name, { _id: 'k', varieties: [] }],
    [remove.name, { _id: 'k' }],
    [ActivitiesApi.archiveActivity.name, { id: 'd' }],
  ].map(([method, given], i) => ({ method: method as string, seed: `${i}`.padEnd(24, '0'), params: [given] }))
  const list = mount(ChangesList, { props: { changes }, global: { stubs: { VBtn: true, VIcon: true } } })
  // A new crop and a changed one share the same heading, so the crop's name is what tells them
  // apart; removal has its own. The archived work is matched loosely, by its first words and its
  // day.
  await soon(() =>
    expect(list.findAll('.change').map(line => line.text())).toEqual([
      'fields.list.crop Pšenice Za humny 01.03.2026 - 31.08.2026',
      'fields.list.crop Ječmen Za humny 01.03.2026 - 31.08.2026',
      'crops.removeButton Ječmen Za humny 01.03.2026 - 31.08.2026',
      expect.stringMatching(/^common\.buttons\.archive .*06\.05\.2026/),
    ]),
  )
})

test('whoever gives up what has been sent while he was asked learns that it is stored', async () => {
  freshStores({ globalDialogStore })
  const change: Change = {
    method: FieldsApi.updateFieldName.name,
    seed: '1'.padEnd(24, '0'),
    params: [{ name: 'Luh' }],
  }
  // The same object goes to the list and to the own changes, so what is set on it later is seen in
  // both places.
  own.push(change)
  // The stub is a real button, because the test has to click it.
  const list = mount(ChangesList, {
    props: { changes: [change] },
    global: { stubs: { VBtn: { template: '<button />' } } },
  })
  await list.find('button').trigger('click')
  // The click only asks: the question waits in the dialog store, and nothing is given up until its
  // handler is called.
  const [dialog] = stateOf('globalDialogStore').dialogs
  // The change gets stored between the question and the answer. This has to stand before the
  // handler is called, or the test would cover an ordinary giving up.
  change.isStored = true
  // No dialog is mounted here, so its confirmation is called by hand.
  dialog!.on['on-confirm']!()
  // The outcome has to name the change by its new field name and say that it is stored.
  expect(outcome()).toMatch(/Luh.*shell\.connection\.stored/)
})
