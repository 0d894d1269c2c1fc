import { nextTick, shallowReactive, watch } from 'vue'
import { type Land, partsOf, type Place, TurfHelpers } from '../../core/data/geometry/index.ts'
import { createField, FieldsApi } from '../../fields/data/fields.ts'
import { type Failure, t } from '../../platform/data.ts'
import { shpDownload } from '../../shell/offers.ts'
import { feedback } from '../../widgets/offers.ts'
import type { DrawnObject } from '../library/drawingControl.ts'
import type { FarmFields } from './farmFields.ts'
import { mayLieThere } from './landBelow.ts'
import { type LeftDrawing, offerAgain } from './leftDrawings.ts'
import type { MapScreen } from './screen.ts'

const CONCAVITY = 5
/** Metres that the outline reaches beyond the outermost tracks. */
const EDGE = 1
const NO_POLYGON = 'packages.ui-map.pages.Map_page.feedbacks.noPolygon'

/**
 * Works out a field from where machines have driven inside a rough shape that the user draws. What is being drawn there is
 * left for it.
 */
export function fieldPlot(screen: MapScreen, farm: FarmFields, leaveOthers: () => void) {
  const { fam, state, library } = screen
  const pencil = fam.getDrawingControl()
  const plot = shallowReactive({ concavity: CONCAVITY, rendered: null as Land | null })
  /** Where machines have driven, as far as it is on the map. */
  let pointsOnMap = (): Place[] => []
  let run = 0
  /** On its way to the server. */
  let sent: Land | null = null
  /** What its owner has taken away as a file. */
  let taken: Land | null = null
  /** As it stands in the form. */
  let typed = { name: '', code: '', square: '' }
  /** What lay below the map: by it the tracks are taken off again. */
  let barBefore = 'closed'

  const shapeOf = (drawn: DrawnObject) => library.orv_getGeoJson(drawn.overlay as google.maps.Polygon)

  async function drawFieldPlot(drawn: DrawnObject): Promise<void> {
    const mine = ++run
    const { GoogleMapsHelpers } = await import('./mapsHelpers.ts')
    if (mine !== run) return
    const found = GoogleMapsHelpers.createPolygon(pointsOnMap(), shapeOf(drawn), EDGE, plot.concavity)
    // what an earlier shape has given is not to be saved in its place
    removePlot()
    if (!found) return void feedback('map.plot.nothing', 5000)
    plot.rendered = found.geometry
    const rings = partsOf(found.geometry).flatMap(({ coordinates }) => coordinates)
    const paths = rings.map(ring => ring.map(([lng = 0, lat = 0]) => ({ lat, lng })))
    pencil.renderPolygon(paths, polygon => (plot.rendered = library.orv_getGeoJson(polygon)))
  }

  /** The outline follows the latest shape, also when its corners are moved. */
  function take(drawn: DrawnObject): void {
    const former = pencil.getDrawnObjects().filter(other => other !== drawn)
    fam.removeObjects(former.map(({ overlay }) => overlay))
    pencil.drawnObjects = [drawn]
    for (const change of ['set_at', 'insert_at', 'remove_at'])
      (drawn.overlay as google.maps.Polygon).getPath().addListener(change, () => void drawFieldPlot(drawn))
    void drawFieldPlot(drawn)
  }

  const isLost = (drawn: Land) => drawn !== sent && (drawn !== taken || Object.values(typed).some(text => text.trim()))
  const isUnsaved = () => state.editDrawing && (plot.rendered ? isLost(plot.rendered) : pencil.holdsWork)

  const blockOf = ({ code, square }: typeof typed) => ({
    ...createField().land_area,
    ZKOD: code.trim(),
    CTVEREC: square.trim(),
  })
  /** It comes back as any other field that is drawn, as its tracks may be gone by then. */
  const leave = (drawn: Land, given: typeof typed, failure?: unknown) => {
    const name = given.name.trim()
    const resume: LeftDrawing['resume'] = map => map.drawing.resume({ name, land: drawn, land_area: blockOf(given) })
    offerAgain(screen, { name: name || t('map.draw.title'), failure, resume })
  }

  function removePlot(): void {
    pencil.removePolygon()
    plot.rendered = null
  }

  function reset(): void {
    run++
    // also a shape that is not closed yet
    pencil.corners = []
    pencil.removeAllDrawingManagerObjects()
    removePlot()
    plot.concavity = CONCAVITY
  }

  function begin(): void {
    leaveOthers()
    barBefore = state.activeBottomPanel
    screen.openPanel('closed')
    screen.closeBottomPanel()
    const options = { polygonOptions: { editable: true, zIndex: 999 } }
    // a panel that draws gives the pencil back when it has closed
    void nextTick(() => state.editDrawing && pencil.enableDrawing(['polygon'], 'polygon', take, options))
  }

  function end(): void {
    const drawn = plot.rendered
    reset()
    pencil.disableDrawing()
    if (state.activeBottomPanel === 'closed') state.activeBottomPanel = barBefore
    if (drawn && isLost(drawn)) leave(drawn, typed)
  }

  // at once: another tool ends this one before it takes the pencil
  watch(
    () => state.editDrawing,
    on => (on ? begin() : end()),
    { flush: 'sync' },
  )

  screen.onLeave(() => void (state.editDrawing = false))

  function onChangeConcavity(precision: number): void {
    // a small number lets the outline into every bay
    plot.concavity = precision > 1 ? 11 - precision : Infinity
    const drawn = pencil.getDrawnObjects().at(-1)
    if (drawn) void drawFieldPlot(drawn)
  }

  async function onDownload(): Promise<void> {
    if (!plot.rendered) return void feedback(NO_POLYGON, 4000)
    // square metres, as other programs expect them here
    const drawn = plot.rendered
    await shpDownload('zakres', TurfHelpers.area(drawn) * 10_000, drawn)
    taken = drawn
  }

  /** What was drawn and typed stays until the server has it. */
  async function onCreate(name: string, code: string, square: string): Promise<boolean> {
    if (!plot.rendered) {
      feedback(NO_POLYGON, 4000)
      return false
    }
    const drawn = plot.rendered
    const given = { name, code, square }
    const field = { ...createField(name, TurfHelpers.area(drawn), drawn), land_area: blockOf(given) }
    sent = drawn
    try {
      if (!(await mayLieThere(farm, drawn))) {
        if (plot.rendered !== drawn) leave(drawn, given)
        sent = null
        return false
      }
      const { _id } = await FieldsApi.createDrawnField.call(field)
      feedback('packages.ui-map.pages.Map_page.feedbacks.fieldSaved', 4000)
      if (screen.isOpen()) void farm.refresh(_id).catch(console.error)
      return true
    } catch (failure) {
      sent = null
      console.warn(failure)
      if (plot.rendered === drawn)
        feedback((failure as Failure).reason || 'packages.ui-map.pages.Map_page.feedbacks.failedSavingField', 6000)
      else leave(drawn, given, failure)
      return false
    }
  }

  return {
    isUnsaved,
    follow: (points: () => Place[]) => void (pointsOnMap = points),
    onEditDrawingClick: () => void (state.editDrawing = !state.editDrawing),
    fieldPlotModalProps: () => ({
      showFieldPlotModal: state.editDrawing,
      drawn: !!plot.rendered,
      hectares: plot.rendered ? TurfHelpers.area(plot.rendered) : 0,
      onDownload,
      onCreate,
      onType: (now: typeof typed) => void (typed = now),
      onChangeConcavity,
      onReset: reset,
      onClose: () => void (state.editDrawing = false),
    }),
  }
}
