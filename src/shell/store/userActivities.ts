import { loadTypeNames } from '../../activities/data/typeNames.ts'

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
