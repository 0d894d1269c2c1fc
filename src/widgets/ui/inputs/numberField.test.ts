// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { nextTick } from 'vue'
import { kit } from '../../testing.ts'
import NumberField from './NumberField.vue'
import VOrvTextFieldNumber from './VOrvTextFieldNumber.vue'

// The holder hands each typed number straight back as a prop. If the field wrote that into its
// text, "3," would lose its comma and 3,05 could never be typed.
test('a number counts as soon as it is typed, and what is being typed stays as it is', async () => {
  const field = mount(NumberField, {
    props: {
      modelValue: 12.5 as number | null,
      // as where an emptied field counts as zero
      'onUpdate:modelValue': (value?: number | null) => field.setProps({ modelValue: value ?? 0 }),
    },
    global: { plugins: [kit()] },
  })
  const input = field.get('input')
  // One continuous piece of typing, so the order matters: from "3" to "3,0" the number stays 3
  // while the text grows. The emptied field stays empty although its holder says 0.
  for (const [typed, value] of [
    ['', 0],
    ['3', 3],
    ['3,', 3],
    ['3,0', 3],
    ['3,05', 3.05],
  ] as const) {
    await input.setValue(typed)
    expect(field.props('modelValue')).toBe(value)
    expect(input.element.value).toBe(typed)
  }
  // Leaving the field is what tidies the text: 3,10 is the number 3.1 and is written 3,1.
  await input.setValue('3,10')
  await input.trigger('blur')
  expect(input.element.value).toBe('3,1')
  // Text that can't be read is left as typed, and a sum isn't worked out. The message is awaited
  // because it may show up later than the blur.
  for (const slip of ['abc', '5+5']) {
    await input.setValue(slip)
    await input.trigger('blur')
    expect(input.element.value).toBe(slip)
    await expect.poll(() => field.text()).toContain('widgets.number.unreadable')
  }
  // A number from outside that isn't the typed one replaces the text, even without a blur.
  await input.setValue('4')
  await field.setProps({ modelValue: 7 })
  expect(input.element.value).toBe('7')
})

test.each([
  ['NumberField', NumberField],
  ['VOrvTextFieldNumber', VOrvTextFieldNumber],
])('%s: the first tap marks the number, and looks for a place in what is being typed', async (_, component) => {
  const field = mount(component as typeof NumberField, {
    props: {
      modelValue: 150 as number | null,
      'onUpdate:modelValue': (value?: number | null) => field.setProps({ modelValue: value ?? null }),
    },
    global: { plugins: [kit()] },
    attachTo: document.body,
  })
  const input = field.get('input')
  /** What the next digit takes the place of, if the cursor was put behind the first one. */
  async function replacedAfterTap(from = 1, to = from) {
    // Focus comes first and the cursor after it, so that a selection made on focus doesn't cover
    // the range asked for here.
    input.element.focus()
    input.element.setSelectionRange(from, to)
    // A MouseEvent has no pointerType of its own, so it is put on by hand.
    const tap = new MouseEvent('click', { bubbles: true, detail: 1 })
    input.element.dispatchEvent(Object.assign(tap, { pointerType: 'touch' }))
    // Outlasts the 50 ms after which useTypeOver marks the text once more.
    await new Promise(resolve => setTimeout(resolve, 60))
    return input.element.value.slice(input.element.selectionStart!, input.element.selectionEnd!)
  }
  // the browser itself leaves all of it marked when a finger taps once more
  expect([await replacedAfterTap(), await replacedAfterTap(0, 3)]).toEqual(['150', ''])
  // Leaving the field makes the next tap a first one again.
  input.element.blur()
  // whoever draws over a digit means that one
  expect(await replacedAfterTap(1, 2)).toBe('5')
  // A number that is still being typed isn't marked by a tap; once it is left and tidied, it is.
  await input.setValue('1800')
  expect(await replacedAfterTap()).toBe('')
  input.element.blur()
  await nextTick()
  expect(await replacedAfterTap()).toBe('1\u00a0800')
  field.unmount()
})

test('a field that was emptied stays so until it is left, though its holder goes back to the number before', async () => {
  const field = mount(NumberField, {
    props: {
      modelValue: 4.5 as number | null,
      'onUpdate:modelValue': (value?: number | null) => field.setProps({ modelValue: value ?? 4.5 }),
    },
    global: { plugins: [kit()] },
  })
  const input = field.get('input')
  // The 4 in between matters: it moves the holder away from 4.5, so that emptying the field really
  // changes the prop back.
  for (const typed of ['4', '']) await input.setValue(typed)
  // the next digit would stand behind it
  expect(input.element.value).toBe('')
  await input.trigger('blur')
  expect(input.element.value).toBe('4,5')
})
