const MINUTE = 60_000

/** Work is written down to the minute. */
export const toMinute = (date: Date): Date => new Date(Math.floor(date.getTime() / MINUTE) * MINUTE)

/** Whole minutes; fewer than none for work that ends before it begins. */
export const minutesBetween = (from: Date, to: Date): number =>
  (toMinute(to).getTime() - toMinute(from).getTime()) / MINUTE

const twoDigits = (number: number) => String(number).padStart(2, '0')

/** "01:45", and "100:05" for days on end. */
export function writeDuration(minutes: number): string {
  const [whole, rest] = [Math.floor(Math.abs(minutes) / 60), Math.abs(minutes) % 60]
  return `${minutes < 0 ? '-' : ''}${twoDigits(whole)}:${twoDigits(rest)}`
}

/** Minutes of a typed "01:45", or of "3" hours; nothing for what isn't finished yet. */
export function readDuration(text: string): number | undefined {
  const [, hours, minutes = 0] = /^\s*(\d{1,4})(?::(\d{2}))?\s*$/.exec(text) ?? []
  return hours === undefined ? undefined : Number(hours) * 60 + Number(minutes)
}

/** Puts the colon where it is left out: phones hide it on another page of their keyboard. */
export const withColon = (text: string): string => text.replace(/^(\d\d)(\d{1,2})$/, '$1:$2')

export const endAfter = (from: Date, minutes: number): Date => new Date(toMinute(from).getTime() + minutes * MINUTE)
