import { nextTick } from 'vue'

/** Milliseconds of a frame that go to drawing; laying out and painting it takes the browser many times as long. */
const SHARE = 1

const waiting = new Set<() => void>()
let drawing = false

async function draw(): Promise<void> {
  const begun = performance.now()
  for (const work of waiting) {
    waiting.delete(work)
    work()
    await nextTick()
    if (performance.now() - begun > SHARE) break
  }
  drawing = waiting.size > 0
  if (drawing) requestAnimationFrame(() => void draw())
}

/**
 * Draws pieces of a long list, as many in a frame as the device can do, so that the page scrolls while it grows. Gives what
 * takes the piece back.
 */
export function inItsFrame(work: () => void): () => void {
  waiting.add(work)
  if (!drawing) {
    drawing = true
    requestAnimationFrame(() => void draw())
  }
  return () => void waiting.delete(work)
}
