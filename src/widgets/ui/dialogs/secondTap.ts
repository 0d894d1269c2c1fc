/** Milliseconds and pixels between two taps of an impatient thumb. */
const SOON = 500
const NEAR = 40
/** A list closes with each choice, and the next field lies right beside it: only who still taps the same place means that. */
const NEAR_IN_LIST = 20

interface Tap {
  at: number
  x: number
  y: number
  window: Element | null
  control: Element | null
  look: string
  /** Where the control was. */
  place: DOMRect | undefined
}
let first: Tap | undefined
let isSwallowed = false
/** A busy page hears of the tap itself only later. */
let finger = { isTouch: false, at: 0 }

const within = (target: EventTarget | null, selector: string) =>
  target instanceof Element ? target.closest(selector) : null
const windowOf = (target: EventTarget | null) => within(target, '.v-overlay, .v-navigation-drawer, .page')

const controlOf = (target: EventTarget | null) => within(target, 'a, button')
const lookOf = (control: Element | null) =>
  `${control?.textContent ?? ''} ${control?.querySelector('path')?.getAttribute('d') ?? ''}`

/** A mouse counts its own clicks; a thumb's are all first ones. */
function isSecond({ at, x, y, window }: Tap, { detail, clientX, clientY }: MouseEvent): boolean {
  if (finger.at - at >= SOON) return false
  const near = window?.matches('.v-menu') ? NEAR_IN_LIST : NEAR
  return finger.isTouch ? Math.hypot(clientX - x, clientY - y) < near : detail > 1
}

/**
 * Something else lies where the button was. Whoever takes out row after row finds the same button of the next one there, and
 * means that.
 */
const hasGone = ({ control, look, place }: Tap, { target, clientX: x, clientY: y }: MouseEvent) =>
  !!place &&
  !control!.contains(target as Node) &&
  look !== lookOf(controlOf(target)) &&
  x >= place.left &&
  x <= place.right &&
  y >= place.top &&
  y <= place.bottom

function swallow(event: MouseEvent): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}

function press(event: MouseEvent): void {
  const { target, clientX: x, clientY: y } = event
  const window = windowOf(target)
  isSwallowed = !!first && isSecond(first, event) && (first.window !== window || hasGone(first, event))
  if (isSwallowed) {
    // whoever goes on tapping still means the same
    first!.at = finger.at
    return swallow(event)
  }
  const control = controlOf(target)
  first = { at: finger.at, x, y, window, control, look: lookOf(control), place: control?.getBoundingClientRect() }
}

/**
 * Whoever taps twice means what he saw the first time. When that has closed a window, opened one, led to another page or moved
 * away, the second tap is lost, and doesn't press what lies there now. The keyboard presses without a pointer, and isn't held up.
 */
addEventListener(
  'pointerdown',
  ({ pointerType, timeStamp }) => (finger = { isTouch: pointerType === 'touch', at: timeStamp }),
  true,
)
addEventListener('mousedown', press, true)
addEventListener('click', event => void (event.detail > 0 && isSwallowed && swallow(event)), true)
