/** Listeners for a clock: whoever types "0800" or "730" in one go means its minutes too, which the kit takes for other hours. */
export function typedThrough() {
  let digits = ''
  const begin = () => void (digits = '')
  function goOn({ target, currentTarget }: Event): void {
    const [hours, minutes] = (currentTarget as HTMLElement).querySelectorAll('input')
    // no hour goes on after a 3
    if (target === hours && (digits.length > 1 || digits > '2')) minutes?.focus()
  }
  return {
    focusin: begin,
    click: begin,
    // the kit empties the whole box
    keydown: ({ key }: KeyboardEvent) => void (['Backspace', 'Delete'].includes(key) && begin()),
    beforeinput(event: InputEvent) {
      digits += /^\d+$/.exec(event.data ?? '')?.[0] ?? ''
      // the kit has written it down itself, and no input follows
      if (event.defaultPrevented) goOn(event)
    },
    input: goOn,
  }
}
