/** What isn't of the kit says by a class of its own that it is open. */
const windows = '.v-overlay--active:not(.v-tooltip, .v-snackbar), .over-page'
const menu = '.v-navigation-drawer--active.v-navigation-drawer--temporary:not(.v-navigation-drawer--persistent)'

export const OVER_PAGE = 'over-page'
/** Said by it when it has opened or closed: going back then closes it, also where there is no page to go back to. */
export const tellOfWindow = (): boolean => dispatchEvent(new Event(OVER_PAGE))

export const LEAVES_PAGE = 'leaves-page'
/** Goes so many steps back, whatever somebody has opened over the page meanwhile: that holds up his own going back alone. */
export function leaveBy(steps: number): void {
  dispatchEvent(new Event(LEAVES_PAGE))
  history.go(-steps)
}

/** Of windows, lists of choices, calendars and the main menu the one that lies over all others, and so closes first. */
export function topmost(): HTMLElement | undefined {
  const height = (lying: HTMLElement) => Number(getComputedStyle(lying).zIndex) || 0
  const all = [...document.querySelectorAll<HTMLElement>(`${windows}, ${menu}`)]
  return all.sort((a, b) => height(a) - height(b)).at(-1)
}
