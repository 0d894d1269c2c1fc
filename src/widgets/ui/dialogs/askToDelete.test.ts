// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import { act, openRoad, startMirror } from '../../../platform/browser.ts'
import { addAreas } from '../../../platform/areas/browser/area.ts'
import { Failure, method } from '../../../platform/data.ts'
import { ownChanges } from '../../../platform/link/browser/calls.ts'
import { takeOver } from '../../../platform/link/browser/kept.ts'
import { connect } from '../../../platform/link/browser/link.ts'
import { Line } from '../../../platform/testing/browser/line.ts'
import { kit } from '../../testing.ts'
import { askToDelete } from './askToDelete.ts'
import ConfirmationDialog from './ConfirmationDialog.vue'

/**
 * Vitest lifts vi.mock above the imports, so what its factories use has to be hoisted too.
 */
const feedback = vi.hoisted(() => vi.fn())
const closed = vi.hoisted(() => vi.fn())
vi.mock('../../store/feedback.ts', () => ({ feedback }))
vi.mock('../../../shell/offers.ts', () => ({
  $dialog: {
    // Mounts the real dialog with the props that askToDelete hands over, but leaves its `on`
    // handlers out, so `leave` isn't run here. Spreading the props reads the message getter just
    // once. The unmounting waits for a microtask, so that the dialog can finish its closing first.
    ConfirmationDialog({ props }: { props: object }) {
      const dialog = mount(ConfirmationDialog, {
        attachTo: document.body,
        props: { value: true, onClose: () => (closed(), queueMicrotask(() => dialog.unmount())), ...props },
        global: { plugins: [kit()] },
      })
    },
  },
}))

/**
 * The first button cancels and the last one confirms.
 */
const button = (which: string) =>
  document.querySelector<HTMLElement>(`.v-dialog .v-card-actions button:${which}-child`)!
beforeEach(() => closed.mockClear())

test('a refusal is told once and leaves the question open, to be answered again', async () => {
  // The first attempt is refused, the second goes through, both from the same open question.
  const remove = vi.fn().mockRejectedValueOnce(new Failure(403, 'Na poli se pracuje')).mockResolvedValue(undefined)
  askToDelete({ title: 'Smazat pole Za humny?', remove, done: 'Pole je smazané' })
  // The first flush lets the dialog appear, the second lets the removal and its message finish.
  // splice empties the record, so each round returns only its own texts.
  const told = async () => {
    await flushPromises()
    button('last').click()
    await flushPromises()
    return feedback.mock.calls.splice(0).map(([text]) => text as string)
  }
  expect(await told()).toEqual(['Na poli se pracuje'])
  expect(closed).not.toHaveBeenCalled()
  expect(await told()).toEqual(['Pole je smazané'])
  expect(closed).toHaveBeenCalledOnce()
})

const removeField = method('Test_AskToDelete_Remove', { args: [], may: 'everyone', on: 'server' })
test('whoever closes the question while it waits for a signal deletes nothing', async () => {
  vi.stubGlobal('WebSocket', Line)
  startMirror()
  openRoad()
  await takeOver('jana')
  connect('ws://farm', async () => {})
  // a window that opens over another area's page brings its store only now
  const module = { actions: { remove: () => removeField.call() } }
  addAreas([{ name: 'late', stores: { lateStore: async () => ({ default: module }) } }])
  // The name of the late store isn't among those that the type of act knows, hence the cast.
  const removeLate = () => (act as unknown as (name: string) => Promise<unknown>)('lateStore/remove')
  vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  // Only the timeouts are faked, so a minute can pass at once while promises still settle by
  // themselves.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  // The same Escape on the window that useBackKey sends when somebody steps back.
  const back = () => dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
  for (const [remove, close] of [
    [removeLate, back],
    [() => removeField.call(), () => button('first').click()],
    [() => removeField.call(), back],
  ] as const) {
    askToDelete({ title: 'Smazat pole Za humny?', remove })
    await flushPromises()
    button('last').click()
    // The question may be closed only once the deletion is really waiting; closing it earlier
    // would test nothing.
    await vi.waitUntil(() => ownChanges().length)
    await flushPromises()
    // the browser itself knows of no network, and where nothing is asked that ends the waiting
    vi.advanceTimersByTime(60_000)
    expect(closed).not.toHaveBeenCalled()
    close()
    await vi.waitUntil(() => closed.mock.calls.length)
    // beforeEach runs once per test, not per round, so the count is cleared here for the next way
    // of closing.
    closed.mockClear()
  }
  vi.useRealTimers()
  // Only now is the line greeted. A deletion that was still kept would go out and show among the
  // calls, so the empty list proves that all three were given up.
  await Line.last.greet()
  expect(Line.last.calls).toEqual([])
})
