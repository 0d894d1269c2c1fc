import type { Land } from '../../core/data/geometry/index.ts'
import { drawnApart, partsAlong } from '../../fields/data/drawnApart.ts'
import { type Field, FieldsApi } from '../../fields/data/fields.ts'
import { hectaresOfPart } from '../../fields/data/outlineCheck.ts'
import { failureText } from '../../platform/browser.ts'
import type { Failure } from '../../platform/data.ts'
import { clearCallCache } from '../../shell/offers.ts'
import { feedback } from '../../widgets/offers.ts'
import { type FarmFields, nameOf } from './farmFields.ts'
import type { FieldOnMap, MapScreen } from './screen.ts'
import { unsentOutline } from './unsentLand.ts'

const STRIP_METRES = 5

/** What a division needs of the editing in which it takes place. */
interface Editing {
  edited: () => FieldOnMap | undefined
  openEditor: (land: Land) => void
  stop: () => void
}

/** Cuts the edited field by a line, or a strip off its border, and divides it along the cut. */
export function fieldDivision(screen: MapScreen, farm: FarmFields, { edited, openEditor, stop }: Editing) {
  const { fam, state } = screen
  const editor = fam.getFieldEditControl()
  const control = fam.getFieldsControl()
  /** What a cancelled strip goes back to. */
  let beforeStrip: Land | null = null

  /** The server divides the land that it knows. */
  function isStored(): boolean {
    if (state.editedFieldSteps) feedback('map.edit.saveFirst', 6000)
    return !state.editedFieldSteps
  }

  function cutByLine(): void {
    if (!isStored()) return
    editor.setFieldCutMode()
    control.enableFieldsEventsPropagation()
    control.labels.giveWay(true)
    state.confirmFieldEditAction = true
  }

  function cutStrip(): void {
    if (!isStored()) return
    beforeStrip = editor.getEditedPolygon()
    editor.setFieldCutShapeMode()
    editor.polysnapper?.disable()
    control.enableFieldsEventsPropagation()
    state.confirmFieldEditShapeAction = true
    editor.changeFieldShapeCutWidth(STRIP_METRES)
  }

  function endCuts(): void {
    editor.unsetFieldCutMode()
    editor.unsetFieldCutShapeMode()
    control.disableFieldsEventsPropagation()
    control.labels.giveWay(false)
    Object.assign(state, { confirmFieldEditAction: false, confirmFieldEditShapeAction: false })
    beforeStrip = null
  }

  function cancelCut(): void {
    const back = state.confirmFieldEditShapeAction ? beforeStrip : null
    endCuts()
    if (back) openEditor(back)
  }

  /** Hectares of what the field is to be divided into. */
  function partSizes(): number[] {
    const field = edited()
    // an outline that is still to be sent brings its own hectares
    const whole = field && !unsentOutline(field._id) ? field : {}
    return (editor.getNewPolygons() ?? []).map(part => hectaresOfPart(whole, part))
  }

  function sidesOfLine(): readonly Land[] {
    const line = editor.newPolygonsLine
    return line ? partsAlong(editor.getNewPolygons() ?? [], line) : []
  }

  /** The fields between which the line is the border, as it crosses the block in whose list they were made. */
  function drawnBeside() {
    const [field, sides] = [edited(), sidesOfLine()]
    return field && sides.length && !unsentOutline(field._id) ? drawnApart(field, farm.fields.values(), sides) : []
  }

  /** The parts begin where the field ends; nothing has changed unless the server has taken them. */
  async function divide(): Promise<boolean> {
    const field = edited()
    const parts = editor.getNewPolygons()
    if (!field) return false
    if (!parts || parts.length < 2) {
      feedback('packages.ui-map.pages.Map_page.alerts.failedToLoadNewLandAreas', 6000)
      return false
    }
    const isBorder = drawnBeside().length > 0
    let created: Field[]
    try {
      const { drawBorder, createNewFieldsFromPolygons } = FieldsApi
      created = await (isBorder
        ? drawBorder.call(field._id, [...sidesOfLine()])
        : createNewFieldsFromPolygons.call(field._id, parts))
    } catch (failure) {
      if ((failure as Failure).error === 'link.cancelled') return false
      // he may have gone on to another field
      feedback('map.edit.notDivided', 8000, { name: nameOf(field), reason: failureText(failure) })
      return false
    }
    clearCallCache()
    if (isBorder) feedback('packages.ui-map.pages.Map_page.feedbacks.fieldSaved', 4000)
    else feedback('map.edit.divided', 5000, { name: nameOf(field) })
    if (!screen.isOpen()) return true
    // he may have gone on to another field while the answer was on its way
    if (edited()?._id === field._id) stop()
    farm.forget(field._id)
    // in the colour of the crop at once; its record is each part's own
    for (const part of created)
      farm.draw({ ...part, fieldCrop: farm.fields.get(part._id)?.fieldCrop ?? field.fieldCrop })
    void Promise.all(created.map(({ _id }) => farm.refresh(_id))).catch(console.error)
    farm.countDrawn()
    fam.updateSnapablePoints()
    return true
  }

  return {
    cutByLine,
    cutStrip,
    setStripWidth: (metres: number) => editor.changeFieldShapeCutWidth(metres),
    cancelCut,
    endCuts,
    partSizes,
    drawnBeside,
    divide,
  }
}
