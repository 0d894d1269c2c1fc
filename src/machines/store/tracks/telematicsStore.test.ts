/*
 * Runs the replay on a fake clock and records each position that it shows. The store is made anew
 * before each test, so no position or running interval is carried over in its state.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { act, commit, stateOf } from '../../../platform/browser.ts'
import { freshStores } from '../../../platform/testing/browser/freshStores.ts'
import telematicsStore from './telematicsStore.ts'

// Vitest lifts this above the imports, so the store under test gets these three modules as its
// browser.ts too.
vi.mock('../../../platform/browser.ts', async () => ({
  ...(await import('../../../platform/store/browser/answers.ts')),
  ...(await import('../../../platform/store/browser/modules.ts')),
  ...(await import('../../../platform/store/browser/store.ts')),
}))

let shown: number[]
beforeEach(() => {
  vi.useFakeTimers()
  freshStores({ telematicsStore })
  shown = []
  commit('telematicsStore/setReplayFn', position => shown.push(position))
})
afterEach(() => void vi.useRealTimers())

// The speed is 179 / 180² times the square of the slider, plus 1, rounded: at 40 that is 8.84 + 1,
// so 10 points.
test.each([
  [0, 1],
  [10, 2],
  [40, 10],
  [90, 46],
  [180, 180],
])('with its slider at %d the replay shows %d points a second', async (model, speed) => {
  commit('telematicsStore/setReplaySpeedModel', model)
  await act('telematicsStore/toggleReplay')
  vi.advanceTimersByTime(10_050)
  // a browser's clock ticks in whole milliseconds
  expect(Math.abs(shown.length / 10 - speed) / speed).toBeLessThan(0.15)
})

test('a paused replay goes on where it was, a stopped one begins anew', async () => {
  // The mutations change fields of this object and don't replace it, so it shows the later values
  // too.
  const { replay } = stateOf('telematicsStore')
  // The slider starts at 40, which makes a step every 100 ms: 300 ms show 1, 2 and 3, and the
  // pause adds nothing.
  await act('telematicsStore/toggleReplay')
  vi.advanceTimersByTime(300)
  await act('telematicsStore/toggleReplay')
  vi.advanceTimersByTime(5000)
  expect([shown, replay.replayPos, replay.interval]).toEqual([[1, 2, 3], 3, null])
  await act('telematicsStore/toggleReplay')
  vi.advanceTimersByTime(100)
  await act('telematicsStore/stopReplay')
  vi.advanceTimersByTime(5000)
  expect([shown, replay.replayPos]).toEqual([[1, 2, 3, 4, 0], 0])
})
