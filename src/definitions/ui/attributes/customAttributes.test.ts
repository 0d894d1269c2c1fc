// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { beforeEach, expect, test } from 'vitest'
import { createVuetify } from 'vuetify'
import { VAutocomplete, VTextField } from 'vuetify/components'
import { Failure } from '../../../platform/data.ts'
import { setRoad } from '../../../platform/methods/method.ts'
import CustomAttributes from './CustomAttributes.vue'

const attributes = [
  { _id: 'cost', name: 'Zakázka', type: 'text' },
  { _id: 'depth', name: 'Hloubka', type: 'number' },
  { _id: 'shift', name: 'Směna', type: 'enumeration', type_id: 'shifts' },
  { _id: 'weather', name: 'Počasí', type: 'enumeration', type_id: 'skies', multiple: true },
  { _id: 'later', name: 'Z novější verze', type: 'colour' },
]
/**
 * Stub answers by method name. A name that isn't a key here gives undefined through the optional
 * call further down, not an error.
 */
const answers: Record<string, (asked: { enumeration_id?: string; _id?: string | string[] }) => unknown> = {
  Orvana_CustomAttributes_FindCustomAttributesByFilters: () => ({ items: attributes }),
  // With ids, only 'gone' is ever found, so 'stranger' comes back as an empty list. Without ids
  // the answer is what the list offers, and 'gone' is in neither list. Its entry has no code, as
  // 's2' has none, hence the labels ', odpolední' and ', noční'.
  Orvana_CustomAttributes_FindEnumerationValuesByFilters: ({ enumeration_id: list, _id: these }) => ({
    items: these
      ? [...these].filter(id => id === 'gone').map(_id => ({ _id, name: 'odpolední' }))
      : list === 'shifts'
        ? [
            { _id: 's1', code: 1, name: 'ranní' },
            { _id: 's2', name: 'noční' },
          ]
        : [{ _id: 'w1' }],
  }),
  // Only 'shifts' says which fields make up a label. 'skies' gives an object without one, and its
  // value has no name either, so 'w1' is shown by its id.
  Orvana_CustomAttributes_GetEnumerationById: ({ _id }) => (_id === 'shifts' ? { label: ['code', 'name'] } : {}),
}
/**
 * Read at each call, not when the road is set, so a test can turn it off just before it mounts the
 * form.
 */
let isBuilt = true
beforeEach(() => {
  isBuilt = true
  // Set anew before each test, so a road that one test puts in its place doesn't reach the next.
  setRoad(async ({ name }, [asked]) => {
    if (!isBuilt) throw new Failure(404, 'common.unknownMethod')
    return answers[name]?.(asked as object)
  })
})

/**
 * Mounts the form as a parent would hold it: each emitted value goes back in as `modelValue`, so
 * `values()` gives what the parent would have stored by then.
 */
async function opened(values?: object) {
  const form = mount(CustomAttributes, {
    global: { plugins: [createVuetify({ components: { VAutocomplete, VTextField } })] },
    props: {
      context: 'activity',
      modelValue: values,
      'onUpdate:modelValue': (changed: unknown) => form.setProps({ modelValue: changed } as never),
    } as never,
  })
  // The inputs depend on answers that come asynchronously, so they are looked up only after these
  // have arrived. The two autocompletes are told apart by order alone: 'shift' stands before
  // 'weather' in `attributes`.
  await flushPromises()
  const [shift, weather] = form.findAllComponents(VAutocomplete)
  const input = (label: string) => form.findAllComponents(VTextField).find(field => field.props('label') === label)!
  return { form, shift: shift!, weather: weather!, input, values: () => form.props('modelValue' as never) as unknown }
}

test('each kind of attribute has its input, and what is written there is kept under its id', async () => {
  const { form, shift, weather, input, values } = await opened()
  expect(form.text()).not.toContain('Z novější verze')
  expect(shift.props('items')).toEqual([
    { value: 's1', text: '1, ranní' },
    { value: 's2', text: ', noční' },
  ])
  expect(weather.props('items')).toEqual([{ value: 'w1', text: 'w1' }]) // its list says nothing of labels
  await input('Zakázka').find('input').setValue('Z-12')
  // Typed with a decimal comma, kept as '12.5' with a point; the check comes after the field has
  // lost focus.
  await input('Hloubka').find('input').setValue('12,5')
  await input('Hloubka').find('input').trigger('blur')
  shift.vm.$emit('update:modelValue', 's2')
  await flushPromises()
  weather.vm.$emit('update:modelValue', ['w1'])
  await flushPromises()
  expect(values()).toEqual({ cost: 'Z-12', depth: '12.5', shift: 's2', weather: ['w1'] })
})

test('a stored record shows its values, also those from before an attribute took several', async () => {
  // 'shift' takes one value but holds two, so the first is shown; 'weather' takes several but
  // holds a bare string, so it is shown as a list of one. Opening the form must rewrite neither,
  // and the key 'gone', which belongs to no attribute, has to survive too.
  const stored = { cost: 'Z-12', depth: '12.5', shift: ['s2', 's1'], weather: 'w1', gone: 'x' }
  const { shift, weather, input, values } = await opened(stored)
  expect(input('Hloubka').find('input').element.value).toBe('12,5')
  expect([shift.props('modelValue'), weather.props('modelValue')]).toEqual(['s2', ['w1']])
  expect(values()).toEqual(stored)
  // Clearing stores null under the key instead of dropping it, and the other keys stay as they
  // were.
  shift.vm.$emit('update:modelValue', null)
  await flushPromises()
  expect(values()).toEqual({ ...stored, shift: null })
})

test('a value that was taken off its list is told as long as the record holds it', async () => {
  const { shift } = await opened({ shift: 'gone' })
  const texts = () => (shift.props('items') as { text: string }[]).map(({ text }) => text)
  expect(texts()).toEqual(['1, ranní', ', noční', ', odpolední'])
  // Once the record holds 's1', nothing in it is outside the offered list, so the third text goes.
  shift.vm.$emit('update:modelValue', 's1')
  await flushPromises()
  expect(texts()).toEqual(['1, ranní', ', noční'])
})

test('what no list knows is not told by its id', async () => {
  const { shift, weather } = await opened({ shift: 'stranger', weather: ['w1', 'stranger'] })
  expect([shift.props('modelValue'), weather.props('modelValue')]).toEqual([null, ['w1']])
})

test('a farm without attributes of its own has no inputs for them', async () => {
  // Must come before `opened()`, as the form asks while it is being mounted; from here on each
  // call is rejected with the 404.
  isBuilt = false
  expect((await opened()).form.findAllComponents(VTextField)).toEqual([])
})

test('without a signal a list says that it waits for one, instead of loading for hours', async () => {
  // Both enumeration methods have 'Enumeration' in their names and never settle, while the
  // attributes themselves are still answered. So the inputs appear, but their lists stay without
  // values.
  setRoad(({ name }) =>
    name.includes('Enumeration') ? new Promise(() => {}) : Promise.resolve(answers[name]?.({}) as object),
  )
  const { shift } = await opened()
  expect([shift.props('loading'), shift.props('noDataText')]).toEqual([false, 'common.waitsForConnection'])
})
