/*
 * Checks how cards are divided among branches, and that repeated calls give equal groups.
 */
import { expect, test } from 'vitest'
import { groupsOf } from './branchGroups.ts'

test('each card stands with its branch, and one whose branch was removed with the first', () => {
  // `former` names a branch that isn't in the list and falls to `a`; `c` has no cards and so no
  // group.
  const cards = [{ _id: 'own' }, { _id: 'north', company_branch_id: 'b' }, { _id: 'former', company_branch_id: 'gone' }]
  const branches = ['a', 'b', 'c'].map(_id => ({ _id, name: _id }))
  const shown = groupsOf(cards, branches).map(({ name, storeItems }) => [name, ...storeItems.map(({ _id }) => _id)])
  expect(shown).toEqual([
    ['a', 'own', 'former'],
    ['b', 'north'],
  ])
})

test('a list that is loaded again keeps its groups, so that no open menu closes', () => {
  const [before, after] = [1, 2].map(() => groupsOf([{ company_branch_id: 'gone' }], []))
  expect(after).toEqual(before)
})
