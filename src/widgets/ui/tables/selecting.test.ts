/*
 * Checks a selection that outlasts its page, and the joining of two halves of a move into one
 * call. Both keep state between calls, so the steps within each test build on each other and can't
 * be reordered.
 */
import { expect, test, vi } from 'vitest'
import { reactive } from 'vue'
import { makeDropHandler } from './given.ts'
import { selectableTable } from './selectableTable.ts'

const [a, b, c] = ['a', 'b', 'c'].map(_id => ({ _id })) as [{ _id: string }, { _id: string }, { _id: string }]

test('a selection goes on over pages and holds each row once', async () => {
  const pagination = reactive({ sortBy: ['name'], sortDesc: [true] })
  const table = selectableTable({
    items: () => [a, b],
    loadItems() {},
    loadAllItems: async () => [a, b, c],
    pagination,
  })
  // The second argument says whether the row is selected already, so `false` adds it and `true`
  // takes it out.
  table.selectRow(c, false)
  table.selectRow(b, false)
  table.toggleAll(false)
  // c isn't on the shown page and stays; b is held already, so only a is added, at the end.
  expect(table.selected.value).toEqual([c, b, a])
  table.selectRow(b, true)
  expect(table.selectedCount.value).toBe(2)
  table.toggleAll(true)
  expect(table.selected.value).toEqual([])
  await table.selectAllItems()
  expect(table.selectedCount.value).toBe(3)

  table.changeSort('size')
  // Another column starts ascending, even though the last one was descending; the same column
  // again turns round.
  expect(pagination).toEqual({ sortBy: ['size'], sortDesc: [false] })
  table.changeSort('size')
  expect(pagination.sortDesc).toEqual([true])
})

test('a card moved between two lists is told of once, whichever list speaks first', () => {
  const complete = vi.fn()
  const drop = makeDropHandler<[string]>(complete)
  drop({ removedIndex: null, addedIndex: 0, payload: 'card' }, 'done')
  expect(complete).not.toHaveBeenCalled()
  drop({ removedIndex: 3, addedIndex: null }, 'planned')
  const ends = [
    { index: 3, params: ['planned'] },
    { index: 0, params: ['done'] },
  ]
  // The removed end comes first although the added one was told first. Element and payload come
  // from the arriving half, which named no element here.
  expect(complete).toHaveBeenCalledExactlyOnceWith(...ends, undefined, 'card')
  // Both halves are forgotten after a move, so a removal alone waits for its partner.
  drop({ removedIndex: 1, addedIndex: null }, 'planned')
  expect(complete).toHaveBeenCalledOnce()
})
