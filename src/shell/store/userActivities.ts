import { loadTypeNames, typeNames } from '../../activities/data/typeNames.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'

/** Codes of the built-in activity types and ids of the farm's own. */
export const getAllActivityTypesOptions = (): string[] => [
  ...ActivityType.PLANTS_EXTENDED,
  ...Object.keys(typeNames().own),
]

/**
 * Brings the names of activity types up to date: those of the farm's own, and with its accounting connected the codes
 * there. Never fails.
 */
export async function loadUserActivitiesAsync(): Promise<void> {
  try {
    await loadTypeNames()
  } catch (failure) {
    // the screens that wait for these names show without them
    console.error('Names of own activity types:', failure)
  }
}
