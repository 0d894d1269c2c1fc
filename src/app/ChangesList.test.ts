// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { ActivitiesApi } from '../activities/data/activities.ts'
import '../activities/ui/list/WorkInWords.vue'
import { FieldsApi } from '../fields/data/fields.ts'
import { MImplementsApi } from '../machines/data/implements.ts'
import { MachinesApi } from '../machines/data/machines.ts'
import { NotesApi } from '../notes/data/notes.ts'
import { addAreas, type Area } from '../platform/browser.ts'
import { RefuelingApi } from '../refueling/data/refueling.ts'
import { RentalsApi } from '../rentals/data/rentals.ts'
import { ItemMovesApi } from '../stores/data/itemMovesApi.ts'
import { StoreItemsApi } from '../stores/data/storeItemsApi.ts'
import ChangesList from './ChangesList.vue'

addAreas(Object.values(import.meta.glob<Area>('../*/index.ts', { eager: true, import: 'default' })))

test('a change is named by what it changes', () => {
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
  const changes = Object.values(named).map(({ name }) => ({ method: name, seed: name.padEnd(24, '0'), params: [] }))
  const list = mount(ChangesList, { props: { changes }, global: { stubs: { VBtn: true } } })
  expect(list.findAll('b').map(name => name.text())).toEqual(Object.keys(named))
})

test('works that wait together are told apart by what was done, where and when', async () => {
  const changes = [
    { activity_type: 'tilling', from_date: new Date(2026, 4, 4) },
    { activity_type: 'irrigating', from_date: new Date(2026, 4, 5) },
  ].map((work, i) => ({ method: ActivitiesApi.submitActivity.name, seed: `${i}`.padEnd(24, '0'), params: [work] }))
  const list = mount(ChangesList, { props: { changes }, global: { stubs: { VBtn: true, VIcon: true } } })
  const told = () => list.findAll('.change').map(line => line.text())
  await vi.waitFor(() =>
    expect(told()).toEqual([
      'activities.tiling activities.list.withoutField 04.05.2026',
      'activities.irrigating activities.list.withoutField 05.05.2026',
    ]),
  )
})
