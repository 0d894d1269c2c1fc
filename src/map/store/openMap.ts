import { ref, shallowRef, watch } from 'vue'
import { feedback } from '../../widgets/offers.ts'
import { cropDialog } from './cropDialog.ts'
import { drawing as startDrawing } from './drawing.ts'
import { farmFields } from './farmFields.ts'
import { fieldWindow } from './fieldWindow.ts'
import { followLayers } from './layerSwitches.ts'
import { type LiveMachines, liveMachines } from './liveMachines.ts'
import { outlineEditing } from './outlineEditing.ts'
import { type MapLibrary, openScreen } from './screen.ts'

/** The map screen with all that it can do, for its own components and for the parts that others add. */
export function openMap(library: MapLibrary) {
  const screen = openScreen(library)
  const farm = farmFields(screen, fieldId => void field.open(fieldId))
  const editing = outlineEditing(screen, farm)
  const drawing = startDrawing(screen, farm)
  const crops = cropDialog(screen, farm)
  const field = fieldWindow(screen, farm, editing, crops)

  /** There once the map is on the page. */
  const machines = shallowRef<LiveMachines>()
  const showMachines = () => (machines.value = liveMachines(screen))

  // a map that follows a machine would slip away under the drawing hand
  watch(
    () => screen.state.creationField || !!screen.state.editedFieldId,
    draws => draws && machines.value?.unfocus(),
  )

  const asksToDivide = ref(false)
  /** Asked only when there is something to divide. */
  function askToDivide(): void {
    if ((screen.fam.getFieldEditControl().getNewPolygons()?.length ?? 0) > 1) asksToDivide.value = true
    else feedback('packages.ui-map.pages.Map_page.alerts.failedToLoadNewLandAreas', 6000)
  }
  const map = { screen, farm, editing, drawing, crops, field, machines, showMachines, asksToDivide, askToDivide }
  followLayers(map)
  return map
}

export type OpenMap = ReturnType<typeof openMap>
