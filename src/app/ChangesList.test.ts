// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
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
