import { ActivityType } from '../../../core/data/tables/activityTypes.ts'
import { computeActivityCompleteArea } from '../../../core/data/workedArea.ts'
import { Activities, type ActivityDraft } from '../../data/activities.ts'
import { denormalize } from '../../data/denormalize.ts'
import { chance } from './jobs.ts'

/** The large farm knows what grew on its fields in ten seasons; the first of them began in the autumn before. */
export const firstAutumn = (now: Date): Date => new Date(now.getFullYear() - 10, 7, 1)

const NO_STORE = '-1'
const MINUTE = 60_000

/** Stores were not kept in those years, so nothing has to be booked, which would take most of the time. */
function keep(work: ActivityDraft): void {
  const { inputs, fuel, activity_data, from_date, to_date } = work
  Activities.direct.insert(
    denormalize({
      ...work,
      from_date: from_date!,
      to_date: to_date!,
      duration: to_date!.getTime() - from_date!.getTime(),
      covered_area: computeActivityCompleteArea(work),
      ...(inputs && { inputs: inputs.map(input => ({ ...input, store_item_id: NO_STORE })) }),
      ...(fuel && { fuel: { ...fuel, store_item_id: NO_STORE } }),
      ...(activity_data?.yield && { activity_data: { ...activity_data, store_item_id: NO_STORE } }),
    }),
  )
}

/** The way to the field or home again, as the machine's GPS unit has written it down. */
function drive({ machine_id, driver_id, year }: ActivityDraft, from: number, way: number): ActivityDraft {
  const end = new Date(from + way * MINUTE)
  return {
    activity_type: ActivityType.TRANSPORT,
    machine_id,
    driver_id,
    year,
    done: true,
    proposed_by_scout: true,
    from_date: new Date(from),
    to_date: end,
    closed: end,
    distance: way * 400,
  }
}

export function keepEarlier(works: Iterable<ActivityDraft>): void {
  for (const work of works) {
    keep(work)
    if (!work.machine_id || work.activity_type === ActivityType.TRANSPORT) continue
    const begun = work.from_date!.getTime()
    const way = 4 + Math.round(8 * chance(`way ${begun} ${work.machine_id}`))
    keep(drive(work, begun - way * MINUTE, way))
    keep(drive(work, work.to_date!.getTime(), way))
  }
}
