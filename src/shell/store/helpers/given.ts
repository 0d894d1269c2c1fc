// Nothing in this program calls what stands here: callers outside it do, by these names, and load this file for them. So
// neither the names nor what they are given and answer may change.

const BLOCK = '.js-simple-sticky'
const CONTAINER = '.js-simple-sticky-container'

/**
 * Keeps marked headings of long tables below the bar while their table is in sight. Pages call it when they scroll:
 * what scrolls sideways in a frame of its own can't be held by the style sheet alone.
 */
export function simpleSticky(): void {
  const toolbar = document.querySelector('.v-orv-toolbar')
  const offset = (innerWidth < 600 ? 56 : 65) + (toolbar?.getBoundingClientRect().height ?? 0)
  for (const block of document.querySelectorAll<HTMLElement>(BLOCK)) {
    const container = block.closest(CONTAINER)?.getBoundingClientRect()
    const top = container && shift(container, block.offsetHeight, offset)
    if (top !== undefined) Object.assign(block.style, { position: 'relative', top: `${top}px` })
  }
}

/** How far the block moves down in its container; nothing where it stays as it is. */
export function shift(
  { top, bottom }: { top: number; bottom: number },
  height: number,
  offset: number,
): number | undefined {
  if (top >= offset) return 0
  // a container that has left the page upwards takes its heading along
  return bottom - (top < 0 ? height : 0) > offset ? offset - top : undefined
}
