import { regexes } from 'zod/mini'

/** Common forms of texts. A fault is told by the message `regEx.` and the name here; the first of equal forms counts. */
export const Patterns = {
  email: regexes.html5Email,
  emailWithTLD: regexes.email,
  domain: regexes.domain,
  weakDomain: regexes.hostname,
  ip: new RegExp(`${regexes.ipv4.source}|${regexes.ipv6.source}`),
  ipv4: regexes.ipv4,
  ipv6: regexes.ipv6,
  url: /^(?:https?|ftp):\/\/[^\s/$.?#][^\s]*$/i,
  id: /^[0-9A-Za-z]+$/,
  zip: /^\d{3} ?\d{2}$/,
  phone: /^\+?[\d(][\d\s()/.-]{4,20}$/,
} as const

export const patternName = (pattern: RegExp): string | undefined =>
  Object.entries(Patterns).find(([, known]) => String(known) === String(pattern))?.[0]
