import { as, list, method, record, text } from '../../platform/data.ts'
import { SEE_ACTIVITIES } from './rights.ts'

/** Which of these works have ended, and so can be merged: whoever selects a whole list has seen few of its records. */
export const getClosed = method('Orvana_Activities_GetClosed', {
  args: [record({ ids: list(text()).max(1000) })],
  may: SEE_ACTIVITIES,
  on: 'server',
  gives: as<string[]>(),
})

/** Of works that were chosen as proposals those that a colleague has confirmed since: they are no longer meant. */
export const getTakenOver = method('Orvana_Activities_GetTakenOver', {
  args: [record({ ids: list(text()).max(1000) })],
  may: SEE_ACTIVITIES,
  on: 'server',
  gives: as<string[]>(),
})
