// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { kit } from '../../testing.ts'
import EditableText from './EditableText.vue'

// Focus works only on elements that stand in the document, hence attachTo, and unmount takes the
// field out again.
test.each(['enter', 'esc'])('after %s a keyboard goes on at the pencil', async key => {
  const props = { text: 'U rybníka', onConfirm: () => {} }
  const name = mount(EditableText, { props, attachTo: document.body, global: { plugins: [kit()] } })
  name.get('button').element.focus()
  await name.get('button').trigger('click')
  name.get('input').element.focus()
  await name.get('input').trigger(`keydown.${key}`)
  // The button is looked up anew on each try, as focus may come back only after a redraw.
  await vi.waitFor(() => expect(document.activeElement).toBe(name.get('button').element))
  name.unmount()
})
