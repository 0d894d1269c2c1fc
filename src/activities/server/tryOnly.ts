import { transact } from '../../platform/server.ts'

/** Gives what would come of a change, or fails as it would, and leaves nothing of it. */
export function tryOnly<R>(change: () => R): R {
  let outcome: R
  const tried = new Error('Only tried')
  try {
    return transact(() => {
      outcome = change()
      throw tried
    })
  } catch (failure) {
    if (failure === tried) return outcome!
    throw failure
  }
}
