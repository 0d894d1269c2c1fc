import { mayManagePeople } from '../../accounts/data/colleagues.ts'
import { maySeeHours } from '../../accounts/data/hourlyPrices.ts'
import { as, date, method, record, text } from '../../platform/data.ts'
import type { Attendance } from './attendancePay.ts'

/** What somebody has worked and earned in a period. */
export interface WorkedHours {
  userId: string
  /** Minutes. */
  duration: number
  duration_in_hours: number
  /** Kč; missing where the caller may see the hours alone. */
  pay?: number
}

const period = { from: date(), to: date() }

/** Worked out from the records of work: a piece of work counts whole in the period in which it begins. */
export const AttendanceApi = {
  /** One person's work, the earliest first. */
  getRecords: method('Orvana_Users_AttendanceListGetRecords', {
    args: [record({ userId: text(), ...period }).period('from', 'to')],
    clean: true,
    may: ({ userId }) => maySeeHours(userId),
    on: 'server',
    gives: as<Attendance[]>(),
  }),

  /** The sums of all who work for the farm; who may not see them gets his own. */
  getWorkedHours: method('Orvana_Users_AttendanceGetWorkedHours', {
    args: [record(period).period('from', 'to')],
    clean: true,
    may: 'signedIn',
    on: 'server',
    gives: as<WorkedHours[]>(),
  }),

  /** How many works are planned for somebody, which is told before he leaves. */
  countPlans: method('Orvana_Users_CountPlans', {
    args: [record({ userId: text() })],
    may: mayManagePeople,
    on: 'reader',
    gives: as<number>(),
  }),
}
