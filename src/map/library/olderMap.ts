import type { Place } from '../../core/data/geometry/index.ts'
import type { MapObject } from './extensions.ts'
import { FAM } from './fam.ts'
import type { ShowOptions } from './orvanaMap.ts'
import { CENTER_CZ, ZOOM_ALL_CZ } from './mapDefaults.ts'

/** The machine and track map, as far as its holder uses it. */
interface MachineMap {
  map: google.maps.Map
  clearMap(): void
}

/** Gives screens the machine and track map, which draws on the same page map as all else. */
export const GoogleMap = {
  map: null as MachineMap | null,
  mapElementId: 'map',
  CENTER_CZ,
  ZOOM_ALL_CZ,
  _registeredShapes: [] as MapObject[],
  /** Set by the machine map when it is loaded. */
  create: (): MachineMap => ({ map: FAM.instance().map, clearMap: () => undefined }),

  instance(): google.maps.Map {
    return GoogleMap.orInstance().map
  },

  orInstance(): MachineMap {
    GoogleMap.map ??= GoogleMap.create()
    return GoogleMap.map
  },

  registerShape(shape: MapObject): void {
    GoogleMap._registeredShapes.push(shape)
  },

  removeAllRegisteredShapes(): void {
    for (const shape of GoogleMap._registeredShapes.splice(0)) shape.setMap(null)
  },

  /** Five seconds later, when the page that asks has laid itself out. */
  setup(center: Place, zoom = 15): void {
    setTimeout(() => {
      GoogleMap.instance().setCenter(center)
      GoogleMap.instance().setZoom(zoom)
    }, 5000)
  },

  show(options: ShowOptions = {}): void {
    FAM.instance().show(options)
  },

  /** The map is taken off the page by `FAM` alone. */
  hide(): void {},

  clearMap(): void {
    GoogleMap.removeAllRegisteredShapes()
    GoogleMap.orInstance().clearMap()
  },
}
