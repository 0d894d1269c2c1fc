/** Ahead of the real one, and of the last time, as work may have begun before. */
let clock = 1e9

/**
 * How often others have their turn while this goes on, if each look at the clock takes a millisecond; `inEach` is what one
 * of them does then.
 */
export async function turnsDuring(work: () => Promise<unknown>, inEach = (): unknown => undefined): Promise<number> {
  let [turns, isOver] = [0, false]
  const count = () => {
    turns++
    inEach()
    if (!isOver) setImmediate(count)
  }
  const { now } = performance
  performance.now = () => clock++
  count()
  try {
    await work()
  } finally {
    isOver = true
    performance.now = now
  }
  return turns
}
