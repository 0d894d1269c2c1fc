import { MEASURED } from '../data/zonation.ts'

/**
 * What one picture holds, band by band. A service counts its requests, so four indices come in one. Of an index 0 stands
 * for what could not be seen, 1 to 255 for its values from the least to the greatest that is shown.
 */
export const BANDS = {
  indices: MEASURED,
  photo: ['RGB'],
  modelled: ['LAI', 'FAPAR', 'CCC', 'CWC'],
} as const satisfies Record<string, readonly string[]>
export type Kind = keyof typeof BANDS

export const bandOf = (layer: string, kind: Kind): number => (BANDS[kind] as readonly string[]).indexOf(layer)
export const kindOf = (layer: string): Kind =>
  (Object.keys(BANDS) as Kind[]).find(kind => bandOf(layer, kind) >= 0) ?? 'indices'
