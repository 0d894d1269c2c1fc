import type { Polygon } from 'geojson'
import { type Land, partsOf, TurfHelpers } from '../../core/data/geometry/index.ts'
import { createField, FieldsApi } from '../../fields/data/fields.ts'
import type { Failure } from '../../platform/data.ts'
import { feedback } from '../../widgets/offers.ts'
import type { FarmFields } from './farmFields.ts'
import { mayLieThere } from './landBelow.ts'
import { offerAgain } from './leftDrawings.ts'
import type { MapScreen } from './screen.ts'

type LandArea = ReturnType<typeof createField>['land_area']

/** New fields drawn on the map, and measuring. */
export function drawing(screen: MapScreen, farm: FarmFields) {
  const { fam, state, library } = screen
  const pencil = fam.getDrawingControl()
  const measures = fam.getMeasurementsControl()
  /** An answer that comes late leaves alone what is drawn by then. */
  let run = 0
  /** Of a field that is taken up again. */
  let block: LandArea | undefined

  const draw = () => pencil.enableDrawing(['polygon'], 'polygon', undefined, { polygonOptions: { editable: true } })

  function start(): void {
    begin('')
    draw()
  }

  function begin(name: string): void {
    run++
    state.editDrawing = false
    measures.disableDrawing()
    block = undefined
    state.creationFieldName = name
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
    pencil.complete()
    const drawn = pencil.getDrawnObjects().filter(({ type }) => type === 'polygon')
    if (!drawn.length) {
      feedback('map.draw.nothing', 4000)
      return false
    }
    const [mine, land_area] = [run, block]
    // what is drawn while the answer is on its way would go with it
    const hold = (held: boolean) => drawn.forEach(({ overlay }) => overlay.setOptions({ editable: !held }))
    pencil.disableDrawing()
    hold(true)
    const drawOn = () => {
      hold(false)
      draw()
    }
    let isSaved = true
    for (const one of drawn) {
      const polygon = library.orv_getGeoJson(one.overlay as google.maps.Polygon) as Polygon
      const drawnField = createField(name?.trim() || undefined, TurfHelpers.area(polygon), polygon)
      const field = { ...drawnField, land_area: land_area ?? drawnField.land_area }
      try {
        if (!(await mayLieThere(polygon))) {
          if (mine === run) drawOn()
          return false
        }
        const { _id } = await FieldsApi.createDrawnField.call(field)
        pencil.drawnObjects = pencil.drawnObjects.filter(other => other !== one)
        fam.removeObjects([one.overlay])
        if (screen.isOpen()) await farm.refresh(_id).catch(console.error)
      } catch (failure) {
        console.warn(failure)
        isSaved = false
        if (mine === run) {
          drawOn()
          feedback((failure as Failure).reason || 'packages.ui-map.pages.Map_page.feedbacks.failedSavingField', 6000)
          return false
        }
        offerAgain(screen, {
          name: field.name,
          failure,
          resume: map => map.drawing.resume(field.name, polygon, land_area),
        })
      }
    }
    if (mine === run) cancel()
    if (isSaved) feedback('packages.ui-map.pages.Map_page.feedbacks.fieldSaved', 4000)
    return isSaved
  }

  /** Goes on with a field that was left before the server refused it. */
  function resume(name: string, polygon: Land, land_area?: LandArea): void {
    begin(name)
    block = land_area
    const bounds = new library.maps.LatLngBounds()
    for (const { coordinates } of partsOf(polygon)) {
      const paths = coordinates.map(ring => ring.slice(0, -1).map(([lng = 0, lat = 0]) => ({ lat, lng })))
      pencil.putPolygon(paths)
      paths.flat().forEach(corner => bounds.extend(corner))
    }
    screen.openPanel('fields')
    fam.fitBounds(bounds)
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

  return { start, cancel, save, resume, measure, stopMeasuring, removeMeasurements, measures }
}

export type Drawing = ReturnType<typeof drawing>
