import { onBeforeUnmount, onMounted, type Ref } from 'vue'

/** Less than this is a click of an unsteady hand. */
const STILL = 5

/** The mouse pulls what scrolls, as a finger does. */
export function useDragScroll(place: Readonly<Ref<HTMLElement | null>>): void {
  let begun: { x: number; y: number; left: number; top: number; isDragged: boolean } | undefined

  function begin({ button, clientX: x, clientY: y, pointerType, target }: PointerEvent) {
    const body = place.value!
    if (button || pointerType !== 'mouse' || (target as Element).closest('input, label')) return
    // its own scroll bars are pulled by themselves
    const { left, top } = body.getBoundingClientRect()
    if (x > left + body.clientWidth || y > top + body.clientHeight) return
    begun = { x, y, left: body.scrollLeft, top: body.scrollTop, isDragged: false }
  }
  function pull({ clientX, clientY, buttons }: PointerEvent) {
    if (!buttons) begun = undefined
    if (!begun) return
    const [x, y] = [clientX - begun.x, clientY - begun.y]
    begun.isDragged ||= Math.hypot(x, y) > STILL
    if (begun.isDragged) place.value!.scrollTo(begun.left - x, begun.top - y)
  }
  /** Where the hand lets go, nothing is to be opened. */
  function letGo(event: MouseEvent) {
    if (begun?.isDragged) {
      event.stopPropagation()
      event.preventDefault()
    }
    begun = undefined
  }
  const noGhost = (event: Event) => event.preventDefault()

  onMounted(() => {
    const body = place.value!
    body.addEventListener('pointerdown', begin)
    body.addEventListener('click', letGo, true)
    body.addEventListener('dragstart', noGhost)
    addEventListener('pointermove', pull)
  })
  onBeforeUnmount(() => removeEventListener('pointermove', pull))
}
