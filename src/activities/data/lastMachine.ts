import { TillingTypes } from '../../core/data/tables/tillingTypes.ts'
import type { Activity } from './activityRecords.ts'

type DoneWork = Pick<Activity, 'activity_type' | 'done' | 'machine_id' | 'implements' | 'driver_id' | 'activity_data'>

/** What was done lately, the latest first. */
interface LatestWorks {
  ofKind: readonly DoneWork[]
  /** Where nobody has done work of this kind yet. */
  ofOtherKinds: readonly DoneWork[]
}

interface Named {
  _id: string
  name: string
}
/** What the farm still has, and who may be named. */
interface Offered {
  machines: readonly Named[]
  implements: readonly Named[]
  people: readonly { value: string; label: string }[]
}

/** A work that is being written down; its machine is the one that the form has named by itself. */
interface NewWork {
  activity_type?: string | undefined
  machine_id?: string | null | undefined
  activity_data?: { tilling_type?: number | null | undefined } | undefined
}

/**
 * The machine that work of this kind was done with last, with what it pulled, who drove it and how the soil was tilled.
 * Where nobody has done such work yet, people still drive the machine that they had at their last one.
 */
export function lastMachine(work: NewWork, { ofKind, ofOtherKinds }: LatestWorks, offered: Offered) {
  const machineOf = ({ machine_id }: DoneWork) => offered.machines.find(({ _id }) => _id === machine_id)
  const isUsable = (done: DoneWork) => done.done !== false && !!machineOf(done)
  const isOfKind = (done: DoneWork) => done.activity_type === work.activity_type
  // on a slow line the answer is still that of another kind
  const last = ofKind.filter(isOfKind).find(isUsable) ?? ofOtherKinds.find(isUsable)
  const machine = last && machineOf(last)
  if (!machine) return undefined

  // what a machine has pulled at other work says nothing of this one
  const { implements: pulled, activity_data } = isOfKind(last) ? last : {}
  const tools = offered.implements.filter(({ _id }) => pulled?.includes(_id))
  const driver = offered.people.find(({ value }) => value === last.driver_id)
  const isTyped = !!work.activity_data?.tilling_type
  const tillage = isTyped ? undefined : TillingTypes.ALL.find(({ value }) => value === activity_data?.tilling_type)
  // the machine alone stands there already
  const isNews = !work.machine_id || (work.machine_id === machine._id && (tools.length > 0 || !!tillage))
  return isNews ? { machine, tools, driver, tillage } : undefined
}
