// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, expect, test } from 'vitest'
import { h } from 'vue'
import { startMirror } from '../../../platform/browser.ts'
import { Failure } from '../../../platform/data.ts'
import { setRoad } from '../../../platform/methods/method.ts'
import { kit } from '../../../widgets/testing.ts'
import InspectionDueDateInlineEdit from './InspectionDueDateInlineEdit.vue'

// The form is looked up in the document and not in the mounted wrapper, so the body is emptied for
// whatever test follows.
afterEach(() => document.body.replaceChildren())

test('of a date that a colleague has set meanwhile somebody hears before his own replaces it', async () => {
  startMirror()
  const sent: unknown[] = []
  const theirs = { fields: ['inspection_due_date'], now: { inspection_due_date: new Date('2027-05-01') } }
  // Answers in place of the server: it notes the `before` of each change, refuses the first with
  // the colleague's date and accepts the next.
  setRoad(async (_, [change]) => {
    sent.push((change as { before: unknown }).before)
    if (sent.length === 1) throw new Failure('common.changedMeanwhile', undefined, theirs)
    return 'zetor'
  })
  const edit = mount(InspectionDueDateInlineEdit, {
    attachTo: document.body,
    props: { item: { _id: 'zetor' }, type: 'machine' },
    slots: { default: ({ props }: { props: object }) => h('button', props, 'Kontrola') },
    global: { plugins: [kit()] },
  })
  await edit.get('button').trigger('click')
  await flushPromises()
  const input = document.querySelector<HTMLInputElement>('.v-menu input')!
  input.value = '05.03.2027'
  input.dispatchEvent(new Event('input'))
  // Submits the form as it stands and waits until the answer has been handled, so that the alert
  // can be read after the first save.
  const save = async () => {
    document.querySelector('.v-menu form')!.dispatchEvent(new Event('submit', { cancelable: true }))
    await flushPromises()
  }
  await save()
  expect(document.querySelector('.v-menu p[role=alert]')?.textContent).toContain('machines.inspection.changedMeanwhile')
  await save()
  // The first save expects no date, as the item has none. The second expects the colleague's date,
  // taken from the refusal's `now`. Only the accepted save asks for a reload.
  expect(sent).toEqual([{ inspection_due_date: null }, theirs.now])
  expect(edit.emitted('reload-data')).toHaveLength(1)
})
