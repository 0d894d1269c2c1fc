// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { createVuetify } from 'vuetify'
import * as components from 'vuetify/components'
import { defaults } from './defaults.ts'

test.each(['VSelect', 'VAutocomplete'] as const)('%s shows no id while the names are on their way', async kind => {
  const id = '6b34539a8f9bfa745b0465e6'
  const select = mount(components[kind] as never, {
    global: { plugins: [createVuetify({ components, defaults })] },
    props: { modelValue: id, items: [] } as never,
  })
  expect(select.text()).not.toContain(id)
  await select.setProps({ items: [{ value: id, title: 'Jan Novák' }] } as never)
  expect(select.text()).toContain('Jan Novák')
})
