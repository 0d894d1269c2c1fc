import { toUtcTime } from './clock.ts'

/** Hours of the week in which a moving machine raises the alarm. */
export interface GuardWindow {
  /** UTC times of day, "HH:mm". */
  from: string | null
  to: string | null
  /** Weekdays on which the window starts, as picked; 0 is Sunday. */
  days: number[]
  /** When it was added: its times keep the clock of that season all year. */
  created: Date | string
}

export interface GuardSchedule {
  active: boolean
  items: GuardWindow[]
}

/** Every night: switched on and left as it is, it guards. */
export function newGuardWindow(): GuardWindow {
  const created = new Date()
  return {
    from: toUtcTime('20:00', created) ?? null,
    to: toUtcTime('05:00', created) ?? null,
    days: [1, 2, 3, 4, 5, 6, 0],
    created,
  }
}
