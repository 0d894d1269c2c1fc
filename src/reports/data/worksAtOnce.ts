import { addUnder } from '../../platform/data.ts'
import type { MachineRow } from './machinesRows.ts'

type Work = Pick<MachineRow, 'activity_id' | 'fromDate' | 'toDate'>

/** Two works with fuel, on one field at one time: their machine can't have done both. */
export interface WorksAtOnce {
  machine: string
  fieldName: string | undefined
  works: [Work, Work]
}

/** Later works that each is compared with: more than these nobody has written down for one field at one time. */
const MOST_COMPARED = 20

/** Whether works overlap for at least half of the shorter one. In the pauses of merged works their machine may have done others. */
function areAtOnce(one: MachineRow, other: MachineRow): boolean {
  const end = Math.max(one.toDate.getTime(), other.toDate.getTime())
  const secondsAtBoth = one.duration + other.duration - (end - one.fromDate.getTime()) / 1000
  return secondsAtBoth > 0 && secondsAtBoth >= Math.min(one.duration, other.duration) / 2
}

const workOf = ({ activity_id, fromDate, toDate }: MachineRow): Work => ({ activity_id, fromDate, toDate })

/**
 * A driver writes down by hand what somebody else confirms from the GPS meanwhile: the tax on its fuel would be claimed twice.
 * Works on different fields are left out, as many have the times of the whole day.
 */
export function worksAtOnce(rows: readonly MachineRow[]): WorksAtOnce[] {
  const ofMachineOnField = new Map<string, MachineRow[]>()
  for (const row of rows)
    if (row.fieldId && row.fuel_consumed) addUnder(ofMachineOnField, `${row.machine_id} ${row.fieldId}`, row)
  const found = new Map<string, WorksAtOnce>()
  for (const works of ofMachineOnField.values()) {
    works.sort((one, other) => one.fromDate.getTime() - other.fromDate.getTime())
    works.forEach((one, i) => {
      for (const other of works.slice(i + 1, i + 1 + MOST_COMPARED)) {
        if (other.fromDate >= one.toDate) break
        const id = `${one.activity_id} ${other.activity_id}`
        if (!found.has(id) && areAtOnce(one, other))
          found.set(id, { machine: one.machine, fieldName: one.fieldName, works: [workOf(one), workOf(other)] })
      }
    })
  }
  return [...found.values()]
}
