/** Listeners for a clock: whoever types "0800" in one go means its minutes too, which the kit takes for other hours. */
export function typedThrough() {
  let digits = 0
  function goOn({ target, currentTarget }: Event): void {
    const [hours, minutes] = (currentTarget as HTMLElement).querySelectorAll('input')
    if (target === hours && digits >= 2) minutes?.focus()
  }
  return {
    focusin: () => void (digits = 0),
    // the kit empties the whole box
    keydown: ({ key }: KeyboardEvent) => void (['Backspace', 'Delete'].includes(key) && (digits = 0)),
    beforeinput(event: InputEvent) {
      digits += /^\d+$/.exec(event.data ?? '')?.[0].length ?? 0
      // the kit has written it down itself, and no input follows
      if (event.defaultPrevented) goOn(event)
    },
    input: goOn,
  }
}
