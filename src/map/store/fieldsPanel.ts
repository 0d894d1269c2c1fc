/*
 * Turns the state of an open map and its tools for drawing, editing and measuring into one flat
 * record of values and callbacks for the panel of field tools. The values are read while the
 * record is built, so a later change shows only in a record built anew. The callbacks go the other
 * way: some write straight into the screen's state, the rest hand over to the part of the map that
 * does the work. Nothing is kept here between two calls.
 */
import type { MapAction } from '../../core/data/tables/mapActions.ts'
import { writeNumber } from '../../core/data/numbers.ts'
import type { LandUse } from '../../fields/data/landUses.ts'
import type { OpenMap } from './openMap.ts'
import { isLayerOn } from './layerSwitches.ts'
import { panels } from './mapParts.ts'
import { t } from '../../platform/data.ts'

/** What the panel of field tools shows and calls. */
export interface FieldsPanelData {
  /** How much land is drawn. */
  summary: string
  /** Tools that other parts bring into this panel. */
  tools: readonly { name: string; label: string; icon: string }[]
  /**
   * Takes the `name` of one of the `tools` and opens it as a panel of the screen.
   */
  onTool: (name: string) => void
  validIn: Date
  onValidInChange: (day: Date) => void
  onReloadFields: () => void
  /**
   * True while the counter of fields is above zero; for just as long `summary` is an empty text,
   * so that no half-counted hectares are shown.
   */
  fieldsLoading: boolean

  isCreationFieldActive: boolean
  creationFieldName: string
  creationFieldSince: Date | null
  creationFieldUse: LandUse
  creationFieldArea: number
  isCreationFieldClosed: boolean
  /** The drawing is the outline of a field that has been there. */
  isOutlineOnly: boolean
  /** The map shows the whole country until somebody has found his land on it. */
  isFirstField: boolean
  onCreationFieldSince: (day: Date | null) => void
  onCreationFieldUse: (use: LandUse) => void
  onCreationFieldEnable: () => void
  onCreationFieldDisable: () => void
  onCreationFieldName: (name: string) => void
  onCreationFieldSave: () => Promise<boolean>
  onCreationFieldUndo: () => void
  /**
   * Follows the number of steps taken: false at 0, true from the first one on.
   */
  canUndoFieldCreation: boolean

  /**
   * There is no flag of its own for this: a field is being edited as long as the state holds the
   * id of one.
   */
  isFieldEditActive: boolean
  editedFieldName: string
  editedFieldArea: number
  confirmFieldEditAction: boolean
  confirmFieldEditShapeAction: boolean
  onEditFieldSave: () => unknown
  onEditFieldCancel: () => void
  onEditFieldUndo: () => void
  canUndoFieldEdit: boolean
  isCornerRemoved: boolean
  onEditFieldShapeByEagri: () => void
  onEditFieldInsertHole: () => void
  /** A tap into the field is awaited. */
  isInsertingHole: boolean
  onEditFieldCut: () => void
  onEditFieldCutShape: () => void
  /**
   * Sets the width that `onEditFieldCutShape` works with; a cut by a line has none.
   */
  onShapeCutWidthChange: (metres: number) => void
  /** Of a line or a strip, whichever waits. */
  onEditFieldCutSave: () => unknown
  onEditFieldCutCancel: () => void

  onMeasurementArea: () => void
  onMeasurementLength: () => void
  onMeasurementRemoveAll: () => void
  onMeasurementDisable: () => void
  isPanelButtonActive: (action: MapAction) => boolean
  onSnapToggle: () => void
  isSnapEnabled: boolean
}

export default function fieldsPanelData(map: OpenMap): FieldsPanelData {
  // Several methods of these parts go into the record as bare references and are then called
  // without their object, so they must not depend on `this`.
  const { screen, farm, editing, drawing, measuring, askToDivide } = map
  const { state } = screen
  return {
    summary: state.fieldCounter
      ? ''
      : t('map.summary', { count: state.drawnFields, hectares: writeNumber(state.drawnHectares, 2, 2) }),
    tools: panels().filter(({ within }) => within === 'fields'),
    onTool: screen.openPanel,
    validIn: state.validIn,
    // Days are compared by their time, as two `Date` objects of the same moment are never equal by
    // `===`; without this, choosing the same day again would load the farm once more. The day is
    // stored even while the layer `lpisFields` is off, but then nothing is loaded.
    onValidInChange(day) {
      if (day.getTime() === state.validIn.getTime()) return
      state.validIn = day
      if (isLayerOn('lpisFields')) void farm.load(day)
    },
    onReloadFields: () => void farm.reload(),
    fieldsLoading: state.fieldCounter > 0,

    isCreationFieldActive: state.creationField,
    creationFieldName: state.creationFieldName,
    creationFieldSince: state.creationFieldSince,
    creationFieldUse: state.creationFieldUse,
    creationFieldArea: state.creationFieldArea,
    isCreationFieldClosed: state.isCreationFieldClosed,
    isOutlineOnly: !!state.outlinedField,
    isFirstField: state.fieldsFetchFinished && !state.drawnFields,
    onCreationFieldSince: day => (state.creationFieldSince = day),
    onCreationFieldUse: use => (state.creationFieldUse = use),
    onCreationFieldEnable: drawing.start,
    onCreationFieldDisable: drawing.leave,
    onCreationFieldName: name => (state.creationFieldName = name),
    // The name is read when the callback runs, not when the record is built, so what was typed
    // last is what gets saved.
    onCreationFieldSave: () => drawing.save(state.creationFieldName),
    onCreationFieldUndo: drawing.undo,
    canUndoFieldCreation: state.creationFieldSteps > 0,

    isFieldEditActive: !!state.editedFieldId,
    editedFieldName: state.editedFieldName ?? '',
    editedFieldArea: state.editedFieldArea,
    confirmFieldEditAction: state.confirmFieldEditAction,
    confirmFieldEditShapeAction: state.confirmFieldEditShapeAction,
    onEditFieldSave: editing.save,
    onEditFieldCancel: editing.leave,
    onEditFieldUndo: editing.undo,
    canUndoFieldEdit: state.editedFieldSteps > 0,
    isCornerRemoved: state.isCornerRemoved,
    onEditFieldShapeByEagri: editing.takeBlockShape,
    onEditFieldInsertHole: editing.insertHole,
    isInsertingHole: editing.isInsertingHole(),
    onEditFieldCut: editing.cutByLine,
    onEditFieldCutShape: editing.cutStrip,
    onShapeCutWidthChange: editing.setStripWidth,
    onEditFieldCutSave: askToDivide,
    onEditFieldCutCancel: editing.cancelCut,

    onMeasurementArea: () => measuring.start('area'),
    onMeasurementLength: () => measuring.start('length'),
    onMeasurementRemoveAll: measuring.removeAll,
    onMeasurementDisable: measuring.stop,
    // Asks the control at each call, whereas `isSnapEnabled` is a value taken once for the record.
    isPanelButtonActive: action => measuring.control.getCurrentMapAction() === action,
    // Called on the control itself, so that the method keeps its `this`.
    onSnapToggle: () => measuring.control.toggleSnap(),
    isSnapEnabled: measuring.control.isSnapEnabled(),
  }
}
