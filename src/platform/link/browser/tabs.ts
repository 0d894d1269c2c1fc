/** Names this page, for what it has in hand on the device. */
export const thisTab = Math.random().toString(36).slice(2)
const ALIVE = 'orvana.tab.'
/** A tab in the background says that it is there once a minute at best. */
const SILENCE = 150_000

/** The page that this one has followed in its tab: the browser names it among the open ones for a while. */
const LEFT = 'orvana.leftPage'
const followed = sessionStorage.getItem(LEFT)

/** The browser itself knows at once which tabs have ended, but tells it neither on insecure pages nor within others' pages. */
export async function aliveTabs(): Promise<(name: string) => boolean> {
  const found = await (navigator.locks as LockManager | undefined)?.query().catch(() => undefined)
  if (!found) return name => Date.now() - Number(localStorage.getItem(ALIVE + name)) < SILENCE
  const held = new Set(found.held?.map(({ name }) => name))
  return name => name !== followed && held.has(ALIVE + name)
}

function beat(): void {
  try {
    localStorage.setItem(ALIVE + thisTab, String(Date.now()))
  } catch {
    // the device has no room left
  }
}

function keepBeating(): void {
  beat()
  setInterval(beat, 20_000)
  // whoever loads the page anew finds his work at once
  addEventListener('pagehide', () => localStorage.removeItem(ALIVE + thisTab))
  addEventListener('pageshow', beat)
}

export function tellAlive(): void {
  addEventListener('pagehide', () => sessionStorage.setItem(LEFT, thisTab))
  const locks = navigator.locks as LockManager | undefined
  // whoever writes to the device all the time has his next text put on the disk late
  if (locks) locks.request(ALIVE + thisTab, () => new Promise(() => {})).catch(keepBeating)
  else keepBeating()
}
