import { shallowRef } from 'vue'
import { round } from '../../core/data/numbers.ts'
import { type Land, partsOf, TurfHelpers } from '../../core/data/geometry/index.ts'
import { freeLand } from '../../fields/data/countedTwice.ts'
import { FieldsApi } from '../../fields/data/fields.ts'
import { currentRoute, settleRefusal } from '../../platform/browser.ts'
import { type ChangedMeanwhile, copy, type Failure, publicSettings, same } from '../../platform/data.ts'
import { clearCallCache } from '../../shell/offers.ts'
import { feedback } from '../../widgets/offers.ts'
import { type FarmFields, nameOf } from './farmFields.ts'
import { fieldDivision } from './fieldDivision.ts'
import { offerAgain, useLeftDrawings } from './leftDrawings.ts'
import { outlineHistory } from './outlineHistory.ts'
import type { FieldOnMap, MapScreen } from './screen.ts'
import { isMineToHold, type Outline, storeOutline } from './storeOutline.ts'
import { unsentOutline } from './unsentLand.ts'

/** An outline on its way to the server. */
interface Drawn extends Outline {
  /** The editing that it comes from. */
  run: number
}

/** What is kept of an outline that was left. */
type Changed = Pick<Drawn, 'field' | 'polygon' | 'before'>

/** Changes a field's outline on the map screen. The field that is edited can be divided too. */
export function outlineEditing(screen: MapScreen, farm: FarmFields) {
  const { fam, state, library } = screen
  const editor = fam.getFieldEditControl()
  const control = fam.getFieldsControl()
  /** The field's outline when editing began: who saves it second is told. */
  let stored: Land | undefined
  /** The soil block around the edited field. */
  let block: Land | null = null
  /** Counts the editings: an answer that comes late belongs to an earlier one. */
  let run = 0
  /** The outline that is on its way: should the server refuse it, it is offered again then. */
  const sent = shallowRef<Land>()

  const edited = (): FieldOnMap | undefined => (state.editedFieldId ? farm.fields.get(state.editedFieldId) : undefined)

  const history = outlineHistory(state)
  const { endCuts, ...division } = fieldDivision(screen, farm, { edited, openEditor, stop })
  /** Corners of the outline that can be held: a hole that is moved over the border leaves the land with fewer. */
  let corners = 0
  const countCorners = () => (corners = editor.getPaths().flat().length)
  function tellArea(polygon: google.maps.Polygon): void {
    state.editedFieldArea = library.orv_getArea(polygon)
    const before = corners
    // while a corner is still held, the outline itself has not changed
    history.remember(editor.getEditedPolygon())
    // a finger may have rested on a corner without meaning to remove it
    state.isCornerRemoved = countCorners() < before
  }

  function openEditor(land: Land): void {
    const rings = partsOf(land).flatMap(({ coordinates }) => coordinates)
    const outline = rings.map(ring => ring.map(([lng = 0, lat = 0]) => ({ lat, lng })))
    editor.editField(outline, control.fieldPolygons, tellArea, land)
    history.goOnFrom(editor.getEditedPolygon())
    countCorners()
    state.isCornerRemoved = false
  }

  async function start(fieldId: string): Promise<void> {
    const field = farm.fields.get(fieldId)
    if (!field?.polygon) return
    state.editDrawing = false
    leave()
    const mine = ++run
    const outline = unsentOutline(fieldId) ?? field.polygon
    stored = outline
    Object.assign(state, {
      showFieldDetailModal: null,
      editedFieldId: fieldId,
      editedFieldName: nameOf(field),
      editedFieldArea: round(TurfHelpers.area(outline), publicSettings.ui.areaStoreDigits),
    })
    screen.openPanel('fields')
    // who is sent here to draw along the borders of blocks needs to see them
    if (!currentRoute().query.layer) fam.getLandAreaControl().removeAllEagriLandAreaBackgrounds()
    fam.getFieldsGroupsControl().removeAllFieldsGroups()
    hideEdited()
    openEditor(outline)
    // once the panel has taken its share of the window; a cut begins and ends beside the field
    setTimeout(() => mine === run && farm.focus(fieldId, 0.15), 100)
    try {
      const found = (await FieldsApi.getEagriLandAreaByFieldId.call(fieldId)) as { polygon?: Land } | undefined
      if (mine !== run || !found?.polygon) return
      block = found.polygon
      editor.renderEagriLandAreaBackground(found.polygon)
    } catch {
      // the outline can be edited without its block
    }
  }

  /** The field itself is no place to snap to while its corners move. */
  function hideEdited(): void {
    if (!state.editedFieldId) return
    control.showOnlyFieldPolygonBoundaries(state.editedFieldId)
    control.fieldPolygonsByIds.get(state.editedFieldId)?.setOptions({ visible: false })
  }

  const isUnsaved = () => state.editedFieldSteps > 0 && !same(editor.getEditedPolygon(), sent.value)

  /** The editing is given up, or left for something else: which of them it is, its owner says himself. */
  function leave(): void {
    const drawn = isUnsaved() && drawnSoFar()
    stop()
    if (drawn) left.leave(drawn)
  }
  function drawnSoFar(): Changed | undefined {
    const [field, polygon] = [edited(), editor.getEditedPolygon()]
    return field && polygon ? { field, polygon, before: stored } : undefined
  }
  const { againOf, ...left } = useLeftDrawings<Changed>(screen, {
    form: 'outline',
    typed: () => (state.editedFieldSteps > 0 ? copy(drawnSoFar()) : undefined),
    // corners that are moved after that aren't in what was sent
    isSaving: () => !!sent.value && !isUnsaved(),
    again: changed => ({ name: nameOf(changed.field), resume: ({ editing }) => editing.resume(changed) }),
  })

  /** Leaves the field as it is stored. */
  function stop(): void {
    run++
    const fieldId = state.editedFieldId
    endCuts()
    editor.disable()
    if (fieldId) {
      control.fieldPolygonsByIds.get(fieldId)?.setOptions({ visible: true })
      control.resetFillOpacityForPolygon(fieldId)
      control.resetColorForFieldPolygon(fieldId)
    }
    Object.assign(state, { editedFieldId: null, editedFieldName: null })
    history.clear()
    stored = sent.value = undefined
    block = null
  }

  /** What was drawn stays on the map until the server has it. */
  async function save(): Promise<boolean> {
    const [field, polygon] = [edited(), editor.getEditedPolygon()]
    return !!field && !!polygon && send({ field, polygon, size: state.editedFieldArea, before: stored, run })
  }

  /** The answer ends only the editing that it belongs to: he may have gone on to another field, or begun anew with this. */
  async function send(drawn: Drawn): Promise<boolean> {
    const { field, polygon } = drawn
    if (drawn.run === run) sent.value = polygon
    let kept: FieldOnMap | undefined
    try {
      kept = await storeOutline(farm, drawn).finally(() => drawn.run === run && (sent.value = undefined))
    } catch (failure) {
      const { error, reason, details } = failure as Failure
      if (error === 'common.changedMeanwhile') {
        void askWhose(drawn, details as ChangedMeanwhile)
          .then(() => settleRefusal(failure as Failure))
          .catch(console.error)
        return false
      }
      console.warn(failure)
      if (drawn.run === run)
        feedback(reason || 'packages.ui-map.pages.Map_page.feedbacks.failedUpdatingFieldGeometry', 6000)
      else offerAgain(screen, { ...againOf(drawn), failure })
      return false
    }
    if (!kept) {
      if (drawn.run !== run) offerAgain(screen, againOf(drawn))
      return false
    }
    clearCallCache()
    // corners that were moved while the answer was on its way are still to be saved
    if (drawn.run === run && same(editor.getEditedPolygon(), polygon)) stop()
    else if (state.editedFieldId === field._id) stored = polygon
    if (screen.isOpen()) {
      if (kept._id !== field._id) farm.forget(field._id)
      farm.draw(kept)
      hideEdited()
      await refresh(kept._id).catch(console.error)
    }
    feedback('packages.ui-map.pages.Map_page.feedbacks.fieldSaved', 4000)
    return true
  }

  /** Goes on with an outline that was left before the server refused it. */
  async function resume({ field, polygon, before }: Changed): Promise<void> {
    // the map may show another day
    if (!farm.fields.has(field._id)) await farm.refresh(field._id).catch(console.error)
    void start(field._id)
    if (state.editedFieldId !== field._id) return void feedback('common.notFound', 5000)
    stored = before
    take(polygon)
  }

  async function refresh(fieldId: string): Promise<void> {
    if (!screen.isOpen()) return
    await farm.refresh(fieldId)
    hideEdited()
  }

  async function askWhose(drawn: Drawn, meanwhile: ChangedMeanwhile): Promise<void> {
    const { field } = drawn
    if (await isMineToHold(field, meanwhile))
      return void (await send({ ...drawn, before: (meanwhile.now.polygon as Land | null) ?? undefined }))
    clearCallCache()
    if (drawn.run === run) stop()
    await refresh(field._id)
  }

  function undo(): void {
    const before = history.takeBack()
    if (!before) return
    openEditor(before)
    state.editedFieldArea = TurfHelpers.area(before)
  }

  function takeBlockShape(): void {
    if (!block) return void feedback('map.edit.noBlock', 4000)
    const others = [...farm.fields.values()].flatMap(({ _id, polygon, size }) =>
      polygon && _id !== state.editedFieldId ? [{ polygon, size }] : [],
    )
    const free = freeLand(block, others)
    if (free) take(free)
    else feedback('map.edit.blockTaken', 5000)
  }

  /** Puts an outline in place of the one on the map, which can be had back. */
  function take(outline: Land): void {
    history.remember(outline)
    openEditor(outline)
    state.editedFieldArea = TurfHelpers.area(outline)
  }

  screen.onLeave(leave)
  return {
    start,
    leave,
    isUnsaved,
    save,
    resume,
    undo,
    takeBlockShape,
    /** The next tap into the field cuts it, unless the button is pressed again. */
    insertHole: () => (editor.isInsertingHole() ? editor.unsetInsertHoleMode() : editor.setInsertHoleMode()),
    isInsertingHole: () => editor.isInsertingHole(),
    ...division,
  }
}

export type OutlineEditing = ReturnType<typeof outlineEditing>
