import type { MappedValues } from '../../data/enumerationsMap.ts'

/** A kind of work, or a crop. */
export interface MapItem {
  label: string
  value: string
}
/** By the items' values; nothing where nothing is mapped. */
export type MappedById = Record<string, MappedValues | undefined>
