import { type OneOrMany, asList } from '../../core/data/registry.ts'

interface ParcelVersion {
  PARCELAVERZEOD?: string | null
  PARCELAVERZEDO?: string | null
  [other: string]: unknown
}

/** What the registry says of a parcel that a farmer sows in one. */
export interface ParcelRecord {
  IDPARCELA?: string | number
  PARCELAVERZE?: OneOrMany<ParcelVersion>
}

/** The version that has not ended; of several the last one. */
export function extractCurrentParcelVersion(parcel: ParcelRecord | null | undefined) {
  if (!parcel) return undefined
  return (
    asList(parcel.PARCELAVERZE)
      .filter(version => !version.PARCELAVERZEDO)
      .at(-1) ?? null
  )
}

/** The version that ends last, or has no end. */
export function extractLatestParcelVersion(parcel: ParcelRecord): ParcelVersion | undefined {
  const [first, ...others] = asList(parcel.PARCELAVERZE)
  return others.reduce<ParcelVersion | undefined>((latest, next) => {
    if (!next.PARCELAVERZEDO) return next
    return latest?.PARCELAVERZEDO && next.PARCELAVERZEDO > latest.PARCELAVERZEDO ? next : latest
  }, first)
}
