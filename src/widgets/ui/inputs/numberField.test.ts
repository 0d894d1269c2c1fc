// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { kit } from '../../testing.ts'
import NumberField from './NumberField.vue'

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
  await input.setValue('3,10')
  await input.trigger('blur')
  expect(input.element.value).toBe('3,1')
  for (const slip of ['abc', '5+5']) {
    await input.setValue(slip)
    await input.trigger('blur')
    expect(input.element.value).toBe(slip)
    await expect.poll(() => field.text()).toContain('widgets.number.unreadable')
  }
  await input.setValue('4')
  await field.setProps({ modelValue: 7 })
  expect(input.element.value).toBe('7')
})
