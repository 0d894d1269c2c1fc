import type { Position } from 'geojson'
import type { Land } from '../../core/data/geometry/index.ts'
import type { CoveredArea } from './covered.ts'

/** With a field the worked part of it is answered, else everything within the width of the line. */
export interface StripQuestion {
  id: number
  line: Position[]
  width: number
  field?: Land
  skipArea?: boolean
}

export type StripAnswer =
  | { id: number; progress: [chunk: number, chunks: number] }
  | { id: number; strip: Land }
  | { id: number; covered: CoveredArea }
  | { id: number; failure: string }
