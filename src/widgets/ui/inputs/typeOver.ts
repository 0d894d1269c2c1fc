/**
 * Whoever taps on what stands in a field and types means another value. The first tap alone: with the next he looks for a
 * place in it.
 */
export function useTypeOver(isWhole: (text: string) => boolean) {
  let tapped: string | undefined
  let input: HTMLInputElement | undefined
  /** The kit puts the cursor somewhere itself. */
  const selectAll = () => setTimeout(() => input === document.activeElement && input?.select(), 50)
  return {
    selectAll,
    tapped({ target }: MouseEvent): void {
      if (!(target instanceof HTMLInputElement)) return
      input = target
      const { value } = input
      if (value !== tapped && isWhole(value)) selectAll()
      tapped = value
    },
    left: () => void (tapped = undefined),
  }
}
