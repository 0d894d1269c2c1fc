// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { defineComponent, h } from 'vue'
import { instantAt } from '../../core/data/clock.ts'
import { dayOf } from '../../core/data/dates.ts'
import type { FieldCrop } from '../../fields/data/fieldCrops.ts'
import { stateOf } from '../../platform/browser.ts'
import { freshStores } from '../../platform/testing/browser/freshStores.ts'
import { type Edits, FormFrame, type FormState, useFormState } from '../../widgets/offers.ts'
import { kit } from '../../widgets/testing.ts'
import { changesOf, CropForm, editable, type EditedCrop } from '../data/edits.ts'
import Crop from './Crop.vue'

/**
 * Vitest lifts vi.mock above the imports, so the array its factory uses has to be hoisted too. The
 * tests share this one array, and the last of them fills it.
 */
const { usual } = vi.hoisted(() => ({ usual: [] as { id: string; name: string }[] }))
vi.mock('./usualCrops.ts', () => ({ usualCrops: () => usual }))

// One store serves all tests of this file. Loading does nothing, so the two options stay until a
// test replaces them; the last test empties them, and a test placed after it would find none.
freshStores({
  cropsStore: {
    state: {
      cropOptions: [
        { value: 'barley', label: 'Ječmen', group: '1' },
        { value: 'wheat', label: 'Pšenice ozimá', group: '1' },
      ],
    },
    actions: { loadCropOptions() {} },
  },
})

const oneYear = { valid_from: instantAt(2027, 1, 1), valid_to: instantAt(2027, 12, 31) }
/**
 * The mixture, its peas and the nitro tick are there so that a later test can show that untouched
 * values aren't sent.
 */
const stored = {
  _id: 'a',
  land_area_id: 'lan',
  crop_id: 'barley',
  ...oneYear,
  mixture: true,
  nitro: { q_96: true },
  crops: [{ crop_id: 'peas', valid_to: oneYear.valid_to, crop_name: 'Hrách' }],
} as unknown as FieldCrop

/**
 * Mounts the crop fields in a real form whose save only keeps the edits. They are handed out
 * through a function, because they exist only after a submit. The page hangs in the document body,
 * so each test unmounts it itself.
 */
async function open(crop: Partial<FieldCrop>, props: object = {}) {
  let saved: Edits | undefined
  let form!: FormState<EditedCrop>
  const Page = defineComponent({
    setup() {
      const save = async (_: unknown, edits: Edits) => void (saved = edits)
      form = useFormState({ schema: CropForm, document: () => editable(crop), save }) as FormState<EditedCrop>
      return () => h(FormFrame, { form: form as FormState }, () => h(Crop, { form, ...props }))
    },
  })
  const page = mount(Page, { attachTo: document.body, global: { plugins: [kit()] } })
  await flushPromises()
  return { page, form, saved: () => saved }
}

test('who may only look finds the dates, and nothing that changes them', async () => {
  // Counts the icons inside the date fields that open or clear something, next to the dates shown.
  // Both modes have to show the same dates, so a count of 0 can't come from fields that are
  // missing.
  const waysToChange = async (readOnly: boolean) => {
    const { page } = await open(stored, { readOnly })
    const fields = page.findAll('.v-text-field').filter(field => /valid/i.test(field.text()))
    const icons = fields.flatMap(field => field.findAll('.v-field__append-inner .v-icon, .v-field__clearable'))
    const shown = fields.map(field => field.get('input').element.value)
    page.unmount()
    return [shown, icons.length]
  }
  const days = ['01.01.2027', '31.12.2027']
  expect(await waysToChange(false)).toEqual([days, 3])
  expect(await waysToChange(true)).toEqual([days, 0])
})

test('the end of a new crop follows its beginning until somebody chooses it', async () => {
  // The crop has no _id, so the form takes it for a new one.
  const { page, form } = await open({ ...oneYear, crop_id: 'barley' })
  // Gives back the end of the crop whichever field was typed into, so each step shows what the
  // typing did to the end.
  const type = async (name: string, day: string) => {
    await page.get<HTMLInputElement>(`input[name="${name}"]`).setValue(day)
    return dayOf(form.values.valid_to)
  }
  // A beginning in October moves the end to the next summer, 31 August 2028; one in March moves it
  // back to the end of its own year.
  expect(await type('valid_from', '01.10.2027')).toBe('2028-08-31')
  expect(await type('valid_from', '01.03.2027')).toBe('2027-12-31')
  // From here on the end counts as chosen: the September beginning below would otherwise move it,
  // yet 15 July 2028 stays.
  await type('valid_to', '15.07.2028')
  expect(await type('valid_from', '20.09.2027')).toBe('2028-07-15')
  page.unmount()
})

test('a winter crop added to a season begins in the autumn before, if it was sown then', async () => {
  const { page, form } = await open({ ...oneYear, crop_id: 'wheat' })
  await page.get('.winter').trigger('click')
  // The whole period moves, from the calendar year 2027 to 1 September 2026 until 31 August 2027.
  // The button then goes away, so it can't move the period twice.
  expect([form.values.valid_from, form.values.valid_to].map(dayOf)).toEqual(['2026-09-01', '2027-08-31'])
  expect(page.find('.winter').exists()).toBe(false)
  page.unmount()
})

test('a winter crop that is sown in August stands until the next summer, whichever of the two is told first', async () => {
  const begun = { valid_from: instantAt(2026, 8, 6), valid_to: instantAt(2026, 12, 31) }
  const { page, form } = await open(begun)
  // The beginning in August is known before the crop here, so it is the choice of wheat that has
  // to move the end from December to the next summer.
  form.set('crop_id', 'wheat')
  await flushPromises()
  expect(dayOf(form.values.valid_to)).toBe('2027-08-31')
  // Another day in the same August leaves the end where it is.
  await page.get<HTMLInputElement>('input[name="valid_from"]').setValue('25.08.2026')
  expect(dayOf(form.values.valid_to)).toBe('2027-08-31')
  page.unmount()

  // Here the crop is known from the start, and the button has to lead to the same end.
  const whole = await open({ ...begun, crop_id: 'wheat' })
  await whole.page.get('.winter').trigger('click')
  expect(dayOf(whole.form.values.valid_to)).toBe('2027-08-31')
  whole.page.unmount()
})

test('a tick sends nothing but itself, also for a mixture', async () => {
  const { page, form, saved } = await open(stored)
  form.set('fertilizer', true)
  form.set('nitro.fertilizer_straw', true)
  expect(await form.submit()).toBe(true)
  // Only the two ticks go out: neither the peas nor q_96 nor the dates. Both were unset in the
  // stored crop, so before holds null for them, the nested one under its dotted path.
  expect(changesOf(stored, saved()!)).toEqual({
    _id: 'a',
    fertilizer: true,
    nitro: { fertilizer_straw: true },
    before: { fertilizer: null, 'nitro.fertilizer_straw': null },
  })
  page.unmount()
})

test('a crop is called by its name while the register cannot be reached', async () => {
  const state = stateOf('cropsStore')
  // Without options no label can be found for barley, and the stored crop carries no name of its
  // own, so the name has to come from the usual crops.
  state.cropOptions = []
  usual.push({ id: 'barley', name: 'Ječmen jarní' })
  const { page } = await open(stored)
  expect(page.text()).toContain('Ječmen jarní')
  page.unmount()
})
