/*
 * Offers the kinds of input that fit a type of activity, as options with a translated label and
 * the value to store. The options are built anew on each call, so the labels are looked up then.
 */
import { textTable } from '../../../platform/data.ts'
import { ActivityType } from './activityTypes.ts'

const nameOf = textTable('packages.farm-lib.inputTypes.', [
  'pasture',
  'stalling',
  'workWithAnimals',
  'crop',
  'fertilizer',
  'protection',
  'other',
])

export type InputType = 'pasture' | 'stalling' | 'work_with_animals' | 'crop' | 'fertilizer' | 'protection' | 'other'

/**
 * The text key is in camel case while the value has underscores, hence the one exception.
 */
const option = (value: InputType) => ({
  label: nameOf(value === 'work_with_animals' ? 'workWithAnimals' : value),
  value,
})

/** What may be entered as used up, or as animals taking part, in an activity of this type. */
export function inputTypes(activityType?: string): { label: string; value: InputType }[] {
  switch (activityType) {
    case ActivityType.PASTURING:
      return [option('pasture')]
    case ActivityType.STALLING:
      return [option('stalling')]
    case 'work_with_animals':
      return [option('work_with_animals')]
    // A missing type, or one that a farm made itself, gets these four as well.
    default:
      return [option('crop'), option('fertilizer'), option('protection'), option('other')]
  }
}
