import type { Directive } from 'vue'
import { applyMask, fillGroups } from '../../data/masks.ts'

const masks = new WeakMap<HTMLElement, string>()

/**
 * `v-mask="'##.##.####'"` on a text field or an input. It rewrites the text before the field itself reads it, so the
 * field only ever hands on masked text, and the cursor stays behind the digit that was typed.
 */
export const vMask: Directive<HTMLElement, string> = {
  beforeMount(root, { value }) {
    masks.set(root, value)
    root.addEventListener('input', event => maskInput(event, masks.get(root) ?? value), { capture: true })
  },
  updated: (root, { value }) => void masks.set(root, value),
}

function maskInput(event: Event, mask: string) {
  const input = event.target as HTMLInputElement
  const kind = event instanceof InputEvent ? event.inputType : ''
  const deleting = kind.startsWith('delete')
  const text = kind === 'insertFromPaste' ? fillGroups(input.value, mask) : input.value
  const cursor = input.selectionStart ?? text.length
  const atEnd = cursor === input.value.length
  const masked = applyMask(text, mask, deleting)
  if (masked === input.value) return
  const before = deleting ? input.value.slice(0, cursor) : applyMask(text.slice(0, cursor), mask)
  input.value = masked
  const place = atEnd ? masked.length : Math.min(before.length, masked.length)
  input.setSelectionRange(place, place)
}
