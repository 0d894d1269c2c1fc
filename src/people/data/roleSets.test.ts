import { expect, test } from 'vitest'
import { getUserRoles } from '../../accounts/data/roles.ts'
import { changed, type Column, holdsColumn, rowsSet, setColumn, setRoles, withChange } from './roleSets.ts'

const rows = getUserRoles()

test.each([
  ['VIEW', 'user_roles.view', 'activities.owner.view'],
  ['EDIT', 'map.edit', 'activities.owner.edit'],
] as [Column, string, string][])('the switch of the column %s', (column, withoutSwitch, narrowing) => {
  const nothing = rowsSet(rows, [])
  const all = setColumn(nothing, rows, column, true)
  // who may see everything isn't narrowed to his own work by it
  expect(changed(nothing, all)).toEqual({
    granted: expect.arrayContaining([withoutSwitch]) as string[],
    taken: [],
  })
  expect(changed(nothing, all).granted).toHaveLength(column === 'VIEW' ? 21 : 42) // who edits all also sees all
  expect(all[narrowing]).toBe(false)
  expect(holdsColumn(all, rows, column)).toBe(true)
  expect(holdsColumn({ ...all, [withoutSwitch]: false }, rows, column)).toBe(true)
  expect(holdsColumn({ ...all, [rows[0]![column]]: false }, rows, column)).toBe(false)
  // taking everything takes that, too
  const narrowed = { ...all, [narrowing]: true }
  const taken = setColumn(narrowed, rows, column, false)
  expect(rows.some(row => taken[row[column]])).toBe(false)
  expect(taken['fields.view']).toBe(column === 'EDIT')
})

test.each([
  ['fields.edit', true, [], ['fields.view']],
  ['fields.view', false, ['fields.edit'], ['fields.edit']],
  ['fields.edit', false, ['fields.view'], []],
  // it has no switch of its own
  ['user_roles.edit', true, [], ['user_roles.view']],
  ['user_roles.edit', false, ['user_roles.view'], ['user_roles.view']],
  // whoever writes down his own work isn't kept from seeing the others'
  ['activities.owner.edit', true, [], ['activities.view']],
  ['activities.owner.view', true, [], ['activities.view']],
  [
    'activities.view',
    false,
    ['activities.edit', 'activities.owner.view', 'activities.owner.edit'],
    ['activities.edit', 'activities.owner.view', 'activities.owner.edit'],
  ],
])('the switch of %s to %s moves what is needed along', (role, on, held, along) => {
  const before = rowsSet(rows, on ? held : [role, ...held])
  const { granted, taken } = changed(before, setRoles(before, rows, [role], on))
  expect([granted.toSorted(), taken.toSorted()]).toEqual(
    on ? [[role, ...along].toSorted(), []] : [[], [role, ...along].toSorted()],
  )
})

test('roles without a switch outlive every change', () => {
  const held = ['machine.without_machine', 'fields.view', 'implement.sold']
  const shown = rowsSet(rows.slice(0, 1), held)
  const moved = changed(shown, { 'fields.view': false, 'fields.edit': true })
  expect(withChange(held, moved)).toEqual(['machine.without_machine', 'implement.sold', 'fields.edit'])
  expect(withChange(held, changed(shown, shown))).toEqual(held)
})
