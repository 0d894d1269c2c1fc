import { farmTime } from '../../core/data/clock.ts'

/** Hours that the farm's clock was ahead of UTC at an instant. */
function ahead(instant: Date | string): number {
  const date = new Date(instant)
  return (farmTime(date).getTime() - date.getTime()) / 3_600_000
}

function moved(time: string, hours: number): string | undefined {
  const found = /^([01]\d|2[0-3]):([0-5]\d)$/.exec(time)
  if (!found) return undefined
  return `${String((Number(found[1]) + hours + 24) % 24).padStart(2, '0')}:${found[2]}`
}

/** A UTC time of day, "HH:mm", on the farm's clock of an instant's season; nothing for what is no time. */
export const toLocalTime = (time: string, instant: Date | string) => moved(time, ahead(instant))
export const toUtcTime = (time: string, instant: Date | string) => moved(time, -ahead(instant))
