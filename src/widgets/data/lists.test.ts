/*
 * Checks the helpers behind lists by calling them directly with small inputs: sorting, paging,
 * choosing columns, and counting or restoring filters. No component is mounted and no server is
 * asked. The tests share only `columns` and `ids`, and none changes them, so they can run in any
 * order.
 */
import { expect, test } from 'vitest'
import { chosenColumns, moved, toggled } from './columns.ts'
import { selectedFilters, selectedFiltersCount, withFreshDates, withRemembered } from './filters.ts'
import { listOptions, rowsOfPage, sortedBy, sortRows } from './listOptions.ts'

const columns = [1, 2, 3].map(sortableId => ({ text: '', value: `c${sortableId}`, sortableId }))
const ids = (list: { sortableId: number }[]) => list.map(({ sortableId }) => sortableId)

test('a heading pressed again and again sorts up, down and not at all', () => {
  const turns = (mustSort: boolean) => {
    // The list starts out sorted downwards by another column, which shows that a newly pressed
    // heading begins ascending and does not inherit that direction. The page stays at 3
    // throughout.
    let options = listOptions({ page: 3, sortBy: ['crop'], sortDesc: [true] })
    return [1, 2, 3].map(() => {
      options = sortedBy(options, 'name', mustSort)
      return [options.sortBy, options.sortDesc, options.page]
    })
  }
  const [up, down] = [
    [['name'], [false], 3],
    [['name'], [true], 3],
  ]
  expect(turns(false)).toEqual([up, down, [[], [], 3]])
  expect(turns(true)).toEqual([up, down, up])
})

// "Chmel" after "Hrách" holds only where "ch" is a letter of its own after "h", so the first case
// depends on the language in force being one like Czech.
test.each([
  ['Czech letters', ['Čirok', 'Cibule', 'Chmel', 'Hrách'], ['Cibule', 'Čirok', 'Hrách', 'Chmel']],
  ['numbers in names', ['Pole 10', 'Pole 2'], ['Pole 2', 'Pole 10']],
  ['numbers', [10, 9, 0], [0, 9, 10]],
  ['empty cells last', [null, 'b', '', 'a'], ['a', 'b', null, '']],
])('%s sort as a farmer expects', (_, values, sorted) => {
  // The value lies one level down, so the path "of.value" is followed too.
  const rows = values.map(value => ({ of: { value } }))
  const order = (desc: boolean) =>
    sortRows(rows, [{ text: '', value: 'of.value' }], { sortBy: ['of.value'], sortDesc: [desc] }).map(
      row => row.of.value,
    )
  expect(order(false)).toEqual(sorted)
  // Descending turns round only the filled cells: "a", "b", null, "" becomes "b", "a", null, "".
  // Zero counts as filled, hence the explicit comparisons instead of a test for truth.
  const filled = sorted.filter(value => value !== null && value !== '')
  expect(order(true)).toEqual([...filled.reverse(), ...sorted.slice(filled.length)])
})

test('a page that is gone gives way to the last one', () => {
  // Five rows by two make three pages, so page 9 is cut to 3 and the slice starts at row index 4.
  expect(rowsOfPage([1, 2, 3, 4, 5], listOptions({ page: 9, itemsPerPage: 2 }))).toEqual([5])
})

test('a column shown again comes last, and a view keeps only columns that there are', () => {
  const without = toggled(columns, columns[1]!)
  expect([ids(without), ids(toggled(without, columns[1]!))]).toEqual([
    [1, 3],
    [1, 3, 2],
  ])
  expect(ids(chosenColumns(columns, 'sortableId', [3, 7, 1]))).toEqual([3, 1])
  // The target place is counted after the entry is taken out: from "b", "c", "d", place 2 lies
  // before "d".
  expect(moved(['a', 'b', 'c', 'd'], 0, 2)).toEqual(['b', 'c', 'a', 'd'])
})

// The fourth case counts 2 because the preset and both its days fold into one period beside the
// crop. In the last, planting and harvesting remain two periods, though three keys are set.
test.each([
  [{ search: 'novák', crop: 'wheat' }, 1],
  [{ customAttributes: { a: 1, b: 2, c: 3 }, crop: 'wheat' }, 4],
  [{ crop: null, fields: [], search: '' }, 0],
  [{ presetDate: 'today', dateFrom: new Date(0), dateTo: new Date(1), crop: 'wheat' }, 2],
  [{ datePlantingFrom: new Date(0), dateHarvestingFrom: new Date(0), dateHarvestingTo: new Date(1) }, 2],
])('%j counts %i filters', (filters, count) => {
  // Null against an undefined default is no filter, as both are empty. Dates have no default here
  // and still count, since a Date is never taken for an empty object.
  const defaults = { search: '', crop: undefined, fields: [], customAttributes: {} }
  expect(selectedFiltersCount(selectedFilters(filters, defaults))).toBe(count)
})

test('remembered filters that a list no longer has are forgotten', () => {
  expect(withRemembered({ crop: '', area: 5 }, { crop: 'wheat', old: 1 })).toEqual({ crop: 'wheat', area: 5 })
})

test('a saved period is that of today', () => {
  // The stale year is long past, so a result in the current year can only come from working the
  // period out anew; "custom" must leave the same days untouched.
  const stale = { dateFrom: new Date(2001, 0, 1), dateTo: new Date(2001, 11, 31) }
  const year = new Date().getFullYear()
  expect((withFreshDates({ presetDate: 'current-year', ...stale }).dateFrom as Date).getFullYear()).toBe(year)
  expect(withFreshDates({ presetDate: 'custom', ...stale })).toMatchObject(stale)
})
