// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { kit } from '../../testing.ts'
import EntriesTable from './EntriesTable.vue'

const asked = vi.hoisted((): { remove: () => Promise<unknown> }[] => [])
vi.mock('../dialogs/askToDelete.ts', () => ({ askToDelete: (question: (typeof asked)[0]) => asked.push(question) }))

// `labels` searches the whole document, so a list left attached by one test would be counted in
// the next.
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
      removeTitle: () => 'Smazat?',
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

test('the list is read again after a refusal too: a colleague may have deleted the entry', async () => {
  const remove = vi.fn().mockRejectedValue(new Error('refused'))
  const list = open({ remove, deleteLabel: 'Smazat' })
  await list.get('button[aria-label="Smazat: Zelená karta"]').trigger('click')
  // The press only puts the question; nothing is removed until its `remove` is called.
  expect(remove).not.toHaveBeenCalled()
  // The refusal has to come through to whoever awaits the question, and `reload` still has to be
  // emitted once. Index 0 is right because no other test here presses a delete button.
  await expect(asked[0]!.remove()).rejects.toThrow('refused')
  expect(remove).toHaveBeenCalledWith(papers[0])
  expect(list.emitted('reload')).toHaveLength(1)
})
