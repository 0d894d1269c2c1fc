// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { decode, type ToBrowser, type ToServer } from '../../link/wire.ts'

const farm = vi.hoisted(() => ({ asked: 0, knows: false }))
vi.mock('../../accounts/browser/session.ts', () => ({
  loginToken: () => 'token',
  user: () => ({ companyId: 'farm' }),
  userId: () => 'jana',
}))
vi.mock('../../link/browser/calls.ts', () => ({
  ownChanges: () => [],
  waitingChanges: () => [],
  watchStored: () => {},
}))
vi.mock('../../link/browser/link.ts', () => ({ connected: () => true, isAwaited: () => false, linkAddress: () => '' }))
vi.mock('./memory.ts', () => ({
  knowsFarm: () => Promise.resolve(farm.knows),
  remember: () => Promise.resolve((farm.knows = true)),
}))
vi.mock('../../link/browser/socket.ts', () => ({
  openSocket(_: string, { hear }: { hear: (message: ToBrowser) => void }) {
    farm.asked++
    queueMicrotask(() => hear({ msg: 'connected', session: '' }))
    return {
      readyState: WebSocket.OPEN,
      close() {},
      send(text: string) {
        const message = decode(text) as ToServer
        if (message.msg === 'method') hear({ msg: 'result', id: message.id, result: { id: 'jana' } })
        if (message.msg === 'sub') hear({ msg: 'ready', subs: [message.id] })
      },
    }
  },
}))

test.each([
  ['that is new asks again soon, and then ever more seldom', false, [1, 2, 3, 3, 4]],
  ['that knows the farm asks every half hour', true, [1, 1, 1, 1, 1]],
])('a device %s', async (_, knows, asked) => {
  vi.useFakeTimers()
  vi.resetModules()
  Object.assign(farm, { asked: 0, knows })
  const { startLearning } = await import('./learning.ts')
  startLearning()
  const after = async (minutes: number) => {
    await vi.advanceTimersByTimeAsync(minutes * 60_000)
    return farm.asked
  }
  expect([await after(1), await after(4), await after(6), await after(5), await after(8)]).toEqual(asked)
  vi.useRealTimers()
})
