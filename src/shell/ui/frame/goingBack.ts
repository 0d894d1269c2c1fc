import { inject, onScopeDispose, watch } from 'vue'
import { routerKey } from 'vue-router'
import { session } from '../../../platform/browser.ts'
import { asksToLeave, LEAVES_PAGE, mayLeave, OVER_PAGE, topmost } from '../../../widgets/offers.ts'

/** What the router keeps with each step of the browser's history, and whether the step is there for a window. */
interface Step {
  position: number
  back: string | null
  forWindow?: boolean | undefined
}
const here = () => (history.state ?? {}) as Partial<Step>
/** The router counts pages alone, so a window's step has the number of the page before it. */
const placeOf = ({ position = 0, forWindow }: Partial<Step>) => position + Number(!!forWindow)

/** Milliseconds after which the page is taken to stay. */
const TO_LEAVE = 10_000

/** Where the kit draws whatever lies over the page; it takes the one that is there. */
function placeOfWindows(): Element {
  const name = 'v-overlay-container'
  const place = document.querySelector(`body > .${name}`) ?? document.createElement('div')
  place.classList.add(name)
  if (!place.isConnected) document.body.append(place)
  return place
}

/**
 * Going back, by the browser's button or a phone's gesture, does to what lies over the page what Escape does; the page
 * changes only once nothing lies over it.
 *
 * Whoever has just opened the program has no step in it to go back from, and his browser would end it with all that is
 * open. There a window has a step of its own, at the same address, for as long as it is open.
 */
export function useGoingBack(): void {
  const router = inject(routerKey)!
  const steps = router.options.history
  const address = () => router.currentRoute.value.fullPath
  /** On the way to a step, which may take several goes if somebody goes on stepping. */
  let way: { to: number; arrived: () => void } | undefined
  let givenBack: Promise<void> | undefined
  /** Where a slow browser may still arrive with a step that was given back: nobody has gone there to close anything. */
  let overdue: number | undefined
  /** Where the browser is to be, now that a window has its step. */
  let isAside = !!here().forWindow
  let isPassing = false
  let isLeaving = false
  /** The browser is fetching what comes after the program, and one step back would call that off. */
  let isEnding = false

  function stepped(event: Event): void {
    if (here().position === undefined) return
    const at = placeOf(here())
    if (!way && at === overdue) {
      event.preventDefault()
      return stepIsBack()
    }
    if (!way) {
      const asks = !topmost() && asksAtTheEnd()
      if (isPassing || !(topmost() || asks)) {
        isPassing = false
        isAside = !!here().forWindow
        return
      }
      const { position } = steps.state as unknown as Step
      const to = placeOf({ position, forWindow: isAside })
      way = { to, arrived: () => void (asks ? leave(at - to) : close(at - to)) }
    }
    // the router learns only of steps that change the page
    event.preventDefault()
    if (at !== way.to) return history.go(way.to - at)
    const { arrived } = way
    way = undefined
    arrived()
  }

  /** A question that waits at the first page would lose to the browser's own with one more step back. */
  const asksAtTheEnd = () => !here().back && location.pathname !== router.currentRoute.value.path && asksToLeave()
  async function leave(by: number): Promise<void> {
    const left = address()
    if (!(await mayLeave()) || address() !== left) return
    isPassing = true
    history.go(by)
  }

  function close(by: number): void {
    const top = topmost()
    if (!top) return follow()
    const target = top.contains(document.activeElement) ? top : document.body
    target.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
    setTimeout(() => {
      // what floats beside the page and doesn't know the key keeps nobody there
      if (topmost() !== top || top.querySelector(':scope > .v-overlay__scrim')) return
      isPassing = true
      history.go(by)
    })
  }

  function follow(): void {
    const { back, forWindow } = here()
    if (way || isLeaving || (back && !forWindow)) return
    // the browser's word that it leaves may still stand in the queue
    if (!topmost()) return void (forWindow && setTimeout(followClosed))
    // it is still here
    isEnding = false
    if (forWindow) return
    isAside = true
    history.pushState({ ...history.state, forWindow: true }, '')
  }
  function followClosed(): void {
    if (!isEnding && !way && !topmost() && here().forWindow) void giveStepBack()
  }
  function stepIsBack(): void {
    isAside = false
    overdue = undefined
    // the address may have changed while the window was open
    steps.replace(address(), { back: null, forWindow: undefined })
    follow()
  }
  function giveStepBack(): Promise<void> {
    // a page that is loaded anew while its window gets the step keeps this one alone, and one more leaves the program
    if (window.navigation && !navigation.canGoBack) {
      isAside = false
      history.replaceState({ ...history.state, forWindow: undefined }, '')
      return Promise.resolve()
    }
    return (givenBack ??= new Promise(done => {
      const end = () => {
        clearTimeout(timer)
        way = givenBack = undefined
        done()
      }
      const to = placeOf(here()) - 1
      // a page that waits for the step is not to wait for ever
      const timer = setTimeout(() => {
        overdue = to
        end()
      }, 3000)
      const arrived = () => {
        end()
        stepIsBack()
      }
      way = { to, arrived }
      history.go(-1)
    }))
  }

  const stop = [
    router.beforeEach(async () => {
      isLeaving = true
      if (here().forWindow) await giveStepBack()
    }),
    router.afterEach(() => {
      isLeaving = false
      overdue = undefined
      follow()
    }),
    router.onError(() => void (isLeaving = false)),
  ]
  const windows = new MutationObserver(follow)
  windows.observe(placeOfWindows(), { subtree: true, childList: true, attributeFilter: ['class'] })
  watch(() => session.get('sideMenuOpen'), follow, { flush: 'post' })
  follow()

  const ends = () => {
    isEnding = true
    // the link may have led to the telephone or the mail
    setTimeout(() => {
      isEnding = false
      follow()
    }, TO_LEAVE)
  }
  addEventListener('beforeunload', ends)
  addEventListener(OVER_PAGE, follow)
  const pass = () => void (isPassing = true)
  addEventListener(LEAVES_PAGE, pass)
  addEventListener('step', stepped)
  // the kit has a way of its own to close its windows, which overlooks steps whose address was set in place
  const hide = (event: PopStateEvent) => event.stopImmediatePropagation()
  addEventListener('popstate', hide)
  onScopeDispose(() => {
    stop.forEach(end => end())
    windows.disconnect()
    removeEventListener('beforeunload', ends)
    removeEventListener(OVER_PAGE, follow)
    removeEventListener(LEAVES_PAGE, pass)
    removeEventListener('step', stepped)
    removeEventListener('popstate', hide)
  })
}
