/*
 * Tries useSelection without a component: each test runs it in an effect scope, which owns its
 * watcher and is stopped and replaced afterwards. One test follows the changes made by calls and
 * what they report, the other what the holder gives.
 */
import { effectScope, nextTick, shallowRef } from 'vue'
import { afterEach, expect, test, vi } from 'vitest'
import { type ChosenField, useSelection } from './selection.ts'

let scope = effectScope()
afterEach(() => {
  scope.stop()
  scope = effectScope()
})

const of = (...ids: string[]): ChosenField[] => ids.map(land_area_id => ({ land_area_id, covered_area: 1 }))
const names = (selection: readonly ChosenField[]) => selection.map(entry => entry.land_area_id).join('')

test('the latest change stands last, and each is reported with the whole selection', () => {
  const report = vi.fn<(selection: ChosenField[]) => void>()
  const chosen = scope.run(() =>
    useSelection<'land_area_id', ChosenField>('land_area_id', () => of('a', 'b', 'c'), report),
  )!
  chosen.put({ land_area_id: 'a', covered_area: 12.3 })
  expect(report).toHaveBeenLastCalledWith([...of('b', 'c'), { land_area_id: 'a', covered_area: 12.3 }])
  chosen.toggle(of('b')[0]!)
  expect(names(chosen.all())).toBe('ca')
  // Here "a" comes with 1 hectare but keeps its 12.3, as it is already chosen; only "d" is
  // appended.
  chosen.add(of('a', 'd'))
  expect(chosen.all()).toEqual([...of('c'), { land_area_id: 'a', covered_area: 12.3 }, ...of('d')])
  report.mockClear()
  chosen.remove('x')
  expect(report).not.toHaveBeenCalled()
})

test('what the page says counts when it has changed, not whenever the page is drawn', async () => {
  const given = shallowRef<ChosenField[] | undefined>(undefined)
  const chosen = scope.run(() =>
    useSelection<'land_area_id', ChosenField>(
      'land_area_id',
      () => given.value,
      () => {},
    ),
  )!
  chosen.toggle(of('a')[0]!)
  // From undefined to an empty list counts as no change, so "a" stays; "b" below differs and
  // replaces it.
  given.value = []
  // The watcher runs only after the current tick.
  await nextTick()
  expect(names(chosen.all())).toBe('a')
  given.value = of('b')
  await nextTick()
  expect(names(chosen.all())).toBe('b')
})
