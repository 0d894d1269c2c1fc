const ADVERTISED = [
  // web addresses, but not the "Ing.Jan" of who leaves out a space
  /:\/\/|www\.|\.\p{L}{2,}\/|\d\.\d|[\p{L}\d-]\.(?![A-Z][a-z]{2,}(?!\p{L}))[A-Za-z]{2,}(?!\p{L})/u,
  /[\p{L}\d-]\.(com|net|org|info|biz|shop|online|site|app|xyz|club|store|click|link|live|top)(?!\p{L})/iu,
  // a telephone number
  /(\p{Nd}[^\p{L}\p{Nd}]*){9}/u,
  // lines of its own, letters that nobody sees, or a whole letter
  /[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]|^.{101}/u,
]

/**
 * Anybody may sign up, and call himself and his farm as he likes: strangers would get his advertisement from us, and such a
 * name is none.
 */
export function plainName(name: string | undefined): string | undefined {
  // programs that read mails take wide letters and dots for plain ones
  const read = name?.trim().normalize('NFKC').replaceAll('。', '.')
  return read && !ADVERTISED.some(pattern => pattern.test(read)) ? name : undefined
}

/** "2.pole" and "Sad 1.3" lack a space at most. */
const NUMBERED = /^\d{1,2}\.(\d{1,2}|\p{L}{3,})$/u

/** For alerts, which need the name, and go wherever somebody wants them: to strangers, too. */
export const withoutAddresses = (name: string): string =>
  name
    .split(/\s+/)
    .filter(word => NUMBERED.test(word) || plainName(word))
    .join(' ')
