import { stateOf } from '../../platform/browser.ts'
import { type Kind, KINDS } from './kinds.ts'

/** Waits for a change through the store of machines or of implements, as forms need it: what the server refuses is thrown. */
export async function mustSucceed<T>(kind: Kind, change: Promise<T>): Promise<T> {
  const answer = await change
  if (!answer) throw stateOf(KINDS[kind].store).refusal!
  return answer
}
