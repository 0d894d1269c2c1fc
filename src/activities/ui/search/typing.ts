import { onScopeDispose, ref, watch } from 'vue'

const PAUSE = 250

/** Asks once typing pauses. */
export function useTyping(ask: () => unknown): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  onScopeDispose(() => clearTimeout(timer))
  return () => {
    clearTimeout(timer)
    timer = setTimeout(ask, PAUSE)
  }
}

const ahead = ref('')
/** Letters typed into a field that only opens a search are the first ones of what is looked for. */
export function typeAhead(event: KeyboardEvent, open: () => void): void {
  if (event.key.trim().length !== 1 || event.ctrlKey || event.altKey || event.metaKey) return
  event.preventDefault()
  ahead.value += event.key
  open()
}
export const useTypedAhead = (take: (letters: string) => void) =>
  watch(
    ahead,
    letters => {
      if (!letters) return
      ahead.value = ''
      take(letters)
    },
    { immediate: true },
  )

/** A phone would cover what is found with its own keyboard. */
export const hasKeyboard = (): boolean => matchMedia('(hover: hover)').matches
