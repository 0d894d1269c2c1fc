import { currentUser } from '../../../accounts/data/users.ts'
import type { ViewSettings } from '../../data/deviceSettings.ts'
import type { Machine } from '../../data/trackers.ts'

/** How a track of one colour is drawn. */
export function lookOf(machine: Machine | undefined): { color: string; spacing: number | undefined } {
  const { trackColorEncodingMode } = (currentUser()?.profile?.views as { map?: ViewSettings } | undefined)?.map ?? {}
  const own = trackColorEncodingMode === 'machine' ? machine?.theme?.color : undefined
  return { color: own ?? '#ffffff', spacing: machine?.track_arrow_spacing }
}

/** A month ago or longer, so that it may take the server a while. */
export const isOld = (from: Date): boolean => Date.now() - from.getTime() >= 30 * 86_400_000
