/*
 * Hands the program its map classes in the shape of google.maps, from one of two sources. With a
 * key a script tag loads the service, and the promise settles by the script's callback or its
 * error; without one the engine object is returned and nothing is fetched for it. The stylesheets
 * are imported either way.
 */
import 'leaflet/dist/leaflet.css'
import './engine.css'
import { ControlPosition } from './controls.ts'
import { event } from './events.ts'
import { InfoWindow } from './infoWindow.ts'
import { Map } from './map.ts'
import { Animation, Marker, SymbolPath } from './markers.ts'
import { MVCArray, MVCObject } from './mvc.ts'
import { OverlayView } from './overlayView.ts'
import { LatLng, LatLngBounds, Point, Size } from './positions.ts'
import { Polygon, Polyline } from './shapes.ts'
import { spherical } from './spherical.ts'
import { ImageMapType } from './tiles.ts'

const MapTypeId = { HYBRID: 'hybrid', ROADMAP: 'roadmap', SATELLITE: 'satellite', TERRAIN: 'terrain' } as const

/** What we use of the map service, made by ourselves. */
const engine = {
  Map,
  Marker,
  Polygon,
  Polyline,
  InfoWindow,
  OverlayView,
  ImageMapType,
  LatLng,
  LatLngBounds,
  Point,
  Size,
  MVCArray,
  MVCObject,
  Animation,
  ControlPosition,
  MapTypeId,
  SymbolPath,
  event,
  geometry: { spherical },
}

/** The classes of the map: those of the service with a key, else our own. */
export async function loadMaps({ key }: { key?: string | undefined }): Promise<typeof google.maps> {
  // The cast hides that the engine has only the members listed above: others pass the type check
  // and are undefined when used.
  return key ? loadService(key) : (engine as unknown as typeof google.maps)
}

function loadService(key: string): Promise<typeof google.maps> {
  return new Promise((resolve, reject) => {
    const page = window as unknown as Record<string, unknown>
    const told = 'orvanaMapIsReady'
    // The script calls this global by the name in its URL once the classes are ready; its load
    // event alone would be too early with loading=async.
    page[told] = () => {
      delete page[told]
      resolve(google.maps)
    }
    const script = document.createElement('script')
    script.src = `https://maps.googleapis.com/maps/api/js?key=${encodeURIComponent(key)}&libraries=geometry&loading=async&callback=${told}`
    script.onerror = () => {
      script.remove()
      reject(new Error('The map service cannot be reached'))
    }
    document.head.append(script)
  })
}
