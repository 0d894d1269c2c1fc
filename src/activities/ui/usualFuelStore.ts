import { dayOf, localInstant } from '../../core/data/dates.ts'
import { useAnswer } from '../../platform/browser.ts'
import { StoreItems } from '../../stores/data/storeItems.ts'
import { ActivitiesApi, type Activity, ActivityFilters } from '../data/activities.ts'
import { lastFuelStore } from './fuelStores.ts'

type Work = Partial<Pick<Activity, 'machine_id' | 'from_date'>>
const UNKNOWN = '0'

/**
 * Where the diesel of a work usually comes from, once it is asked for: the store that its machine took it from last. What a
 * machine burns after it was filled up from the tank has left the stock already.
 */
export function useUsualFuelStore(asked: () => Work | undefined): () => string | null | undefined {
  const machineOf = (work = asked()) => (work?.machine_id === UNKNOWN ? undefined : work?.machine_id)
  const earlier = useAnswer(() => {
    const machine = machineOf()
    if (!machine) return undefined
    const { CONFIRMED, PLAN } = ActivityFilters
    const done = { activityConfirmed: CONFIRMED, activityPlanned: PLAN.CARRIED_OUT, limit: 30 }
    return ActivitiesApi.getTimeline.call({ ...done, machines: [machine] })
  })
  const filling = useAnswer(() => {
    const [machine_id, day] = [machineOf(), dayOf(asked()?.from_date)]
    return machine_id && day ? ActivitiesApi.getFillingNear.call({ machine_id, day: localInstant(day) }) : undefined
  })
  return () => {
    const machine = machineOf()
    if (!machine || !earlier.value) return undefined
    return filling.value ? StoreItems.DO_NOT_USE_STORE : lastFuelStore(earlier.value, machine)
  }
}
