/*
 * Runs both district lists against one small village and compares what is shown as name plus
 * number of records, such as "A7 C6". The source can log its calls, so the tests also see which
 * pages were asked for. Each list lives in an effect scope, because its watchers would otherwise
 * outlast the test.
 */
import { effectScope, ref, shallowRef } from 'vue'
import { afterEach, expect, test, vi } from 'vitest'
import { type DistrictSource, useDistricts, useLocalDistricts } from './districts.ts'

vi.mock('../../../platform/browser.ts', async () => ({
  ...(await import('../../../platform/forms/browser/latestAnswer.ts')),
  failureText: (fault: Error) => fault.message,
}))

let scope = effectScope()
afterEach(() => {
  scope.stop()
  scope = effectScope()
})

const sizes = { A: 7, B: 0, C: 30, D: 6, E: 1 } as Record<string, number>
const shown = (list: { shown: readonly { name: string; records: readonly unknown[] }[] }) =>
  list.shown.map(({ name, records }) => name + records.length).join(' ')

function village(calls: unknown[] = []): DistrictSource<number> {
  return {
    names: async () => Object.keys(sizes),
    async page({ districts, limit, skip = 0 }) {
      calls.push([districts.join(''), limit, skip])
      const page = (name: string) => Array.from({ length: sizes[name]! }, (_, i) => i).slice(skip, skip + limit)
      return Object.fromEntries(districts.map(name => [name, { records: page(name), count: sizes[name]! }]))
    },
  }
}

test('districts come three at a time, their records six and then twelve, unless only a few would be left', async () => {
  const calls: unknown[] = []
  const list = scope.run(() => useDistricts(() => village(calls)))!
  // A has 7 records, within 6 + 3, so all are shown; C has 30 and is cut to 6.
  await vi.waitUntil(() => list.state.ready)
  // one without records isn't shown
  expect(shown(list)).toBe('A7 C6')
  // The second call finds C loading and returns, so only one page of 12 is asked for.
  await Promise.all([list.moreOf('C'), list.moreOf('C')])
  expect(shown(list)).toBe('A7 C18')
  await list.more()
  expect([shown(list), list.hasMore]).toEqual(['A7 C18 D6 E1', false])
  await list.more()
  // The first limit is 9, the 6 shown plus the 3 that may be added; the last `more` asks for
  // nothing.
  expect(calls).toEqual([
    ['ABC', 9, 0],
    ['C', 12, 6],
    ['DE', 9, 0],
  ])
})

test('what was asked for another list is dropped, and a failure can be tried again', async () => {
  const fails = ref(false)
  const source = shallowRef(village())
  const list = scope.run(() => useDistricts(() => source.value))!
  await vi.waitUntil(() => list.state.ready)

  const { page } = source.value
  // Replacing a method inside a shallowRef triggers nothing, so the list keeps its source and
  // doesn't begin anew.
  source.value.page = asked => (fails.value ? Promise.reject(new Error('away')) : page(asked))
  fails.value = true
  await list.more()
  expect([list.failure, list.hasMore]).toEqual(['away', true])
  fails.value = false
  const late = list.more()
  // D and E are still on their way here; they belong to the old source and must not join the new
  // list.
  source.value = { ...village(), names: async () => ['E'] }
  await late
  await vi.waitUntil(() => list.state.ready)
  expect([shown(list), list.failure]).toEqual(['E1', ''])
})

test('records that the page has already are shown alike, and a change of one begins nothing anew', async () => {
  const records = shallowRef(Object.entries(sizes).flatMap(([name, size]) => Array.from({ length: size }, () => name)))
  const search = ref('')
  const list = scope.run(() =>
    useLocalDistricts(
      () => records.value,
      name => name,
      () => search.value,
    ),
  )!
  expect([shown(list), list.hasMore]).toEqual(['A7 C6 D6', true])
  await list.moreOf('C')
  // An eighth record still fits within 9, so A stays whole, and C keeps its raised limit of 18.
  records.value = [...records.value, 'A']
  await list.more()
  expect([shown(list), list.hasMore]).toEqual(['A8 C18 D6 E1', false])
  // The search filters nothing here; its change alone brings back three districts and the first
  // limits.
  search.value = 'a'
  await vi.waitUntil(() => shown(list) === 'A8 C6 D6')
})
