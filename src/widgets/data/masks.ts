/** Whoever types "1.5." means the first of May; no year is that short. */
function withZeros(text: string, mask: string): string {
  const places = mask.match(/#+/g) ?? []
  let group = 0
  return text.replace(/\d+(?=[.:,/ -])/g, digits => {
    const length = places[group++]?.length ?? 0
    return length > 2 ? digits : digits.padStart(length, '0')
  })
}

/**
 * Digits put in their places: "0503" under "##.##.####" is "05.03.". While text is being deleted no separator is put
 * behind the last digit, or it could never be deleted.
 */
export function applyMask(text: string, mask: string, deleting = false): string {
  const digits = (deleting ? text : withZeros(text, mask)).replace(/\D/g, '')
  let masked = ''
  let next = 0
  for (const place of mask) {
    if (next === digits.length && (place === '#' || deleting || !next)) break
    masked += place === '#' ? digits[next++] : place
  }
  return masked
}

/** A pasted "5. 3. 2021" gets its zeros. */
export function fillGroups(text: string, mask: string): string {
  const places = mask.match(/#+/g) ?? []
  const groups = text.match(/\d+/g) ?? []
  if (groups.length !== places.length || groups.some((group, i) => group.length > places[i]!.length)) return text
  return groups.map((group, i) => group.padStart(places[i]!.length, '0')).join('')
}
