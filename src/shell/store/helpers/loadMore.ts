/** Asks for more whenever somebody scrolls down to within `threshold` pixels of the end. */
export function loadMore(
  callback: () => void,
  threshold = 100,
  scrolled: Window | HTMLElement = window,
  content: HTMLElement = document.documentElement,
): { destroy: () => void } {
  let before = 0
  function scroll() {
    const place = scrolled instanceof Window ? scrolled.scrollY : scrolled.scrollTop
    const shown = scrolled instanceof Window ? scrolled.innerHeight : scrolled.clientHeight
    if (place + shown <= content.scrollHeight - threshold) return
    if (place > before) callback()
    before = place
  }
  scrolled.addEventListener('scroll', scroll, { passive: true })
  return { destroy: () => scrolled.removeEventListener('scroll', scroll) }
}
