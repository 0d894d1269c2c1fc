// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import { defineComponent, ref } from 'vue'
import { setRoad } from '../../../platform/methods/method.ts'
import { setCallerSource, type Caller } from '../../../platform/rights/caller.ts'
import type { Filters } from '../../data/filters.ts'
import { useOpeningFilters } from './openingFilters.ts'

/**
 * Vitest lifts `vi.mock` above the imports, so what its factory uses has to be hoisted with it.
 * The mocked functions read `device` at each call, which lets a test change the user midway.
 */
const device = vi.hoisted(() => ({ user: 'jana', kept: new Map<string, unknown>() }))
vi.mock('../../../platform/browser.ts', () => ({
  publicSettings: { instance: 'app' },
  userId: () => device.user,
  storageArea: () => ({
    getItem: (key: string) => Promise.resolve(device.kept.get(key) ?? null),
    setItem: (key: string, value: unknown) => Promise.resolve(device.kept.set(key, value)),
  }),
}))

const defaults: Filters = { crop: '', archived: false, search: '' }
let answer: (set: unknown) => void = () => {}

/** Opens a list of this type; `isDefault` for a user who has a default set for it. */
function open(type: string, isDefault = false) {
  const profile = { settings: { defaultFilterSets: isDefault ? { [type]: 'set' } : {} } }
  setCallerSource(
    () => ({ userId: device.user, user: { _id: device.user, profile } }) as unknown as Caller,
    () => undefined,
  )
  // The request for a default set stays open until the test calls `answer`, so each test decides
  // what arrives and when.
  setRoad(() => new Promise(resolve => (answer = resolve)))
  const filters = ref({ ...defaults })
  const List = defineComponent({
    setup() {
      useOpeningFilters({
        filters: () => filters.value,
        defaults: () => defaults,
        type: () => type,
        isRemembered: () => true,
        hasSets: true,
        apply: now => (filters.value = now),
      })
      return () => null
    },
  })
  mount(List)
  return filters
}

// Nothing is kept yet, so opening applies nothing, and the change to wheat is stored under
// `app.jana.machine.filters` for the tests to find.
beforeEach(async () => {
  device.kept.clear()
  device.user = 'jana'
  open('machine').value = { ...defaults, crop: 'wheat' }
  await flushPromises()
})

test('the filters used last come back to their user and list alone', async () => {
  const again = open('machine')
  const other = open('rentals')
  // The key is put together while the list is set up, so this change reaches only the list opened
  // next.
  device.user = 'karel'
  const his = open('machine')
  await flushPromises()
  expect([again.value.crop, other.value.crop, his.value.crop]).toEqual(['wheat', '', ''])
})

test('a default set goes before the filters used last', async () => {
  const filters = open('machine', true)
  answer({ _id: 'set', filters: { archived: true } })
  await flushPromises()
  expect(filters.value).toEqual({ ...defaults, archived: true })
})

test('a default set that somebody has deleted changes nothing', async () => {
  const filters = open('machine', true)
  // The request succeeds with nothing in it, so opening falls through to the remembered wheat.
  answer(undefined)
  await flushPromises()
  expect(filters.value.crop).toBe('wheat')
})

test('what the user has chosen meanwhile stays', async () => {
  const filters = open('machine', true)
  // The storage has answered by now but the set has not, and opening waits for both, so nothing is
  // applied yet.
  await flushPromises()
  filters.value = { ...defaults, search: 'humna' }
  // Lets the watcher see the choice before the set arrives; that ends the opening, and the late
  // set is dropped.
  await flushPromises()
  answer({ _id: 'set', filters: { archived: true } })
  await flushPromises()
  expect(filters.value).toEqual({ ...defaults, search: 'humna' })
})
