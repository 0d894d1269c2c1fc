import { onScopeDispose } from 'vue'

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

/** A phone would cover what is found with its own keyboard. */
export const hasKeyboard = (): boolean => matchMedia('(hover: hover)').matches
