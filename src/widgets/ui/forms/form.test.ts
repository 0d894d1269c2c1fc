// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { defineComponent, h, shallowRef } from 'vue'
import { createMemoryHistory, createRouter, RouterView } from 'vue-router'
import { session } from '../../../platform/browser.ts'
import { addTexts, type Choice, date, Failure, list, number, record, text } from '../../../platform/data.ts'
import { kit } from '../../testing.ts'
import cs from '../../texts/cs.json' with { type: 'json' }
import VOrvTextFieldNumber from '../inputs/VOrvTextFieldNumber.vue'
import FormBar from './FormBar.vue'
import FormFault from './FormFault.vue'
import FormFrame from './FormFrame.vue'
import { type Edits, type FormState, useFormState } from './formState.ts'
import { withDeleted } from './inputs.ts'
import SchemaField from './SchemaField.vue'

addTexts('cs', cs)
// The pages are attached to the body and not unmounted by the tests, so what is left of one would
// be found by the next when it looks for the focus or a dialog.
afterEach(() => document.body.replaceChildren())

/**
 * A new form lacks three things by this schema: `name`, `fuel` and at least one row in `fields`.
 * `day` and `kind` may stay empty.
 */
const Work = record({
  _id: text().optional(),
  name: text().label('Název'),
  day: date().optional(),
  kind: text().allowed(['setí', 'orba']).optional(),
  fuel: number().min(0).label('Nafta'),
  fields: list(record({ field: text(), covered: number().label('Plocha') })).min(1),
})
type Saved = [values: unknown, edits: Edits]

/** A form of its own with a rule at an input that the schema knows nothing of. */
function open(stored: object | undefined, save: (...saved: Saved) => Promise<unknown> = async () => {}) {
  const form = useFormState({ schema: Work, document: () => stored, save })
  const Page = defineComponent(() => () => [
    h(FormFrame, { form }, () => [
      h(SchemaField, { name: 'name' }),
      h(SchemaField, { name: 'day' }),
      h(SchemaField, { name: 'kind' }),
      h(SchemaField, { name: 'fuel' }),
      form.values.fields?.map((_, i) => h(SchemaField, { key: i, name: `fields.${i}.covered` })),
      h(FormFault, { name: 'fields' }),
      h(VOrvTextFieldNumber, { modelValue: 0, name: 'speed', rules: [(speed: unknown) => speed === 0 || 'Stůjte'] }),
      h(FormBar, { saveLabel: 'Uložit práci' }),
    ]),
  ])
  // An element takes the focus only when it is in the document, so the page is attached for the
  // tests that read `activeElement`.
  const page = mount(Page, { attachTo: document.body, global: { plugins: [kit()] } })
  const input = (name: string) => page.get<HTMLInputElement>(`input[name="${name}"]`)
  return {
    form,
    page,
    input,
    // Goes on from the field after typing, since a filled-in field tells its schema fault only
    // once somebody has left it or tried to save.
    async type(name: string, value: string) {
      await input(name).setValue(value)
      await input(name).trigger('blur')
    },
    // Gives what the bar says after an attempt to save, which is an empty text when there is
    // nothing to complain of. Checking and saving are both asynchronous, hence the flush before
    // reading.
    async submit() {
      await page.get('form').trigger('submit')
      await flushPromises()
      return page.get('.action-bar [role=alert]').text()
    },
  }
}

test('faults stand under their fields, are counted, and the first gets the focus', async () => {
  const saved: Saved[] = []
  const { form, page, input, type, submit } = open(undefined, async (values, edits) => saved.push([values, edits]))
  expect(await submit()).toBe('Zkontrolujte prosím 3 údaje')
  expect(document.activeElement).toBe(input('name').element)
  // An empty list has no input that could show its fault, so `FormFault` shows it instead.
  expect(page.get('.form-fault').text()).not.toBe('')

  await type('name', 'Postřik')
  // Zero is the lowest fuel allowed and has to be saved as the number 0, not taken for a missing
  // value.
  await type('fuel', '0')
  // With no rows there is no input to type into, so the list is set on the form's values directly.
  form.values.fields = [{ field: 'f1', covered: 2 }]
  expect(await submit()).toBe('')
  expect(saved.map(([values]) => values)).toEqual([{ name: 'Postřik', fuel: 0, fields: [{ field: 'f1', covered: 2 }] }])
})

const stored = { _id: 'w1', name: 'Setí', day: new Date('2025-04-01'), fuel: 5, fields: [{ field: 'f1', covered: 2 }] }

test('half a date stops saving, and goes on once it is whole', async () => {
  const saved: Saved[] = []
  const { type, submit } = open(stored, async (values, edits) => saved.push([values, edits]))
  // `day` is optional, so leaving it out would be fine; a half-typed date must still not pass for
  // an empty one.
  await type('day', '05.04.20')
  expect(await submit()).toBe('Zkontrolujte prosím 1 údaj')
  expect(saved).toEqual([])
  await type('day', '05.04.2025')
  expect(await submit()).toBe('')
  // Only the field that was changed is among the edits, with the value it had in the stored
  // document beside it.
  expect(saved[0]![1]).toEqual({ changes: { day: new Date('2025-04-05') }, before: { day: new Date('2025-04-01') } })
})

test('what was typed outlives a failure, whose reason stands at the field it names', async () => {
  // The first failure names a field that the form shows, so the bar counts it and the reason
  // stands at the field. The second names none, so the bar gives its message itself. The third
  // call has no rejection left and succeeds.
  const taken = new Failure(400, 'Takový už máte', [{ name: 'name', type: 'taken', message: 'Takový už máte' }])
  const save = vi.fn().mockRejectedValueOnce(taken).mockRejectedValueOnce(new Failure(500, 'Sklad je zavřený'))
  const { page, input, type, submit } = open(stored, save)
  await type('name', 'Válení')
  expect(await submit()).toBe('Zkontrolujte prosím 1 údaj')
  expect(page.text()).toContain('Takový už máte')
  // The refusal was kept together with the value Válení, so another name lifts it at once, without
  // asking the server again.
  await type('name', 'Vláčení')
  expect(page.text()).not.toContain('Takový už máte')
  expect(await submit()).toBe('Sklad je zavřený')
  expect(input('name').element.value).toBe('Vláčení')
  expect(await submit()).toBe('')
})

test('a choice that is refused counts once, though the kit knows its input by another name', async () => {
  // The select shows the same message under an id that need not be `kind`. Inputs whose message is
  // already known are left out of the count, otherwise this one refusal would make two.
  const refused = new Failure(409, 'Orat se nesmí', [{ name: 'kind', type: 'refused', message: 'Orat se nesmí' }])
  const { page, form, submit } = open(stored, vi.fn().mockRejectedValueOnce(refused))
  form.set('kind', 'orba')
  expect(await submit()).toBe('Zkontrolujte prosím 1 údaj')
  expect(page.text()).toContain('Orat se nesmí')
  // The refusal holds for `orba` alone, so choosing another kind clears the bar before anything is
  // saved again.
  form.set('kind', 'setí')
  await flushPromises()
  expect(page.get('.action-bar [role=alert]').text()).toBe('')
})

test('what is typed into a list stays while its choices arrive', async () => {
  const crops = shallowRef<Choice[]>([])
  const form = useFormState({ schema: Work, document: () => undefined, save: async () => {} })
  const Page = defineComponent(
    () => () => h(FormFrame, { form }, () => h(SchemaField, { name: 'kind', options: crops.value })),
  )
  const page = mount(Page, { attachTo: document.body, global: { plugins: [kit()] } })
  const input = page.get<HTMLInputElement>('input')
  input.element.focus()
  await input.setValue('Oves')
  // The choices are replaced twice while the input has the focus. It is looked up anew each time,
  // so the test holds for what is on the page even if the element has been exchanged.
  for (const count of [6, 300]) {
    crops.value = Array.from({ length: count }, (_, i) => ({ label: `Oves ${i}`, value: `${i}` }))
    await flushPromises()
    expect(page.get<HTMLInputElement>('input').element.value).toBe('Oves')
  }
})

test('a row that is added gets the cursor in its first field', async () => {
  const form = useFormState({ schema: Work, document: () => stored })
  const Page = defineComponent(() => () => h(FormFrame, { form }, () => h(SchemaField, { name: 'fields' })))
  const page = mount(Page, { attachTo: document.body, global: { plugins: [kit()] } })
  // Only a button directly in the fieldset will do, not one inside a row. The stored document has
  // one row with index 0, so the new one is `fields.1`.
  await page.get('fieldset > button').trigger('click')
  await flushPromises()
  expect(document.activeElement?.getAttribute('name')).toBe('fields.1.field')
})

test("a method's own call takes the values alone", async () => {
  const given: unknown[][] = []
  // The rest parameter catches everything that is passed, so `[[stored]]` means one call with one
  // argument and no edits after it.
  const { submit } = open(stored, async (...all: unknown[]) => given.push(all))
  await submit()
  expect(given).toEqual([[stored]])
})

/** The form on a page of its own, being saved until it gets its answer. */
async function openPage() {
  const [saved, left] = [vi.fn(), vi.fn()]
  let answer!: (failure?: Failure) => void
  // Takes the promise's ends out of it, so that the test settles the save when it likes:
  // `answer()` lets it succeed, `answer(failure)` makes it fail.
  const answered = new Promise<void>((done, failed) => (answer = failure => (failure ? failed(failure) : done())))
  let form!: FormState<object>
  const Page = defineComponent(() => {
    form = useFormState({ schema: Work, document: () => stored, save: () => answered, saved })
    return () => h(FormFrame, { form }, () => [h(SchemaField, { name: 'name' }), h(FormBar, { onCancel: left })])
  })
  const Other = defineComponent(() => () => 'Jinde')
  const routes = [
    { path: '/', component: Page },
    { path: '/jinde', component: Other },
  ]
  const router = createRouter({ history: createMemoryHistory(), routes })
  await router.push('/')
  const page = mount(RouterView, {
    attachTo: document.body,
    global: { plugins: [router, kit()] },
  })
  // The form has to differ from the stored document, so that there is something to save and
  // something to throw away. On return the save is still waiting for its answer.
  await page.get('input[name="name"]').setValue('Válení')
  await page.get('form').trigger('submit')
  await flushPromises()
  return { form, page, router, answer, saved, left }
}
const toast = () => session.get('snackbartext')

test('whoever has gone elsewhere while it was being saved stays there, and is told how it ended', async () => {
  // The empty reason stands for a save that succeeds, the other for one that fails.
  for (const reason of ['', 'Sklad je zavřený']) {
    const { page, router, answer, saved } = await openPage()
    await router.push('/jinde')
    await flushPromises()
    expect(page.text()).toBe('Jinde')
    // The answer comes only after the page has been left. `saved` must then stay uncalled, as what
    // it does belongs to a page that is gone, and the toast carries the outcome.
    answer(reason ? new Failure(500, reason) : undefined)
    await flushPromises()
    expect(saved).not.toHaveBeenCalled()
    expect(toast()).toContain(reason || 'common.feedbacks.saved')
  }
})

test('what is thrown away while it is being saved is taken back', async () => {
  const { form, page, left } = await openPage()
  const cancel = vi.spyOn(form, 'cancel')
  // The first button in the bar only asks; nothing is cancelled until the question is answered.
  await page.get('.action-bar button').trigger('click')
  expect(cancel).not.toHaveBeenCalled()
  // The question may be drawn outside the mounted page, so its buttons are sought in the whole
  // document and told apart by their text.
  const buttons = [...document.querySelectorAll<HTMLElement>('[role=dialog] button, .v-overlay button')]
  buttons.find(button => button.textContent.includes('common.buttons.throwAway'))!.click()
  await flushPromises()
  expect(cancel).toHaveBeenCalledOnce()
  expect(left).toHaveBeenCalledOnce()
})

/**
 * Each is 24 hexadecimal digits long. The cases below rely on that shape: such a code without a
 * choice is shown as deleted, while typed text like `E0:5B` adds no label.
 */
const [zetor, sold] = ['5f3c'.repeat(6), '6b2f'.repeat(6)]
test.each([
  ['what was chosen and deleted since', [{ value: zetor, label: 'Zetor' }], [zetor, sold], ['Zetor', 'smazáno']],
  ['what waits for its choices', [], sold, ['…']],
  ['what was typed', [{ value: 'E0:5A', label: 'E0:5A' }], 'E0:5B', ['E0:5A']],
  ['nothing', [{ value: zetor, label: 'Zetor' }], null, ['Zetor']],
])('a select shows no code for %s', (_, choices, chosen, labels) => {
  // The given choices keep their order and the added label comes last. With no choices at all the
  // code is shown as waiting, not as deleted, and null adds nothing.
  expect(withDeleted(choices, chosen).map(({ label }) => label)).toEqual(labels)
})
