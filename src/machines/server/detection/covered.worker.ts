// Runs in a thread of its own: a day's track takes the geometry up to a second, for which nobody shall wait.
import { parentPort } from 'node:worker_threads'
import type { MultiPolygon, Polygon } from 'geojson'
import { coveredLand, hectares, JstsFieldHelpers, oturf } from '../../../core/data/geometry/index.ts'
import { compressLine } from '../../../core/data/tracks/index.ts'
import { drives } from '../tracks/drives.ts'
import { unpacked } from './packedTrack.ts'

export interface CoverageQuestion {
  id: number
  /** Tracks, each by parts in the order of time. */
  tracks: Float64Array[][]
  /** Metres that are worked in one pass. */
  width: number
  fields: (Polygon | MultiPolygon)[]
}
export interface CoverageAnswer {
  id: number
  /** Hectares worked of each field. */
  areas?: number[]
  failure?: string
}

function covered({ tracks, width, fields }: CoverageQuestion): number[] {
  const lines = tracks
    .flatMap(parts => drives(parts.flatMap(unpacked)))
    .map(line => compressLine(line, 3).map(({ lng, lat }) => [lng, lat]))
  if (!lines.length) return []
  // half of it lies on each side of the line; passes that overlap count once
  const strips = lines.map(line => JstsFieldHelpers.getBufferGeoJsonFromLineCoords(line, width / 2))
  const worked = oturf.unionAll(strips)
  return fields.map(field => hectares(coveredLand([worked], field)))
}

parentPort?.on('message', (question: CoverageQuestion) => {
  const { id } = question
  try {
    parentPort?.postMessage({ id, areas: covered(question) } satisfies CoverageAnswer)
  } catch (error) {
    parentPort?.postMessage({ id, failure: String(error) } satisfies CoverageAnswer)
  }
})
