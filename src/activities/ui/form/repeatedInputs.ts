import { computed, shallowRef, watch } from 'vue'
import { formatDateShort } from '../../../core/data/formatting.ts'
import { writeNumber } from '../../../core/data/numbers.ts'
import { Units } from '../../../core/data/units.ts'
import { useAnswer } from '../../../platform/browser.ts'
import { t } from '../../../platform/data.ts'
import { ActivitiesApi, type Activity, ActivityFilters } from '../../data/activities.ts'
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
  function areTreated(crops: ReadonlySet<string>): boolean {
    const now = treatedCrops.value
    return now.length ? now.every(({ crop_id }) => crops.has(crop_id)) : !crops.size
  }
  /** On which crops the products that were taken over had been used, and against what, by the ids of their inputs. */
  const takenOver = shallowRef<{ crops: ReadonlySet<string>; used: Map<string, ActivityInput> }>()
  function inputsOf(work: Activity): CopiedInput[] {
    const then = Object.values(sprayedThen.value ?? {}).flatMap(treatedOf)
    const crops = sprayedThen.value && new Set(then.map(({ crop_id }) => crop_id))
    const inputs = work.inputs!.map(input => ofNewWork(input, !!crops && areTreated(crops)))
    takenOver.value = crops && { crops, used: new Map(inputs.map(({ id }, i) => [id, work.inputs![i]!])) }
    return inputs
  }
  // the field may be chosen later, or anew; what somebody has said himself stays
  watch(
    () => takenOver.value && areTreated(takenOver.value.crops),
    isSameCrop => {
      for (const { id, input_id, protection } of editedActivity().inputs ?? []) {
        const used = takenOver.value?.used.get(id)
        const organism = used?.input_id === input_id && used?.protection?.targetOrganism
        if (protection && organism && (protection.targetOrganism || null) === (isSameCrop ? null : organism))
          protection.targetOrganism = isSameCrop ? organism : null
      }
    },
  )
  return computed(() => {
    const work = last.value
    if (!work) return undefined
    return {
      label: t('activities.form.sameInputs', {
        day: formatDateShort(work.from_date),
        products: work.inputs!.map(written).join(', '),
      }),
      inputs: () => inputsOf(work),
    }
  })
}
