import type { ParcelOwner } from '../../core/data/cadastreLabels.ts'
import type { Land } from '../../core/data/geometry/shapes.ts'

/** A parcel as other registers name it. */
export interface NamedParcel {
  area: string
  stem: string
  part?: string | undefined
}

/** What the sample cadastre tells other areas' sample registers, so that all say the same of a piece of land. */
export interface SampleLand {
  /** The parcels under it, with hectares. */
  under(land: Land): (NamedParcel & { hectares: number })[]
  owners(parcel: NamedParcel): ParcelOwner[]
}

let known: SampleLand = { under: () => [], owners: () => [] }
export const sampleLand = (): SampleLand => known
export const useSampleLand = (land: SampleLand): void => void (known = land)
