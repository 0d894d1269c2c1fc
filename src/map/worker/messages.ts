import type { Position } from 'geojson'
import type { CoveredArea, Land } from './covered.ts'

/** With a field the worked part of it is answered, else everything within the width of the line. */
export interface Question {
  id: number
  line: Position[]
  width: number
  field?: Land
  skipArea?: boolean
}

export type Answer =
  | { id: number; progress: [chunk: number, chunks: number] }
  | { id: number; strip: Land }
  | { id: number; covered: CoveredArea }
  | { id: number; failure: string }
