import { nextTick, onScopeDispose, type Ref, shallowRef, watch } from 'vue'

const RETRY = 100
/** A tap is over only when what was tapped has had its turn. */
const AFTER_TAP = 300

/** Whether a finger is down, or was a moment ago. */
function useFinger(): () => boolean {
  let isDown = false
  let lifted = 0
  const down = () => void (isDown = true)
  const up = () => {
    isDown = false
    lifted = Date.now()
  }
  // a finger that scrolls cancels its pointer, but goes on touching
  const heard = { pointerdown: down, pointerup: up, touchend: up, touchcancel: up }
  for (const [name, hear] of Object.entries(heard)) addEventListener(name, hear, { capture: true, passive: true })
  onScopeDispose(() => {
    for (const [name, hear] of Object.entries(heard)) removeEventListener(name, hear, { capture: true })
  })
  return () => isDown || Date.now() - lifted < AFTER_TAP
}

/** The cards that can be read, with where they stand; none while the list's beginning is in sight. */
function inSight(place: HTMLElement): [HTMLElement, number][] {
  const header = parseFloat(getComputedStyle(place).getPropertyValue('--v-layout-top')) || 0
  const cards = [...place.querySelectorAll<HTMLElement>('[data-id]')]
  const first = cards.findIndex(card => card.getBoundingClientRect().top >= header)
  return first > 0 ? cards.slice(first, first + 20).map(card => [card, card.getBoundingClientRect().top]) : []
}

/**
 * What a list shows. What others save waits while a finger is down or a menu is open, and whatever comes or goes above
 * the place where somebody reads, that place stays where it is. An answer to another `question` shows at once.
 */
export function useSteady<T>(
  place: Readonly<Ref<HTMLElement | null>>,
  wanted: () => T,
  question: () => string,
): Readonly<Ref<T>> {
  const shown = shallowRef(wanted())
  const isTouched = useFinger()
  const isBusy = () => isTouched() || !!document.querySelector('.v-menu.v-overlay--active')
  let isAsked = true
  let timer: ReturnType<typeof setTimeout> | undefined

  async function show() {
    clearTimeout(timer)
    if (!isAsked && isBusy()) return void (timer = setTimeout(show, RETRY))
    isAsked = false
    const read = place.value ? inSight(place.value) : []
    // browsers that hold the place themselves would do it twice
    document.documentElement.style.overflowAnchor = 'none'
    shown.value = wanted()
    await nextTick()
    const [card, top] = read.find(([card]) => card.isConnected) ?? []
    if (card) scrollBy(0, card.getBoundingClientRect().top - top!)
    requestAnimationFrame(() => (document.documentElement.style.overflowAnchor = ''))
  }
  watch(question, () => (isAsked = true), { flush: 'sync' })
  watch(wanted, show)
  onScopeDispose(() => clearTimeout(timer))
  return shown
}
