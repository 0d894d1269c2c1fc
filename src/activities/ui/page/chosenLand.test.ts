/*
 * Checks both ways between groups and fields: withGroups turns a change of chosen groups into
 * fields with hectares, and groupsIn tells from the fields which groups are still whole.
 */
import { expect, test } from 'vitest'
import { groupsIn, withGroups } from './chosenLand.ts'

const group = {
  _id: 'g',
  land_areas: [
    { land_area_id: 'a', covered_area: 10 },
    { land_area_id: 'b', covered_area: 5 },
  ],
}
const field = (land_area_id: string, covered_area: number) => ({ land_area_id, covered_area })
const chosen = (covered_area: number) => ({ land_areas_group_id: 'g', covered_area })

// The group's own land is 15, so choosing 7.5 gives a 10 * 7.5 / 15 = 5. In the first row a's
// earlier 3 gives way to 10.
test.each([
  ['adds its fields, none of them twice', { a: 3, c: 7 }, [], [chosen(15)], { a: 10, b: 5, c: 7 }],
  ['shares its hectares among them', { a: 10, b: 5 }, [chosen(15)], [chosen(7.5)], { a: 5, b: 2.5 }],
  ['takes its fields along when it goes', { a: 10, b: 5, c: 7 }, [chosen(15)], [], { c: 7 }],
])('a group %s', (_, land, before, now, hectares) => {
  const fields = withGroups(
    Object.entries(land).map(([id, covered]) => field(id, covered)),
    before,
    now,
    [group],
  )
  expect(Object.fromEntries(fields.map(each => [each.land_area_id, each.covered_area]))).toEqual(hectares)
})

test('a group is chosen as long as all its fields are', () => {
  // The sum is of the hectares as chosen, 10 + 4, not the group's own 15.
  expect(groupsIn([field('a', 10), field('b', 4)], [group])).toEqual([chosen(14)])
  expect(groupsIn([field('a', 10)], [group])).toEqual([])
})
