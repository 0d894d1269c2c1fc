/*
 * Puts the map screen together from its tools and returns them as one object. Screen and farm come
 * first because nearly all else is built on them; tracks need the machines and the plot, and the
 * plot in turn follows the points of the tracks. Beyond the wiring it lets go of a followed
 * machine when drawing begins and holds back the closing of the page while work is unsaved.
 */
import { ref, watch } from 'vue'
import { userId } from '../../platform/browser.ts'
import { feedback } from '../../widgets/offers.ts'
import { followChangedFields } from './changedFields.ts'
import { cropDialog } from './cropDialog.ts'
import { drawing as startDrawing } from './drawing.ts'
import { farmFields } from './farmFields.ts'
import { fieldPlot } from './fieldPlot.ts'
import { fieldWindow } from './fieldWindow.ts'
import { followLayers } from './layerSwitches.ts'
import { type LeftDrawing, offerAgain } from './leftDrawings.ts'
import { liveMachines } from './liveMachines.ts'
import { measuring as startMeasuring } from './measuring.ts'
import { outlineEditing } from './outlineEditing.ts'
import { type MapLibrary, openScreen } from './screen.ts'
import { machineTracks } from './tracks/index.ts'

/** The map screen with all that it can do, for its own components and for the parts that others add. */
export function openMap(library: MapLibrary) {
  const screen = openScreen(library)
  // `field` is declared only further down; the arrow function looks it up when called, so
  // `farmFields` must not call it while it is being set up.
  const farm = farmFields(screen, fieldId => void field.open(fieldId))
  followChangedFields(screen, farm)
  const editing = outlineEditing(screen, farm)
  const drawing = startDrawing(screen, farm)
  const measuring = startMeasuring(screen, drawing)
  const crops = cropDialog(screen, farm)
  const field = fieldWindow(screen, farm, editing, crops)

  const machines = liveMachines(screen)
  const plot = fieldPlot(screen, farm, () => {
    drawing.leave()
    editing.leave()
    measuring.stop()
  })
  const tracks = machineTracks(screen, machines, plot.onEditDrawingClick)
  plot.follow(tracks.points)

  screen.fam.isDrawnOn = screen.isDrawing
  watch(screen.isDrawing, draws => {
    if (!draws) return
    // a map that follows a machine would slip away under the drawing hand, and a window would take its clicks
    machines.resetMachineFocus()
    machines.map.closeInfoWindow()
  })
  // Preventing the event makes the browser ask before it leaves. Nobody is asked without a
  // signed-in user or without unsaved work.
  const keepWindow = (event: BeforeUnloadEvent) =>
    void (userId() && [drawing, plot, editing].some(work => work.isUnsaved()) && event.preventDefault())
  addEventListener('beforeunload', keepWindow)
  // The listener hangs on the window and would outlive the map, still asking about its work on
  // later pages.
  screen.onLeave(() => removeEventListener('beforeunload', keepWindow))

  const asksToDivide = ref(false)
  /** Asked only when there is something to divide. */
  function askToDivide(): void {
    // Dividing takes at least two pieces; no list at all counts as 0. With fewer, the state of the
    // edit decides which message appears.
    if ((screen.fam.getFieldEditControl().getNewPolygons()?.length ?? 0) > 1) asksToDivide.value = true
    else if (screen.state.confirmFieldEditShapeAction) feedback('map.edit.noStrip', 6000)
    else feedback('packages.ui-map.pages.Map_page.alerts.failedToLoadNewLandAreas', 6000)
  }
  const map = {
    screen,
    farm,
    editing,
    drawing,
    measuring,
    crops,
    field,
    machines,
    tracks,
    plot,
    asksToDivide,
    askToDivide,
    offerAgain: (left: LeftDrawing) => offerAgain(screen, left),
  }
  // Comes last because it is given the finished map.
  followLayers(map)
  return map
}

export type OpenMap = ReturnType<typeof openMap>
