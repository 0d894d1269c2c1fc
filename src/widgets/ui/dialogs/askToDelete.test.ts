// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { Failure } from '../../../platform/data.ts'
import { kit } from '../../testing.ts'
import { askToDelete } from './askToDelete.ts'
import ConfirmationDialog from './ConfirmationDialog.vue'

const feedback = vi.hoisted(() => vi.fn())
const closed = vi.hoisted(() => vi.fn())
vi.mock('../../store/feedback.ts', () => ({ feedback }))
vi.mock('../../../shell/offers.ts', () => ({
  $dialog: {
    ConfirmationDialog: ({ props }: { props: object }) =>
      mount(ConfirmationDialog, {
        attachTo: document.body,
        props: { value: true, onClose: closed, ...props },
        global: { plugins: [kit()] },
      }),
  },
}))

test('a refusal is told once and leaves the question open, to be answered again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const remove = vi.fn().mockRejectedValueOnce(new Failure(403, 'Na poli se pracuje')).mockResolvedValue(undefined)
  askToDelete({ title: 'Smazat pole Za humny?', remove, done: 'Pole je smazané' })
  const told = async () => {
    await flushPromises()
    document.querySelector<HTMLElement>('.v-dialog .v-card-actions button:last-child')!.click()
    await flushPromises()
    return feedback.mock.calls.splice(0).map(([text]) => text as string)
  }
  expect(await told()).toEqual(['Na poli se pracuje'])
  expect(closed).not.toHaveBeenCalled()
  expect(await told()).toEqual(['Pole je smazané'])
  expect(closed).toHaveBeenCalledOnce()
})
