import type { Position } from 'geojson'
import { coveredLand, JstsFieldHelpers, type Land, oturf, type Place } from '../../core/data/geometry/index.ts'
import { compressLine } from '../../core/data/tracks/index.ts'

/** How much of a field a machine has worked. */
export interface CoveredArea {
  /** Hectares; absent when nobody asked for them. */
  area?: number
  polygon: Land
}

const CHUNK = 100

/** Everything within the width of the line; the width lies on each of its sides. */
export const getBufferGeoJsonFromLineCoords = (line: readonly Position[], width = 3): Land =>
  JstsFieldHelpers.getBufferGeoJsonFromLineCoords(line, width)

/** Pieces of a line that meet: each but the last ends where the next begins. */
export function chunksOf<T>(line: readonly T[], size = CHUNK): T[][] {
  const chunks: T[][] = []
  for (let start = 0; start < line.length; start += size) chunks.push(line.slice(start, start + size + 1))
  // a lone last point is the end of the chunk before it
  if (chunks.length > 1 && chunks.at(-1)!.length === 1) chunks.pop()
  return chunks
}

export const thinned = (track: readonly Place[]): Position[] => compressLine(track, 3).map(({ lng, lat }) => [lng, lat])

/** Passes that overlap count once. */
export function coveredArea(
  line: readonly Position[],
  field: Land,
  width: number,
  skipArea = false,
  onProgress?: (chunk: number, chunks: number) => void,
): CoveredArea {
  const chunks = chunksOf(line)
  const strips = chunks.map((chunk, i) => {
    const strip = getBufferGeoJsonFromLineCoords(chunk, width)
    onProgress?.(i, chunks.length)
    return strip
  })
  const polygon = coveredLand(strips, field)
  return skipArea ? { polygon } : { polygon, area: Math.round(oturf.area(polygon) / 10) / 1000 }
}
