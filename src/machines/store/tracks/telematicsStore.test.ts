import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createStore } from 'vuex'
import telematicsStore, { type TelematicsState } from './telematicsStore.ts'

vi.mock('../../../platform/browser.ts', () => import('../../../platform/store/browser/answers.ts'))
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function open() {
  const store = createStore({ modules: { telematicsStore: { namespaced: true, ...telematicsStore } } })
  const shown: number[] = []
  store.commit('telematicsStore/setReplayFn', (position: number) => shown.push(position))
  const { replay } = (store.state as unknown as { telematicsStore: TelematicsState }).telematicsStore
  return { store, shown, replay, do: (action: string) => store.dispatch(`telematicsStore/${action}`) }
}

test.each([
  [0, 1],
  [10, 2],
  [40, 10],
  [90, 46],
  [180, 180],
])('with its slider at %d the replay shows %d points a second', async (model, speed) => {
  const { store, shown, do: run } = open()
  store.commit('telematicsStore/setReplaySpeedModel', model)
  await run('toggleReplay')
  vi.advanceTimersByTime(10_050)
  // a browser's clock ticks in whole milliseconds
  expect(Math.abs(shown.length / 10 - speed) / speed).toBeLessThan(0.15)
})

test('a paused replay goes on where it was, a stopped one begins anew', async () => {
  const { shown, replay, do: run } = open()
  await run('toggleReplay')
  vi.advanceTimersByTime(300)
  await run('toggleReplay')
  vi.advanceTimersByTime(5000)
  expect([shown, replay.replayPos, replay.interval]).toEqual([[1, 2, 3], 3, null])
  await run('toggleReplay')
  vi.advanceTimersByTime(100)
  await run('stopReplay')
  vi.advanceTimersByTime(5000)
  expect([shown, replay.replayPos]).toEqual([[1, 2, 3, 4, 0], 0])
})
