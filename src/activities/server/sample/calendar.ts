/** Hours of the day between which people work on fields. */
const [BEGINS, ENDS] = [7, 19]

/** Somebody with a machine, who does one thing after another. */
export interface Crew {
  driver_id: string | undefined
  free: Date
}

function atWork(time: Date): Date {
  const next = new Date(time)
  if (next.getHours() >= ENDS) next.setDate(next.getDate() + 1)
  if (next.getHours() >= ENDS || next.getHours() < BEGINS) next.setHours(BEGINS, 0, 0, 0)
  return next
}

/** When the crew works so many hours, from that day on at the earliest; what is not done by evening goes on next day. */
export function workHours(crew: Crew, day: Date, hours: number): { from_date: Date; to_date: Date } {
  const from_date = atWork(crew.free > day ? crew.free : day)
  let to_date = from_date
  for (let left = Math.max(20, Math.round(hours * 60)); left > 0;) {
    to_date = atWork(to_date)
    const evening = new Date(to_date).setHours(ENDS, 0, 0, 0)
    const minutes = Math.min(left, (evening - to_date.getTime()) / 60_000)
    to_date = new Date(to_date.getTime() + minutes * 60_000)
    left -= minutes
  }
  // the way to the next field
  crew.free = new Date(to_date.getTime() + 30 * 60_000)
  return { from_date, to_date }
}
