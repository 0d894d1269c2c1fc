// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { decode, type ToBrowser, type ToServer } from '../../link/wire.ts'

const farm = vi.hoisted(() => ({ asked: 0, knows: false, turns: 0 }))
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
    // Told a microtask later, as ask has its socket in hand only once openSocket has returned, and
    // answers the greeting through it.
    queueMicrotask(() => hear({ msg: 'connected', session: '' }))
    let underWay: ToServer[] = []
    function answer() {
      farm.turns++
      const arrived = underWay
      underWay = []
      for (const message of arrived) {
        if (message.msg === 'method') hear({ msg: 'result', id: message.id, result: { id: 'jana' } })
        if (message.msg === 'sub') hear({ msg: 'ready', subs: [message.id] })
      }
    }
    return {
      readyState: WebSocket.OPEN,
      close() {},
      send(text: string) {
        // The first message of a batch orders the answer, and what is sent before that runs joins
        // it.
        if (underWay.push(decode(text) as ToServer) === 1) queueMicrotask(answer)
      },
    }
  },
}))

// A new device asks after 3 seconds, then at minutes 4, 10 and 22, as its pause grows from 3 to 6
// to 12 minutes. The looks fall at minutes 1, 5, 11, 16 and 24.
test.each([
  ['that is new asks again soon, and then ever more seldom', false, [1, 2, 3, 3, 4]],
  ['that knows the farm asks every half hour', true, [1, 1, 1, 1, 1]],
])('a device %s', async (_, knows, asked) => {
  vi.useFakeTimers()
  // The pause and the last attempt live in the module, so the second case would go on from the
  // first.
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

// One turn for the login and five for 40 questions, eight at a time, make six; one by one it would
// be 41.
test('all that forms need is there after few turns on the line, as a new phone may soon be out of reach', async () => {
  const { ask } = await import('./learning.ts')
  farm.turns = 0
  const subscriptions = Array.from({ length: 20 }, (_, i) => [`list ${i}`] as const)
  const answers = Array.from({ length: 20 }, (_, i) => [`question ${i}`] as const)
  const memory = await ask('', 'token', { subscriptions, answers })
  expect([Object.keys(memory.subscriptions).length, memory.answers.map(([name]) => name)]).toEqual([20, answers.flat()])
  expect(farm.turns).toBeLessThan(10)
})
