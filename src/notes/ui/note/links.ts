/** Only what a browser may open: a "javascript:" address would run in the session of whoever presses it. */
export function openable(link: string | null | undefined): string | undefined {
  const address = link?.trim() ?? ''
  const whole = /^[\w.-]+\.[a-z]{2,}([/?#:]|$)/i.test(address) ? `https://${address}` : address
  return URL.canParse(whole) && ['http:', 'https:', 'mailto:'].includes(new URL(whole).protocol) ? whole : undefined
}
