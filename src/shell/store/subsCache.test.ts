// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'

/**
 * Vitest lifts the mock above the imports, so the set it uses has to be lifted too. It holds the
 * subscriptions that are not yet stopped.
 */
const open = vi.hoisted(() => new Set<object>())
vi.mock('../../platform/browser.ts', async original => ({
  ...(await original<object>()),
  subscribeByName() {
    const subscription = { ready: () => true, stop: () => void open.delete(subscription) }
    open.add(subscription)
    return subscription
  },
}))
const { subsCache } = await import('./subsCache.ts')

beforeEach(() => void vi.useFakeTimers())

test('a screen that lets go of a stopped subscription leaves the one that took its place', () => {
  const screen = effectScope()
  screen.run(() => subsCache.subscribe('fields'))!.stopNow()
  const next = subsCache.subscribe('fields')
  // The screen held the stopped entry, so its end takes the holders from 1 to 0 and sets that
  // entry's timer. When it fires, stopNow finds another entry under the key and must leave it
  // open.
  screen.stop()
  vi.runAllTimers()
  expect(subsCache.subscribe('fields')).toBe(next)
  expect(open.size).toBe(1)
})
