import { onScopeDispose, reactive } from 'vue'

/**
 * A floating window that follows mouse or finger. `:style="place"` goes on the window, the press handler on what it is
 * moved by; a delayed press first has to be held, so that the window's content can still be used.
 */
export function useMoving() {
  const state = reactive({ moving: false, x: 0, y: 0 })
  let timer: number | undefined
  let stop = () => {}

  function follow(start: PointerEvent) {
    state.moving = true
    let last = start
    const move = (event: PointerEvent) => {
      state.x += event.clientX - last.clientX
      state.y += event.clientY - last.clientY
      last = event
    }
    window.addEventListener('pointermove', move)
    stop = () => window.removeEventListener('pointermove', move)
  }

  function end() {
    clearTimeout(timer)
    stop()
    state.moving = false
    window.removeEventListener('pointerup', end)
    window.removeEventListener('pointercancel', end)
  }

  function press(event: PointerEvent, delay = 0) {
    end()
    if (delay) timer = window.setTimeout(() => follow(event), delay)
    else follow(event)
    window.addEventListener('pointerup', end)
    window.addEventListener('pointercancel', end)
  }

  onScopeDispose(end)
  return { state, press }
}
