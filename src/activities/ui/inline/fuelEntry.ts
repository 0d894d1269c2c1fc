import { computed, ref, shallowRef } from 'vue'
import { number } from '../../../core/data/formatting.ts'
import { Fuel } from '../../../core/data/fuel.ts'
import { round } from '../../../core/data/numbers.ts'
import { Units } from '../../../core/data/units.ts'
import { type Failure, t } from '../../../platform/data.ts'
import { type Activity, ActivitiesApi } from '../../data/activities.ts'
import { fuelUnitsFor } from '../../data/fuelUnits.ts'
import { typeOfWork } from '../../data/typesOfWork.ts'
import { dieselCards } from '../fuel/fuelStores.ts'
import { typedFuel } from '../fuel/typedFuel.ts'

export type Fuelled = Pick<Activity, '_id' | 'activity_type' | 'fuel'> &
  Partial<Pick<Activity, 'machine_id' | 'from_date' | 'done' | 'land_areas' | 'distance'>>

const isAmount = (amount: number | null) =>
  amount === null || amount >= 0 || t('packages.ui-activities.components.ActivityFuelInlineEdit.rules.mustBePositive')

/**
 * The fuel of one work while somebody types it, and the store that it came from: without one the tank would seem full.
 * Whoever empties the amount leaves it to the filling station again.
 */
export function useFuelEntry(activity: () => Fuelled) {
  const fuel = ref<{ consumed: number | null; unit: string }>({ consumed: null, unit: Units.L.value })
  const units = computed(() => {
    const { activity_type } = activity()
    return fuelUnitsFor(activity_type, typeOfWork(activity_type).fuelUnit)
  })

  const beginTyping = () =>
    typedFuel(
      () => activity().activity_type,
      () => fuel.value,
    )
  let typing = beginTyping()
  const told = (values: ReturnType<typeof typing.type>) => void Object.assign(fuel.value, values)
  const consumed = computed({ get: () => fuel.value.consumed, set: litres => told(typing.type(litres)) })
  const unit = computed({ get: () => fuel.value.unit, set: picked => told(typing.pick(picked)) })
  const litres = computed(() => Fuel.getFuelTaken({ ...activity(), fuel: fuel.value }))

  /** What stood there before anybody typed. */
  const shown = shallowRef<{ consumed: number | null; unit: string; store?: string | undefined }>({
    consumed: null,
    unit: '',
  })
  let known: Fuelled['fuel']
  function know(fuel: Fuelled['fuel']) {
    known = fuel
    const stored = units.value.find(({ value }) => value === fuel?.unit)
    shown.value = {
      consumed: fuel?.consumed ?? null,
      unit: (stored ?? units.value[0] ?? Units.L).value,
      store: fuel?.store_item_id ?? undefined,
    }
  }
  const store = ref<string | null>()
  const isFilledIn = ref<true>()
  /** What a colleague has told since. Whoever reads it and then saves again wants his own. */
  const theirs = ref('')
  function showStored() {
    know(activity().fuel)
    theirs.value = ''
    fuel.value = { consumed: shown.value.consumed, unit: shown.value.unit }
    typing = beginTyping()
    store.value = shown.value.store
    isFilledIn.value = known?.store_filled_in || undefined
  }
  showStored()
  const isNewAmount = computed(() => consumed.value !== shown.value.consumed)
  const isTyped = () =>
    isNewAmount.value ||
    (consumed.value !== null && (unit.value !== shown.value.unit || store.value !== shown.value.store))

  function hear({ error, details }: Failure): void {
    if (error !== 'common.changedMeanwhile') return
    const { now } = details as { now: NonNullable<Fuelled['fuel']> }
    know({ ...known, ...now })
    const amount = `${number(shown.value.consumed ?? 0)}\u00a0${Units.getLabelFromValue(shown.value.unit)}`
    const card = dieselCards(now.store_item_id).find(({ value }) => value === now.store_item_id)
    const what = [amount, card?.label].filter(Boolean).join(', ')
    theirs.value = t('activities.finish.changedMeanwhile', { what })
  }

  /** Sends what was typed; nothing when it is as it was. */
  function save(): Promise<unknown> | undefined {
    if (!isTyped()) return undefined
    theirs.value = ''
    const typed = consumed.value === null ? null : round(consumed.value, 2)
    const store_item_id = (typed && store.value) || undefined
    const sent = ActivitiesApi.submitActivityFuel.call({
      _id: activity()._id,
      consumed: typed,
      unit: unit.value,
      store_item_id,
      ...(store_item_id && { store_filled_in: isFilledIn.value }),
      before: {
        ...(activity().done === false && { done: false }),
        consumed: known?.consumed ?? null,
        unit: known?.unit ?? null,
        // whether one that was filled in holds, is settled by the time of the next change
        ...(store_item_id && {
          store_item_id: known?.store_item_id ?? null,
          store_filled_in: known?.store_filled_in,
        }),
      },
    })
    sent.catch(hear)
    return sent
  }
  return {
    consumed,
    unit,
    units,
    litres,
    store,
    isFilledIn,
    isNewAmount,
    rules: [isAmount],
    theirs,
    showStored,
    isTyped,
    save,
  }
}
