/** Milliseconds and pixels between two taps of an impatient thumb. */
const SOON = 500
const NEAR = 40

interface Tap {
  at: number
  x: number
  y: number
  window: Element | null
  control: Element | null
}
let first: Tap | undefined
/** When a tap was last swallowed: its click follows. */
let swallowedAt = -SOON
let isTouch = false

const within = (target: EventTarget | null, selector: string) =>
  target instanceof Element ? target.closest(selector) : null
const windowOf = (target: EventTarget | null) => within(target, '.v-overlay, .v-navigation-drawer, .page')

function swallow(event: MouseEvent): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}

/** A mouse counts its own clicks; a thumb's are all first ones. */
const isSecond = ({ at, x, y }: Tap, { detail, timeStamp, clientX, clientY }: MouseEvent) =>
  timeStamp - at < SOON && (isTouch ? Math.hypot(clientX - x, clientY - y) < NEAR : detail > 1)

function press(event: MouseEvent): void {
  const { target, timeStamp: at, clientX: x, clientY: y } = event
  const window = windowOf(target)
  if (first && isSecond(first, event) && (first.window !== window || first.control?.isConnected === false)) {
    // a third one is no more meant than the second
    first.at = swallowedAt = at
    return swallow(event)
  }
  first = { at, x, y, window, control: within(target, 'a, button') }
  swallowedAt = -SOON
}

/**
 * Whoever taps twice means what he saw the first time. When that has closed a window, opened one or led to another page, the
 * second tap is lost, and doesn't press what lies there now. The keyboard presses without a pointer, and isn't held up.
 */
addEventListener('pointerdown', ({ pointerType }) => (isTouch = pointerType === 'touch'), true)
addEventListener('mousedown', press, true)
addEventListener(
  'click',
  event => void (event.detail > 0 && event.timeStamp - swallowedAt < SOON && swallow(event)),
  true,
)
