// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import { openRoad, startMirror } from '../../../platform/browser.ts'
import { Failure, method } from '../../../platform/data.ts'
import { takeOver } from '../../../platform/link/browser/kept.ts'
import { connect } from '../../../platform/link/browser/link.ts'
import { Line } from '../../../platform/testing/browser/line.ts'
import { kit } from '../../testing.ts'
import { askToDelete } from './askToDelete.ts'
import ConfirmationDialog from './ConfirmationDialog.vue'

const feedback = vi.hoisted(() => vi.fn())
const closed = vi.hoisted(() => vi.fn())
vi.mock('../../store/feedback.ts', () => ({ feedback }))
vi.mock('../../../shell/offers.ts', () => ({
  $dialog: {
    ConfirmationDialog({ props }: { props: object }) {
      const dialog = mount(ConfirmationDialog, {
        attachTo: document.body,
        props: { value: true, onClose: () => (closed(), queueMicrotask(() => dialog.unmount())), ...props },
        global: { plugins: [kit()] },
      })
    },
  },
}))

const button = (which: string) =>
  document.querySelector<HTMLElement>(`.v-dialog .v-card-actions button:${which}-child`)!
beforeEach(() => closed.mockClear())

test('a refusal is told once and leaves the question open, to be answered again', async () => {
  const remove = vi.fn().mockRejectedValueOnce(new Failure(403, 'Na poli se pracuje')).mockResolvedValue(undefined)
  askToDelete({ title: 'Smazat pole Za humny?', remove, done: 'Pole je smazané' })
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
  const back = () => dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
  for (const close of [() => button('first').click(), back]) {
    askToDelete({ title: 'Smazat pole Za humny?', remove: () => removeField.call() })
    await flushPromises()
    button('last').click()
    await flushPromises()
    close()
    await vi.waitUntil(() => closed.mock.calls.length)
    closed.mockClear()
  }
  await Line.last.greet()
  expect(Line.last.calls).toEqual([])
})
