const waiting: (() => void)[] = []

function next(): void {
  waiting.shift()?.()
  if (waiting.length) requestAnimationFrame(next)
}

/** Does a piece of drawing in a frame of its own, after those that wait: a long list grows while the page still scrolls. */
export function inItsFrame(work: () => void): void {
  waiting.push(work)
  if (waiting.length === 1) requestAnimationFrame(next)
}
