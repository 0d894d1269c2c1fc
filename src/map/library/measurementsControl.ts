/*
 * Creates the editors for measured areas and lengths, and holds the current mode and the snapping
 * switch as reactive state. Both kinds of measurement begin in `start`, which ends the running one
 * before the new editor is stored and enabled. Stored editors outlive the end of drawing and go
 * only when all measurements are removed.
 */
import { reactive } from 'vue'
import { type MapAction, MapActionTypes } from '../../core/data/tables/mapActions.ts'
import { BaseControl } from './baseControl.ts'
import type { EditorOptions } from './smartObject.ts'
import { type PolygonEditor, type PolylineEditor, SmartPolygon, SmartPolyline } from './smartShapes.ts'

const look = { strokeColor: '#BADA55', strokeOpacity: 0.8, strokeWeight: 2, fillColor: '#C0FFEE', fillOpacity: 0.35 }
const letters = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789'

/** Measured areas and lengths, and the one switch for snapping that all editors of the map obey. */
export class MeasurementsControl extends BaseControl {
  /**
   * Lines are kept here along with areas, under random ids.
   */
  polygons: Record<string, PolygonEditor | PolylineEditor> = {}
  readonly state = reactive<{ mode: MapAction; snapEnabled: boolean }>({
    mode: MapActionTypes.MEASUREMENT_EDIT,
    snapEnabled: true,
  })

  setModePolygon(): void {
    this.start(MapActionTypes.MEASUREMENT_POLYGON, SmartPolygon(this.options()))
  }

  setModePolyline(): void {
    this.start(MapActionTypes.MEASUREMENT_POLYLINE, SmartPolyline(this.options()))
  }

  /** Ends the running measurement; what has been measured stays with its labels. */
  disableDrawing(): void {
    this.state.mode = MapActionTypes.MEASUREMENT_EDIT
    // All editors are blurred, as nothing here records which of them is active.
    for (const editor of Object.values(this.polygons)) editor.blur()
  }

  removeAllMeasurements(): void {
    this.map.removeObjects(Object.values(this.polygons))
    this.polygons = {}
  }

  override clear(): void {
    this.disableDrawing()
    this.removeAllMeasurements()
  }

  getCurrentMapAction(): MapAction {
    return this.state.mode
  }

  isSnapEnabled(): boolean {
    return this.state.snapEnabled
  }

  enableSnap(): void {
    this.state.snapEnabled = true
  }

  disableSnap(): void {
    this.state.snapEnabled = false
  }

  toggleSnap(): void {
    this.state.snapEnabled = !this.state.snapEnabled
  }

  generateId(): string {
    // Ten picks from 62 characters give about 8.4e17 ids, so a repeat is not checked for. It would
    // overwrite the earlier entry, and removeAllMeasurements could no longer reach that editor.
    return Array.from({ length: 10 }, () => letters[Math.floor(Math.random() * letters.length)]).join('')
  }

  private start(mode: MapAction, editor: PolygonEditor | PolylineEditor): void {
    // This has to come first: it sets the mode back to MEASUREMENT_EDIT, which would undo the new
    // mode, and it blurs every stored editor, which must not include the new one.
    this.disableDrawing()
    this.state.mode = mode
    this.polygons[this.generateId()] = editor
    editor.enable()
  }

  private options(): Pick<EditorOptions, 'map' | 'threshold' | 'polystyle'> {
    return { map: this.map.map, threshold: 5, polystyle: look }
  }
}
