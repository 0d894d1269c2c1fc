/*
 * Builds the texts that name a parcel and its owners. Owners may come as one or as a list; each
 * becomes a span whose title holds period and share, and since the result is markup, names and
 * titles are escaped first.
 */
import { formatDatesFromTo } from './dateRanges.ts'
import { type DateLike, writeDate } from './dates.ts'
import { asList, type OneOrMany } from './registry.ts'

export function buildParcelNumber(parcel: {
  PARCISLO?: string | number | null
  PARPODLOMENI?: string | number | null
}): string {
  const { PARCISLO, PARPODLOMENI } = parcel
  // 12 and 3 give "12/ 3"; a subdivision of null, 0 or an empty string is left out.
  return `${PARCISLO ?? ''}${PARPODLOMENI ? `/ ${PARPODLOMENI}` : ''}`
}

export interface ParcelOwner {
  OPRAVNENYSUBJEKT?: { NAZEV?: string | null; JMENO?: string | null; PRIJMENI?: string | null } | null
  DATUMVZNIKUVLA?: DateLike
  DATUMZANIKUVLA?: DateLike
  PODIL?: string | null
}

const entities: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }
/**
 * One pass over the text, so the ampersands it writes aren't escaped again.
 */
const escaped = (text: string) => text.replace(/[&<>"']/g, sign => entities[sign]!)

function ownerLabel(owner: ParcelOwner | null | undefined): string {
  if (!owner) return ''
  const { OPRAVNENYSUBJEKT: subject, DATUMVZNIKUVLA: from, DATUMZANIKUVLA: to, PODIL } = owner
  // An organisation has NAZEV; for a person it is put together from both names.
  const name = subject?.NAZEV || `${subject?.JMENO ?? ''} ${subject?.PRIJMENI ?? ''}`
  const period = to ? formatDatesFromTo(from, to) : writeDate(from, 'dd.MM.yyyy HH:mm')
  return `<span title="${escaped(`Vlastník od ${period}, podíl ${PODIL ?? ''}`)}">${escaped(name)}</span>`
}

/** Markup with the owners' names; the pointer over a name tells since when and how much is owned. */
export const buildKNParcelOwnersLabel = (owners: OneOrMany<ParcelOwner>): string =>
  asList(owners).map(ownerLabel).join(', ')
