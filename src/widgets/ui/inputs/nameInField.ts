/**
 * Whoever taps on the name of what is chosen and types means another one. The first tap alone: with the next he looks for a
 * place in it.
 */
export function useNameInField(isName: (text: string) => boolean) {
  let tappedName: string | undefined
  let input: HTMLInputElement | undefined
  /** The kit puts the cursor somewhere itself. */
  const selectAll = () => setTimeout(() => input === document.activeElement && input?.select(), 50)
  return {
    selectAll,
    tapped({ target }: MouseEvent): void {
      if (!(target instanceof HTMLInputElement)) return
      input = target
      const { value: name } = input
      if (name !== tappedName && isName(name)) selectAll()
      tappedName = name
    },
    left: () => void (tappedName = undefined),
  }
}
