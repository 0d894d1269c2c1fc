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

/** When the crew works so many hours, from that day on at the earliest. What would last into the night waits for the morning. */
export function workHours(crew: Crew, day: Date, hours: number): { from_date: Date; to_date: Date } {
  const minutes = Math.min((ENDS - BEGINS) * 60, Math.max(20, Math.round(hours * 60)))
  let from_date = atWork(crew.free > day ? crew.free : day)
  const latest = new Date(from_date).setHours(ENDS, -minutes, 0, 0)
  if (from_date.getTime() > latest) from_date = atWork(new Date(from_date.setHours(ENDS, 0, 0, 0)))
  const to_date = new Date(from_date.getTime() + minutes * 60_000)
  // the way to the next field
  crew.free = new Date(to_date.getTime() + 30 * 60_000)
  return { from_date, to_date }
}
