import type { Drawing } from './drawing.ts'
import type { MapScreen } from './screen.ts'

/** Measures areas and lengths on the map. What is being drawn there is left for it. */
export function measuring({ fam, state }: MapScreen, drawing: Drawing) {
  const control = fam.getMeasurementsControl()
  const fields = fam.getFieldsControl()

  function start(kind: 'area' | 'length'): void {
    drawing.leave()
    state.editDrawing = false
    fields.enableFieldsEventsPropagation()
    if (kind === 'area') control.setModePolygon()
    else control.setModePolyline()
  }

  function stop(): void {
    fields.disableFieldsEventsPropagation()
    control.disableDrawing()
  }

  function removeAll(): void {
    stop()
    control.removeAllMeasurements()
  }

  return { control, start, stop, removeAll }
}
