import { setImmediate } from 'node:timers/promises'

const PORTION = 25

let last: Promise<unknown> = Promise.resolve()
/** All who have much to do stand in one line, so that each time only one of them keeps the others waiting. */
const turn = () => (last = last.then(() => setImmediate()))

/** Works through a long list bit by bit, so that others get their turn in between. Each portion stands by itself. */
export async function inPortions<T>(all: readonly T[], work: (portion: T[]) => void): Promise<void> {
  for (let i = 0; i < all.length; i += PORTION) {
    await turn()
    work(all.slice(i, i + PORTION))
  }
}
