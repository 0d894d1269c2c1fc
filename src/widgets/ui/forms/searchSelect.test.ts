// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { createApp, h, nextTick, ref } from 'vue'
import type { Choice } from '../../../platform/data.ts'
import SearchSelect from './SearchSelect.vue'

interface Kit {
  items: Choice[]
  'onUpdate:modelValue': (value: unknown) => void
  'onUpdate:menu': (open: boolean) => void
}

test('several choices keep their names when a later search finds others', async () => {
  const value = ref<unknown>([])
  let answer: Choice[] = [{ label: 'Pšenice', value: 'p' }]
  let kit!: Kit
  const app = createApp(() =>
    h(SearchSelect, {
      search: async () => answer,
      modelValue: value.value,
      'onUpdate:modelValue': (next: unknown) => (value.value = next),
    }),
  )
  app.component('VAutocomplete', (_: unknown, { attrs }: { attrs: unknown }) => {
    kit = attrs as Kit
    return null
  })
  app.mount(document.createElement('div'))

  for (const [choice, chosen] of [
    [{ label: 'Pšenice', value: 'p' }, ['p']],
    [{ label: 'Ječmen', value: 'j' }, ['p', 'j']],
    [{ label: 'Řepka', value: 'r' }, ['p', 'j']],
  ] as const) {
    answer = [choice]
    kit['onUpdate:menu'](true)
    await new Promise(setImmediate)
    kit['onUpdate:modelValue']([...chosen])
    await nextTick()
  }
  expect(kit.items.map(({ label }) => label)).toEqual(['Pšenice', 'Ječmen', 'Řepka'])
})
