import type { Polygon } from 'geojson'
import { type Land, partsOf, TurfHelpers } from '../../core/data/geometry/index.ts'
import { createField, FieldsApi } from '../../fields/data/fields.ts'
import { type Failure, t } from '../../platform/data.ts'
import { feedback } from '../../widgets/offers.ts'
import type { DrawnObject } from '../library/drawingControl.ts'
import type { FarmFields } from './farmFields.ts'
import { mayLieThere } from './landBelow.ts'
import { type LeftDrawing, offerAgain } from './leftDrawings.ts'
import type { MapScreen } from './screen.ts'

type LandArea = ReturnType<typeof createField>['land_area']

/** New fields drawn on the map, and measuring. */
export function drawing(screen: MapScreen, farm: FarmFields) {
  const { fam, state, library } = screen
  const pencil = fam.getDrawingControl()
  const measures = fam.getMeasurementsControl()
  /** An answer that comes late leaves alone what is drawn by then. */
  let run = 0
  /** The run whose drawing is on its way: should the server refuse it, it is offered again then. */
  let sent: number | undefined
  /** Of a field that is taken up again. */
  let block: LandArea | undefined

  const draw = () => pencil.enableDrawing(['polygon'], 'polygon', undefined, { polygonOptions: { editable: true } })

  const start = () => begin('')

  function begin(name: string): void {
    run++
    state.editDrawing = false
    measures.disableDrawing()
    block = undefined
    state.creationFieldName = name
    state.creationField = true
    draw()
  }

  function end(): void {
    run++
    pencil.removeAllDrawingManagerObjects()
    pencil.disableDrawing()
    state.creationField = false
  }

  const isUnsaved = () => state.creationField && sent !== run && pencil.holdsWork

  /** Given up, or left for something else: which of them it is, its owner says himself. */
  function leave(): void {
    if (!state.creationField) return
    pencil.complete()
    const [name, land_area] = [state.creationFieldName, block]
    const lands = isUnsaved() ? pencil.getDrawnObjects().map(landOf) : []
    end()
    const land: Land = { type: 'MultiPolygon', coordinates: lands.map(({ coordinates }) => coordinates) }
    const resume: LeftDrawing['resume'] = map => map.drawing.resume(name, land, land_area)
    if (lands.length) offerAgain(screen, { name: name.trim() || t('map.draw.title'), resume })
  }

  const landOf = ({ overlay }: DrawnObject) => library.orv_getGeoJson(overlay as google.maps.Polygon) as Polygon

  /** What could not be saved stays drawn, so that it can be tried again. */
  async function save(name?: string): Promise<boolean> {
    pencil.complete()
    const drawn = pencil.getDrawnObjects().filter(({ type }) => type === 'polygon')
    if (!drawn.length) {
      feedback('map.draw.nothing', 4000)
      return false
    }
    const [mine, land_area] = [run, block]
    sent = run
    // what is drawn while the answer is on its way would go with it
    const hold = (held: boolean) => drawn.forEach(({ overlay }) => overlay.setOptions({ editable: !held }))
    pencil.disableDrawing()
    hold(true)
    const drawOn = () => {
      sent = undefined
      hold(false)
      draw()
    }
    let isSaved = true
    for (const one of drawn) {
      const polygon = landOf(one)
      const drawnField = createField(name?.trim() || undefined, TurfHelpers.area(polygon), polygon)
      const field = { ...drawnField, land_area: land_area ?? drawnField.land_area }
      const left: LeftDrawing = {
        name: field.name,
        resume: map => map.drawing.resume(field.name, polygon, land_area),
      }
      try {
        if (!(await mayLieThere(polygon))) {
          isSaved = false
          if (mine !== run) {
            offerAgain(screen, left)
            continue
          }
          drawOn()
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
        offerAgain(screen, { ...left, failure })
      }
    }
    if (mine === run) end()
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
    leave()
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

  screen.onLeave(leave)
  return { start, leave, isUnsaved, save, resume, measure, stopMeasuring, removeMeasurements, measures }
}

export type Drawing = ReturnType<typeof drawing>
