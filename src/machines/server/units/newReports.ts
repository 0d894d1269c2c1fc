/** The earliest report of each unit since somebody last looked. */
let news = new Map<string, number>()

export function noticed(unit: string, time: number): void {
  const earliest = news.get(unit)
  if (earliest === undefined || time < earliest) news.set(unit, time)
}

export function takeNews(): ReadonlyMap<string, number> {
  const taken = news
  news = new Map()
  return taken
}
