/**
 * Whoever taps on what stands in a field and types means another value. The first tap alone: with the next he looks for a
 * place in it.
 */
export function useTypeOver(isWhole: (text: string) => boolean) {
  let tapped: string | undefined
  let input: HTMLInputElement | undefined
  const select = () => input === document.activeElement && input?.select()
  /** The kit puts the cursor somewhere itself. */
  const selectAll = () => setTimeout(select, 50)
  /** A browser leaves marked what a finger taps on, and nobody would get between its digits. */
  function putCursor(field: HTMLInputElement, { clientX, clientY }: MouseEvent): void {
    const place = document.caretPositionFromPoint?.(clientX, clientY)
    const at = place?.offsetNode === field ? place.offset : field.value.length
    field.setSelectionRange(at, at)
  }
  return {
    selectAll,
    tapped(event: MouseEvent): void {
      const { target, detail } = event
      if (!(target instanceof HTMLInputElement)) return
      input = target
      const { value, selectionStart, selectionEnd } = target
      const marked = Number(selectionEnd) - Number(selectionStart)
      // whoever has drawn over a part of it means that part
      const isPartMarked = marked > 0 && marked < value.length
      if (value !== tapped && !isPartMarked && isWhole(value)) {
        select()
        // whoever is quick has typed by then
        setTimeout(() => target.value === value && select(), 50)
      } else if (value && marked === value.length && detail === 1 && (event as PointerEvent).pointerType === 'touch') {
        putCursor(target, event)
      }
      tapped = value
    },
    left: () => void (tapped = undefined),
  }
}
