// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { freshStores } from '../../../platform/testing/browser/freshStores.ts'
import { kit } from '../../../widgets/testing.ts'
import type { CropEconomics } from '../../data/economics/cropRows.ts'
import BusinessEconomyPage from './BusinessEconomyPage.vue'

// The chart draws nothing here; the tests read only the status and the table.
vi.mock('./CropsChart.vue', () => ({ default: { render: () => null } }))

async function open(state: object, width: number) {
  // The width is set before mounting, so the page has its layout for that screen from the first
  // rendering.
  window.innerWidth = width
  const wheat: CropEconomics = { id: 'wheat', name: 'Pšenice', costs: 1000.4, revenues: 3500.9, yield: 2500.5 }
  const known = {
    loading: '',
    failure: undefined,
    rest: undefined,
    unpriced: [],
    itemMoves: [],
    sales: new Map(),
    cropsPrices: new Map([['wheat', wheat]]),
  }
  // Loading does nothing, so the state given by the test isn't overwritten.
  freshStores({ businessEconomyStore: { state: { ...known, ...state }, actions: { loadData() {} } } })
  const page = mount(BusinessEconomyPage, { global: { plugins: [kit()] } })
  await flushPromises()
  return page
}

test('on a cut line the page names the connection, not what it would load next', async () => {
  const page = await open({ loading: 'Načítáme stroje…' }, 1280)
  expect(page.get('[role=status]').text()).toBe('common.waitsForConnection')
})

// The wide table gives costs, revenues and profit with two decimals. The narrow one puts the
// profit first and rounds to whole crowns: 2500.5 becomes 2 501 and 1000.4 becomes 1 000.
test.each([
  [1280, ['1 000,40 Kč', '3 500,90 Kč', '2 500,50 Kč']],
  // the profit comes first, so that no farm is too large for the screen
  [390, ['2 501', '1 000', '3 501']],
])('on a screen of %d pixels a crop has %j', async (width, amounts) => {
  const page = await open({}, width)
  const cells = page.findAll('tbody tr')[0]!.findAll('td').slice(1)
  // Formatted amounts hold non-breaking spaces, which are made plain before comparing.
  expect(cells.map(cell => cell.text().replace(/\s/g, ' '))).toEqual(amounts)
})

test('a year without any crop shows what the farm has paid all the same', async () => {
  // What belongs to no crop gets a row of its own and also counts in the sum, so the two rows show
  // the same amounts.
  const rest = { costs: 2025, revenues: 0, yield: -2025, cost_items: [{ _id: 'transport' }] }
  const page = await open({ cropsPrices: new Map(), rest }, 390)
  expect(page.findAll('tbody tr').map(row => row.text().replace(/\s/g, ' '))).toEqual([
    expect.stringMatching(/rest.*-2 025.*2 025/),
    expect.stringMatching(/sum.*-2 025.*2 025/),
  ])
})

test('diesel that went into a tractor by hand is a cost of the farm', async () => {
  const filled = {
    _id: 'a',
    store_item_id: 'tank',
    prices: [{ price: 4480, unitPrice: 28 }],
    unpriced: 0,
    filled: true,
  }
  const page = await open({ itemMoves: [filled] }, 390)
  // The filling adds 4480 to the costs of 1000.4, which gives 5 480, and takes it from the profit:
  // 2500.5 less 4480 is -1979.5, shown as -1 980. The revenues stay at 3 501.
  expect(page.findAll('tbody tr').map(row => row.text().replace(/\s/g, ' '))).toEqual([
    expect.stringContaining('Pšenice'),
    expect.stringMatching(/fillings.*-4 480.*4 480/),
    expect.stringMatching(/sum.*-1 980.*5 480.*3 501/),
  ])
})
