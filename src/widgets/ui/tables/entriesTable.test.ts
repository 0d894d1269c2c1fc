// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { kit } from '../../testing.ts'
import EntriesTable from './EntriesTable.vue'

afterEach(() => document.body.replaceChildren())

const papers = [{ _id: 'a', name: 'Zelená karta' }]
const open = (given: object) =>
  mount(EntriesTable, {
    attachTo: document.body,
    props: {
      items: papers,
      ready: true,
      columns: [{ text: 'Název', value: 'name' }],
      mayEdit: true,
      nameOf: row => (row as (typeof papers)[0]).name,
      remove: async () => {},
      removeTitle: 'Smazat?',
      removeHelp: () => '',
      icon: 'description',
      empty: 'Nic',
      addLabel: 'Přidat',
      ...given,
    },
    global: { plugins: [kit()] },
  })
const labels = () => [...document.querySelectorAll('button[aria-label]')].map(button => button.ariaLabel)

test('who may only read has no buttons that the server would refuse', () => {
  const list = open({ mayEdit: false })
  expect(list.text()).toContain('Zelená karta')
  expect(list.text()).not.toContain('Přidat')
  expect(labels().filter(label => label?.includes('Zelená karta'))).toEqual([])
})

test('an entry that could not be deleted leaves the question open, and the list is read again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const remove = vi.fn().mockRejectedValueOnce(new Error('refused')).mockResolvedValue(undefined)
  const list = open({ remove, deleteLabel: 'Smazat' })
  await list.get('button[aria-label="Smazat: Zelená karta"]').trigger('click')
  const confirm = async () => {
    document.querySelector<HTMLElement>('.v-dialog .v-card-actions button:last-child')!.click()
    await flushPromises()
  }
  await confirm()
  expect(remove).toHaveBeenCalledWith(papers[0])
  expect(list.emitted('reload')).toHaveLength(1)
  expect(document.querySelector('.v-dialog .v-card')).not.toBeNull()
  await confirm()
  expect(list.emitted('reload')).toHaveLength(2)
  expect(document.querySelector('.v-dialog .v-card')).toBeNull()
})
