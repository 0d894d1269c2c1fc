import { loadMap } from '../../../map/offers.ts'

type Library = Awaited<ReturnType<typeof loadMap>>
export type TrackingMap = InstanceType<Library['FAMM']>

/** A map can't be thrown away, so those that were closed are used again. */
const made: TrackingMap[] = []

/** A map of its own within the box: the page's one lies below every dialog, and may be in use there. */
export async function openMapIn(box: () => HTMLElement | null): Promise<TrackingMap | undefined> {
  const { FAMM } = await loadMap()
  const place = box()
  if (!place) return undefined
  let map = made.find(({ mapContainer }) => !mapContainer.isConnected)
  if (map) place.append(map.mapContainer)
  else {
    const container = document.createElement('div')
    container.style.cssText = 'position: absolute; inset: 0'
    place.append(container)
    map = new FAMM(container)
    made.push(map)
  }
  map.resize()
  return map
}

/** Nothing of this track is there when the next one opens. */
export function closeMap(map: TrackingMap): void {
  map.drawingManager?.removeCurrentMeasurements()
  map.removeAllMapObjects()
  map.marker = map.onlineMarker = null
  map.mapContainer.remove()
}
