// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { showLayer } from './layerSwitches.ts'
import type { OpenMap } from './openMap.ts'

test('what arrives after its layer was switched off leaves the map again', async () => {
  let [isOn, isDrawn] = [true, false]
  let answer = () => {}
  // The promise runs its function at once, so `answer` already settles it when the test calls it
  // below.
  const answered = new Promise<void>(done => (answer = done))
  // Switching on waits for `answer` while switching off goes through directly.
  const draw = async (_: unknown, on: boolean) => {
    if (on) await answered
    isDrawn = on
  }
  const layer = { name: 'FIELDS_GROUPS', label: '', order: 1, show: () => Promise.resolve({ default: draw }) }
  const map = { screen: { isOpen: () => true } } as unknown as OpenMap
  // The switch is handed over as a function, so a call that is still running reads its newest
  // position.
  const switchTo = (on: boolean) => {
    isOn = on
    return showLayer(map, layer, () => isOn)
  }
  const shown = switchTo(true)
  await switchTo(false)
  answer()
  await shown
  expect(isDrawn).toBe(false)
})
