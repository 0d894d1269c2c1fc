import { turn } from '../../platform/server.ts'

const PORTION = 25

/** Works through a long list bit by bit, so that others get their turn in between. Each portion stands by itself. */
export async function inPortions<T>(all: readonly T[], work: (portion: T[]) => void): Promise<void> {
  for (let i = 0; i < all.length; i += PORTION) {
    await turn()
    work(all.slice(i, i + PORTION))
  }
}
