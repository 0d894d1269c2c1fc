/*
 * Extends the base map with its controls, each built by a field initialiser that gets the map
 * object itself. Initialisers run after the `super` call and in the order written, so the base
 * constructor has finished before the first control is made. Once all of them exist, the object is
 * registered as owner of the underlying Google map, and code that holds just that map, such as the
 * drawing tools, reaches it through `ownerOf`.
 */
import { AzzpPointsControl } from './azzpPointsControl.ts'
import { CustomObjectsControl } from './customObjectsControl.ts'
import { DrawingControl } from './drawingControl.ts'
import { FieldEditControl } from './fieldEditControl.ts'
import { FieldsControl } from './fieldsControl.ts'
import { GoogleMap2 } from './googleMap2.ts'
import { LayersControl } from './layersControl.ts'
import { MachinesControl } from './machinesControl.ts'
import { MarkersControl } from './markersControl.ts'
import { MeasurementsControl } from './measurementsControl.ts'
import { FieldsGroupsControl, LandAreaControl } from './outlineControls.ts'
import { setOwner } from './mapOwners.ts'
import { PlatsControl } from './platsControl.ts'

/** The page's map with everything that it can show. */
export class ExtGoogleMap extends GoogleMap2 {
  /** The first of all: its pictures have fixed slots among the overlays. */
  readonly layersControl = new LayersControl(this)
  /**
   * A control's constructor can read only the siblings above it: here `layersControl` is set,
   * while `drawingControl` is still undefined.
   */
  readonly measurementsControl = new MeasurementsControl(this)
  readonly drawingControl = new DrawingControl(this)
  readonly machinesControl = new MachinesControl(this)
  readonly fieldsControl = new FieldsControl(this)
  readonly fieldEditControl = new FieldEditControl(this)
  readonly landAreaControl = new LandAreaControl(this)
  readonly fieldsGroups = new FieldsGroupsControl(this)
  readonly customObjectsControl = new CustomObjectsControl(this)
  readonly azzpPointsControl = new AzzpPointsControl(this)
  readonly platsControl = new PlatsControl(this)
  readonly markersControl = new MarkersControl(this)

  constructor(container: HTMLElement) {
    super(container)
    setOwner(this.map, this)
  }

  /**
   * The getters are arrow functions kept on each instance, so they can be handed on without losing
   * `this`. A prototype method of the same name in a subclass would be hidden by them.
   */
  getLayersControl = () => this.layersControl
  getMeasurementsControl = () => this.measurementsControl
  getDrawingControl = () => this.drawingControl
  getMachinesControl = () => this.machinesControl
  getFieldsControl = () => this.fieldsControl
  getFieldEditControl = () => this.fieldEditControl
  getLandAreaControl = () => this.landAreaControl
  getFieldsGroupsControl = () => this.fieldsGroups
  getCustomObjectsControl = () => this.customObjectsControl
  getAzzpPointsControl = () => this.azzpPointsControl
  getPlatsControl = () => this.platsControl
  getMarkersControl = () => this.markersControl
}
