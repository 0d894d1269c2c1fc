import type { Polygon } from 'geojson'
import { TurfHelpers } from '../../core/data/geometry/index.ts'
import { createField, FieldsApi } from '../../fields/data/fields.ts'
import { feedback } from '../../widgets/offers.ts'
import type { FarmFields } from './farmFields.ts'
import type { MapScreen } from './screen.ts'

/** New fields drawn on the map, and measuring. */
export function drawing(screen: MapScreen, farm: FarmFields) {
  const { fam, state, library } = screen
  const pencil = fam.getDrawingControl()
  const measures = fam.getMeasurementsControl()
  /** An answer that comes late leaves alone what is drawn by then. */
  let run = 0

  function start(): void {
    run++
    state.editDrawing = false
    measures.disableDrawing()
    pencil.enableDrawing(['polygon'], 'polygon', undefined, { polygonOptions: { editable: true } })
    state.creationField = true
  }

  function cancel(): void {
    run++
    pencil.removeAllDrawingManagerObjects()
    pencil.disableDrawing()
    state.creationField = false
  }

  /** What could not be saved stays drawn, so that it can be tried again. */
  async function save(name?: string): Promise<boolean> {
    const drawn = pencil.getDrawnObjects().filter(({ type }) => type === 'polygon')
    if (!drawn.length) {
      feedback('map.draw.nothing', 4000)
      return false
    }
    const mine = run
    for (const one of drawn) {
      const polygon = library.orv_getGeoJson(one.overlay as google.maps.Polygon) as Polygon
      const field = createField(name?.trim() || undefined, TurfHelpers.area(polygon), polygon)
      try {
        const { _id } = await FieldsApi.createDrawnField.call(field)
        pencil.drawnObjects = pencil.drawnObjects.filter(other => other !== one)
        fam.removeObjects([one.overlay])
        if (screen.isOpen()) await farm.refresh(_id)
      } catch (failure) {
        console.warn(failure)
        feedback('packages.ui-map.pages.Map_page.feedbacks.failedSavingField', 4000)
        return false
      }
    }
    if (mine === run) cancel()
    feedback('packages.ui-map.pages.Map_page.feedbacks.fieldSaved', 4000)
    return true
  }

  const fieldsPassClicks = (pass: boolean) => {
    const controls = [fam.getFieldsControl(), fam.getPlatsControl()] as const
    if (pass) controls[0].enableFieldsEventsPropagation()
    else controls[0].disableFieldsEventsPropagation()
  }

  function measure(kind: 'area' | 'length'): void {
    if (state.creationField) cancel()
    state.editDrawing = false
    fieldsPassClicks(true)
    if (kind === 'area') measures.setModePolygon()
    else measures.setModePolyline()
  }

  function stopMeasuring(): void {
    fieldsPassClicks(false)
    measures.disableDrawing()
  }

  function removeMeasurements(): void {
    stopMeasuring()
    measures.removeAllMeasurements()
  }

  return { start, cancel, save, measure, stopMeasuring, removeMeasurements, measures }
}

export type Drawing = ReturnType<typeof drawing>
