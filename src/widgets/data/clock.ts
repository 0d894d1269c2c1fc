/** Hours that the local clock was ahead of UTC at an instant. */
const ahead = (instant: Date | string) => Math.floor(-new Date(instant).getTimezoneOffset() / 60)

function moved(time: string, hours: number): string | undefined {
  const found = /^([01]\d|2[0-3]):([0-5]\d)$/.exec(time)
  if (!found) return undefined
  return `${String((Number(found[1]) + hours + 24) % 24).padStart(2, '0')}:${found[2]}`
}

/** A UTC time of day, "HH:mm", on the local clock of an instant's season; nothing for what is no time. */
export const toLocalTime = (time: string, instant: Date | string) => moved(time, ahead(instant))
export const toUtcTime = (time: string, instant: Date | string) => moved(time, -ahead(instant))
