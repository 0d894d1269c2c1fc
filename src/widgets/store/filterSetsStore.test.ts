import { beforeEach, expect, test, vi } from 'vitest'
import { addTexts } from '../../platform/data.ts'
import { setRoad } from '../../platform/methods/method.ts'
import { act, stateOf } from '../../platform/store/browser/modules.ts'
import { freshStores } from '../../platform/testing/browser/freshStores.ts'
import filterSetsStore, { type FilterSetsState } from './filterSetsStore.ts'

const answers = vi.hoisted(() => new Map<string, unknown>())
vi.mock('../../platform/browser.ts', async () => ({
  ...(await import('../../platform/store/browser/answers.ts')),
  ...(await import('../../platform/store/browser/modules.ts')),
  subscribeByName: vi.fn(),
}))
vi.mock('../../platform/data.ts', async original => ({
  ...(await original<object>()),
  call: (name: string) =>
    answers.has(name) ? Promise.resolve(answers.get(name)) : Promise.reject(new Error('The server is away')),
}))

beforeEach(() => {
  answers.clear()
  freshStores({ filterSetsStore })
  vi.spyOn(console, 'error').mockImplementation(() => {})
  addTexts('cs', {
    'widgets.filters.allCustomers': 'Všechny podniky',
    'widgets.filters.allDepartments': 'Všechna střediska',
    'widgets.filters.customerCid': '{{name}} IČ:{{cid}}',
    'activity.sowing': 'Setí',
    'packages.ui-vue-store.components.filterSetsStore.labels.all': 'Všechny',
  })
})

type Question = 'getCustomers' | 'getCustomersCid' | 'getActivityTypes' | 'getDepartments'
test.each<[Question, string, keyof FilterSetsState, unknown, unknown]>([
  [
    'getCustomers',
    'Orvana_Fields_GetCustomers',
    'customers',
    ['Agro'],
    [
      { label: 'Všechny podniky', value: '-1' },
      { label: 'Agro', value: 'Agro' },
    ],
  ],
  ['getCustomers', 'Orvana_Fields_GetCustomers', 'customers', [], []],
  [
    'getCustomersCid',
    'Orvana_Fields_GetCustomersCid',
    'customersCid',
    [{ name: 'Agro', cid: '00020478' }, { name: 'Novák' }],
    [
      { label: 'Agro IČ:00020478', value: '00020478' },
      { label: 'Novák IČ:', value: '' },
    ],
  ],
  [
    'getActivityTypes',
    'Orvana_Activities_GetActivityTypesOptions',
    'activityTypes',
    [{ value: 'activity.sowing' }, { value: 'scout_undecided' }],
    [
      { label: 'Všechny', value: '-1' },
      { label: 'Setí', value: 'activity.sowing' },
    ],
  ],
  [
    'getDepartments',
    'Orvana_Departments_FindDepartmentsByFilters',
    'departments',
    { items: [] },
    [{ name: 'Všechna střediska', _id: '-1' }],
  ],
])('%s asks %s', async (action, method, member, answer, choices) => {
  answers.set(method, answer)
  await act(`filterSetsStore/${action}`)
  expect(stateOf('filterSetsStore')[member]).toEqual(choices)
})

test('choices stay as they were when the server is away, and a refused set gives nothing', async () => {
  await act('filterSetsStore/getCustomers')
  expect(stateOf('filterSetsStore').customers).toEqual([])
  setRoad(() => Promise.reject(new Error('refused')))
  expect(await act('filterSetsStore/saveFilterSet', { title: 'Jaro' })).toBeUndefined()
})

test('a chosen set fills the filters, and they go back without it', async () => {
  const unfiltered = { ...stateOf('filterSetsStore').filters }
  await act('filterSetsStore/setFilterSet', { _id: 'a', title: 'Jaro', filters: { customer: 'Agro' } })
  expect(stateOf('filterSetsStore')).toMatchObject({
    filterSetTitle: 'Jaro',
    filters: { customer: 'Agro', machine: '-1' },
  })
  await act('filterSetsStore/resetFilters')
  expect(stateOf('filterSetsStore').filters).toEqual(unfiltered)
})
