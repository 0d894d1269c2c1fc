/** Listeners for a clock: whoever types "0800" or "730" in one go means its minutes too, which the kit takes for other hours. */
export function typedThrough() {
  let digits = ''
  const begin = () => void (digits = '')
  /** The kit adds digits to a minute below six that is there already: of 10 typed over 04 it makes 00. */
  function typeMinutes(event: InputEvent): void {
    const box = event.target as HTMLInputElement
    const [, minutes] = (event.currentTarget as HTMLElement).querySelectorAll('input')
    if (box !== minutes || !event.cancelable || !/^\d$/.test(event.data ?? '')) return
    event.preventDefault()
    event.stopPropagation()
    digits = /^[0-5]$/.test(digits) ? digits + event.data : event.data!
    box.value = digits.padStart(2, '0')
    box.dispatchEvent(new Event('input', { bubbles: true }))
  }
  function goOn({ target, currentTarget }: Event): void {
    const [hours, minutes] = (currentTarget as HTMLElement).querySelectorAll('input')
    // no hour goes on after a 3
    if (target === hours && (digits.length > 1 || digits > '2')) minutes?.focus()
  }
  return {
    focusin: begin,
    beforeinputCapture: typeMinutes,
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
