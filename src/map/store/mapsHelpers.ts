import { JstsFieldHelpers, type Land, oturf, partsOf, type Place, TurfHelpers } from '../../core/data/geometry/index.ts'
import { compressLine } from '../../core/data/tracks/index.ts'
import { GoogleMap, maps, orv_getArea } from '../library/index.ts'
import { AreaWorker } from '../worker/areaWorker.ts'
import { type CoveredArea, thinned } from '../worker/covered.ts'

/** What the last redraw has put on a map. */
let singlePolygons: google.maps.Polygon[] = []

const coveredLook = {
  strokeColor: '#5555dd',
  strokeOpacity: 0.8,
  strokeWeight: 3,
  fillColor: '#ff0000',
  fillOpacity: 0.5,
  draggable: false,
  geodesic: true,
  zIndex: 999,
}

const ringsOf = (land: Land) =>
  partsOf(land).map(({ coordinates }) => coordinates.map(ring => ring.map(([lng = 0, lat = 0]) => ({ lat, lng }))))

/** The worked part of a field, told piece by piece while it is computed beside the page. */
export function computeActivityAreaCut(
  track: readonly Place[],
  field: Land,
  width: number,
  skipArea = false,
  onProgress?: (chunk: number, chunks: number) => void,
): Promise<CoveredArea> {
  return AreaWorker.covered({ line: thinned(track), field, width, skipArea }, onProgress)
}

export const GoogleMapsHelpers = {
  computeActivityAreaCut,

  /** The land that a machine has driven over inside a drawn shape; nothing when it was never there. */
  createPolygon(track: readonly Place[], shape: Land, width: number, concavity?: number) {
    const inside = track.filter(({ lat, lng }) => oturf.booleanPointInPolygon([lng, lat], shape))
    const hull = TurfHelpers.createPolygonFromPoints(compressLine(inside, 3), concavity)
    return hull && oturf.intersect(oturf.buffer(hull, width, { units: 'meters' }), shape)
  },

  /** Hectares of a field without its strips. */
  computeArea(
    field: { polygon?: Land | undefined },
    buffers: readonly { _id: string; polygon?: Land | undefined }[],
    draw = true,
  ): number {
    const strips = Object.fromEntries(buffers.map(({ _id, polygon }) => [_id, { polygon }]))
    const paths = JstsFieldHelpers.calculateFieldGeometryWithoutBuffers(field, strips, false)
    const polygon = new maps.Polygon({ paths, map: draw ? GoogleMap.instance() : null })
    GoogleMap.registerShape(polygon)
    return orv_getArea(polygon)
  },

  /** Draws the worked land in place of what was drawn before. */
  redrawAreaPolygon(land: Land, map?: google.maps.Map): void {
    for (const polygon of singlePolygons) polygon.setMap(null)
    const target = map ?? GoogleMap.instance()
    singlePolygons = ringsOf(land).map(paths => new maps.Polygon({ ...coveredLook, paths, map: target }))
    if (!map) singlePolygons.forEach(polygon => GoogleMap.registerShape(polygon))
  },
}
