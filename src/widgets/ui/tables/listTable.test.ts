// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { createVuetify } from 'vuetify'
import * as components from 'vuetify/components'
import ListTable from './ListTable.vue'

const rows = Array.from({ length: 95 }, (_, i) => ({ _id: String(i), name: `Pole ${i + 1}` }))
const headers = [{ text: 'Pole', value: 'name' }]
const kit = createVuetify({ components })

test('a list paged by the server asks once for each step, and never for a page that is gone', async () => {
  // One array for the whole test: `step` empties it in place and gives it back, so each
  // expectation sees only what its own step has asked.
  const asked: object[] = []
  const table = mount(ListTable, {
    global: { plugins: [kit] },
    props: {
      headers,
      items: rows.slice(0, 10),
      serverItemsLength: 0,
      options: { page: 10, itemsPerPage: 10 },
      'onUpdate:options': (options: object) => {
        // The options go back in as a parent with `v-model` would hand them, so a table that asked
        // again on its own answer would show up as a second entry.
        asked.push(options)
        void table.setProps({ options })
      },
    } as never,
  })
  const step = async (change: object) => {
    asked.length = 0
    await table.setProps(change)
    await flushPromises()
    return asked
  }
  // 95 rows at 10 a page make 10 pages, so page 10 exists and nothing needs asking.
  expect(await step({ serverItemsLength: 95 })).toEqual([])
  // 42 rows make 5 pages, so page 10 falls back to page 5, in a single question.
  expect(await step({ serverItemsLength: 42 })).toEqual([{ page: 5, itemsPerPage: 10, sortBy: [], sortDesc: [] }])

  asked.length = 0
  await table.find('.sorter').trigger('click')
  await flushPromises()
  expect(asked).toEqual([{ page: 5, itemsPerPage: 10, sortBy: ['name'], sortDesc: [false] }])
  // the server has sorted already
  expect(table.findAll('tbody tr')[1]?.text()).toBe('Pole 2')

  // the count of a search is often there before the list says that it has loaded
  await step({ serverItemsLength: 95, options: { page: 4, itemsPerPage: 10 } })
  // While the list is loading, neither the empty items nor a count of 3 may move it off page 4.
  // Only when loading ends does it ask, for page 1, as 3 rows fill no second page.
  expect(await step({ loading: true, items: [] })).toEqual([])
  expect(await step({ serverItemsLength: 3 })).toEqual([])
  expect(await step({ loading: false })).toMatchObject([{ page: 1 }])
})

test('a row opens by Enter, and tells more below itself without leaving its columns', async () => {
  const opened: unknown[] = []
  const table = mount(ListTable, {
    global: { plugins: [kit] },
    props: { headers, items: rows.slice(0, 3), 'onClick:row': (row: unknown) => opened.push(row) } as never,
    slots: { expanded: ({ item }: { item: { name: string } }) => `Více o ${item.name}` } as never,
  })
  await table.findAll('tbody tr')[1]!.trigger('keydown', { key: 'Enter' })
  // The second button belongs to "Pole 2". Pressing it must unfold the row without opening it, so
  // `opened` still holds the one entry from Enter.
  await table.findAll('tbody button')[1]!.trigger('click')
  expect(opened).toEqual([rows[1]])
  expect(table.findAll('tbody tr').map(row => row.text())).toEqual(['Pole 1', 'Pole 2', 'Více o Pole 2', 'Pole 3'])
})

test('paper gets the rows of all pages, and the screen keeps its own', async () => {
  const table = mount(ListTable, {
    attachTo: document.body,
    global: { plugins: [kit] },
    props: { headers, items: rows, itemsPerPage: 10 } as never,
  })
  const count = () => table.findAll('tbody tr').length
  expect(count()).toBe(10)
  // a browser takes what is there when the event has been heard
  dispatchEvent(new Event('beforeprint'))
  // Nothing is awaited between the event and the count: a drawing left to the next tick would
  // still show 10 rows here.
  expect(count()).toBe(95)
  dispatchEvent(new Event('afterprint'))
  expect(count()).toBe(10)
  table.unmount()
})
