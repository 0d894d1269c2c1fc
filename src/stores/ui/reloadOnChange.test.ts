// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { effectScope, nextTick } from 'vue'
import { startMirror } from '../../platform/browser.ts'
import { connect, standInWith } from '../../platform/link/browser/link.ts'
import { Line } from '../../platform/testing/browser/line.ts'
import { useFollowing } from './reloadOnChange.ts'

test('what the device has told of the stores gives way to what the server knows, and not the other way round', async () => {
  vi.stubGlobal('WebSocket', Line)
  startMirror()
  connect('ws://farm', async () => {})
  const load = vi.fn()
  const page = effectScope()
  page.run(() => useFollowing(load))
  standInWith({ at: new Date(), subscriptions: new Map(), documents: [], answer: () => undefined })
  await nextTick()
  expect(load).not.toHaveBeenCalled()
  await Line.last.greet()
  expect(load).toHaveBeenCalledOnce()
  page.stop()
})
