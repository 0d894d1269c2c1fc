import { computed } from 'vue'
import { formatDateShort } from '../../../core/data/formatting.ts'
import { writeNumber } from '../../../core/data/numbers.ts'
import { Units } from '../../../core/data/units.ts'
import { useAnswer } from '../../../platform/browser.ts'
import { t } from '../../../platform/data.ts'
import { ActivitiesApi, ActivityFilters } from '../../data/activities.ts'
import type { ActivityInput } from '../../data/joinedInputs.ts'
import { typeOfWork } from '../../data/typesOfWork.ts'
import { type CopiedInput, newInput } from '../../store/workingCopy.ts'
import { editedActivity, treatedCrops, treatedOf } from '../editedActivity.ts'

/** An amount for the whole land was meant for that land. */
const isForAnyLand = (unit: string | undefined) => !!unit && Units.RELATIVE_UNIT_VALUES.includes(unit)

/**
 * What was used in another work, for a new one: its land, its stock move and its marked zones were its own. So is what a product
 * was used against, unless the same crop is sprayed.
 */
function ofNewWork(
  { input_type, input_id, input_name, dose, dose_unit, protection, seed }: ActivityInput,
  isSameCrop: boolean,
) {
  const blank = newInput(input_type)
  return {
    ...blank,
    input_id,
    input_name,
    ...(isForAnyLand(dose_unit) && { dose, dose_unit }),
    ...(protection && {
      protection: {
        ...blank.protection,
        ...protection,
        is_efficient: protection.is_efficient ?? true,
        targetOrganism: (isSameCrop && protection.targetOrganism) || null,
        selected_rules: [],
      },
    }),
    ...(seed && { seed }),
  } satisfies CopiedInput
}

const written = ({ input_name = '', dose, dose_unit }: ActivityInput) =>
  dose && isForAnyLand(dose_unit) ? `${input_name} ${writeNumber(dose, 4)}\u00a0${dose_unit}` : input_name

/** A tank is mixed alike for field after field: what this kind of work used last, for as long as nothing is chosen. */
export function useRepeatedInputs(isAsked: () => boolean) {
  const isBlank = computed(() => {
    const { _id, inputs = [] } = editedActivity()
    return !_id && isAsked() && !inputs.some(input => input.input_id || input.input_name || input.dose)
  })
  const earlier = useAnswer(() => {
    const { activity_type: activityType } = editedActivity()
    if (!isBlank.value || !activityType || !typeOfWork(activityType).onFields) return undefined
    return ActivitiesApi.getTimeline.call({
      activityType,
      activityConfirmed: ActivityFilters.CONFIRMED,
      // a season that is planned ahead would hide what was done
      activityPlanned: ActivityFilters.PLAN.CARRIED_OUT,
      limit: 10,
    })
  })
  const last = computed(() => {
    if (!isBlank.value) return undefined
    const { activity_type: type } = editedActivity()
    return earlier.value?.find(
      ({ activity_type, done, inputs }) =>
        // on a slow line the answer is still that of another kind
        activity_type === type &&
        done !== false &&
        !!inputs?.length &&
        inputs.every(input => input.input_id && input.dose),
    )
  })
  const sprayedThen = useAnswer(() => {
    const { activity_type, from_date: fromDate, to_date: toDate, land_areas = [], inputs = [] } = last.value ?? {}
    if (!fromDate || !toDate || !inputs.some(({ protection }) => protection?.targetOrganism)) return undefined
    const fieldIds = land_areas.flatMap(({ land_area_id }) => land_area_id ?? [])
    return ActivitiesApi.getCropsOfFields.call({ activity_type, fieldIds, fromDate, toDate })
  })
  function isSameCrop(): boolean {
    if (!sprayedThen.value) return false
    const then = new Set(
      Object.values(sprayedThen.value)
        .flatMap(treatedOf)
        .map(({ crop_id }) => crop_id),
    )
    const now = treatedCrops.value
    return now.length ? now.every(({ crop_id }) => then.has(crop_id)) : !then.size
  }
  return computed(() => {
    const work = last.value
    if (!work) return undefined
    return {
      label: t('activities.form.sameInputs', {
        day: formatDateShort(work.from_date),
        products: work.inputs!.map(written).join(', '),
      }),
      inputs: () => work.inputs!.map(input => ofNewWork(input, isSameCrop())),
    }
  })
}
