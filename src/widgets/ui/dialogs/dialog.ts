import { ref, watch, type Ref } from 'vue'
import { useReturnFocus } from './returnFocus.ts'

/**
 * The open flag of a dialog that the dialog service opened: it follows the service, and closing is told once, by what the
 * dialog emits or a function of its own.
 */
export function useDialog(given: () => boolean, closed: (event: 'close-dialog') => void): Ref<boolean> {
  const open = ref(given())
  watch(given, value => (open.value = value))
  watch(open, value => !value && closed('close-dialog'), { flush: 'sync' })
  useReturnFocus(open)
  return open
}
