import { MImplements } from './implementRecords.ts'
import { Machines } from './machineRecords.ts'

/** Metres, where nothing is known of the implement. */
export const USUAL_WIDTH = 3

/**
 * Metres that a machine works in one pass: by the implement that was on it, else by the one that always is, else by the
 * machine's own norm for this kind of work. Null when nothing of that is known.
 */
export function findImplementWidth(
  machineId: string | null | undefined,
  implementIds?: readonly string[] | null,
  activityType?: string | null,
): number | null {
  const machine = Machines.findOne(machineId ?? undefined)
  const used = MImplements.findOne(implementIds?.[0]) ?? MImplements.findOne(machine?.default_implement_id)
  const norm = machine?.fuel_cons?.find(({ activity_type }) => activity_type === activityType)
  return used?.width || norm?.aggregation_width || null
}
