const windows = '.v-overlay--active:not(.v-tooltip, .v-snackbar)'
const menu = '.v-navigation-drawer--active.v-navigation-drawer--temporary:not(.v-navigation-drawer--persistent)'

/** Of windows, lists of choices, calendars and the main menu the one that lies over all others, and so closes first. */
export function topmost(): HTMLElement | undefined {
  const height = ({ style }: HTMLElement) => Number(style.zIndex)
  const [highest] = [...document.querySelectorAll<HTMLElement>(windows)].sort((a, b) => height(b) - height(a))
  return highest ?? document.querySelector<HTMLElement>(menu) ?? undefined
}
