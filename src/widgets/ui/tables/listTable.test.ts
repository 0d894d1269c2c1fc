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
  const asked: object[] = []
  const table = mount(ListTable, {
    global: { plugins: [kit] },
    props: {
      headers,
      items: rows.slice(0, 10),
      serverItemsLength: 0,
      options: { page: 10, itemsPerPage: 10 },
      'onUpdate:options': (options: object) => {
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
  expect(await step({ serverItemsLength: 95 })).toEqual([])
  expect(await step({ serverItemsLength: 42 })).toEqual([{ page: 5, itemsPerPage: 10, sortBy: [], sortDesc: [] }])

  asked.length = 0
  await table.find('.sorter').trigger('click')
  await flushPromises()
  expect(asked).toEqual([{ page: 5, itemsPerPage: 10, sortBy: ['name'], sortDesc: [false] }])
  // the server has sorted already
  expect(table.findAll('tbody tr')[1]?.text()).toBe('Pole 2')
})
