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

export const newGuardWindow = (): GuardWindow => ({ from: null, to: null, days: [], created: new Date() })
