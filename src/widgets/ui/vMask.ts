import type { Directive } from 'vue'
import { applyMask } from '../data/masks.ts'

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
  const deleting = event instanceof InputEvent && event.inputType.startsWith('delete')
  const cursor = input.selectionStart ?? input.value.length
  const atEnd = cursor === input.value.length
  const masked = applyMask(input.value, mask, deleting)
  if (masked === input.value) return
  const before = deleting ? input.value.slice(0, cursor) : applyMask(input.value.slice(0, cursor), mask)
  input.value = masked
  const place = atEnd ? masked.length : Math.min(before.length, masked.length)
  input.setSelectionRange(place, place)
}
