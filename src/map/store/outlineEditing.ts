import { shallowRef } from 'vue'
import { round } from '../../core/data/numbers.ts'
import { type Land, partsOf, TurfHelpers } from '../../core/data/geometry/index.ts'
import { freeLand } from '../../fields/data/countedTwice.ts'
import { drawnApart } from '../../fields/data/drawnApart.ts'
import { type Field, FieldsApi } from '../../fields/data/fields.ts'
import { hectaresOfPart } from '../../fields/data/outlineCheck.ts'
import { currentRoute, failureText, settleRefusal } from '../../platform/browser.ts'
import { type ChangedMeanwhile, copy, type Failure, publicSettings, same } from '../../platform/data.ts'
import { clearCallCache } from '../../shell/offers.ts'
import { feedback } from '../../widgets/offers.ts'
import { type FarmFields, nameOf } from './farmFields.ts'
import { offerAgain, useLeftDrawings } from './leftDrawings.ts'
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

const STRIP_WIDTH = 5

/** Changes a field's outline on the map screen, and divides fields. */
export function outlineEditing(screen: MapScreen, farm: FarmFields) {
  const { fam, state, library } = screen
  const editor = fam.getFieldEditControl()
  const control = fam.getFieldsControl()
  /** The field's outline when editing began: who saves it second is told. */
  let stored: Land | undefined
  /** The soil block around the edited field. */
  let block: Land | null = null
  /** What a cancelled strip goes back to. */
  let beforeStrip: Land | null = null
  /** Answers for a field that is edited no longer come too late. */
  let run = 0
  /** The outline that is on its way: should the server refuse it, it is offered again then. */
  const sent = shallowRef<Land>()

  const edited = (): FieldOnMap | undefined => (state.editedFieldId ? farm.fields.get(state.editedFieldId) : undefined)

  /** The outline as it is, and as it was before each change. */
  let current: Land | null = null
  let former: Land[] = []
  function remember(changed: Land | null): void {
    if (!current || !changed || JSON.stringify(current) === JSON.stringify(changed)) return
    former.push(current)
    current = changed
    state.editedFieldSteps = former.length
  }
  /** How many can be held: a hole that is moved over the border leaves the land with fewer. */
  let corners = 0
  const countCorners = () => (corners = editor.getPaths().flat().length)
  function tellArea(polygon: google.maps.Polygon): void {
    state.editedFieldArea = library.orv_getArea(polygon)
    const before = corners
    // while a corner is still held, the outline itself has not changed
    remember(editor.getEditedPolygon())
    // a finger may have rested on it without meaning that
    state.isCornerRemoved = countCorners() < before
  }

  function openEditor(land: Land): void {
    const rings = partsOf(land).flatMap(({ coordinates }) => coordinates)
    const outline = rings.map(ring => ring.map(([lng = 0, lat = 0]) => ({ lat, lng })))
    editor.editField(outline, control.fieldPolygons, tellArea, land)
    current = editor.getEditedPolygon()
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

  /** Given up, or left for something else: which of them it is, its owner says himself. */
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
    Object.assign(state, { editedFieldId: null, editedFieldName: null, editedFieldSteps: 0 })
    stored = sent.value = undefined
    block = beforeStrip = current = null
    former = []
  }

  function endCuts(): void {
    editor.unsetFieldCutMode()
    editor.unsetFieldCutShapeMode()
    control.disableFieldsEventsPropagation()
    Object.assign(state, { confirmFieldEditAction: false, confirmFieldEditShapeAction: false })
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
    const before = former.pop()
    if (!before) return
    openEditor(before)
    state.editedFieldArea = TurfHelpers.area(before)
    state.editedFieldSteps = former.length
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

  /** In place of the outline that is on the map, which can be had back. */
  function take(outline: Land): void {
    remember(outline)
    openEditor(outline)
    state.editedFieldArea = TurfHelpers.area(outline)
  }

  function cutByLine(): void {
    editor.setFieldCutMode()
    control.enableFieldsEventsPropagation()
    state.confirmFieldEditAction = true
  }

  function cutStrip(): void {
    beforeStrip = editor.getEditedPolygon()
    editor.setFieldCutShapeMode()
    editor.polysnapper?.disable()
    control.enableFieldsEventsPropagation()
    state.confirmFieldEditShapeAction = true
    editor.changeFieldShapeCutWidth(STRIP_WIDTH)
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

  /** The fields between which the line is the border, as it crosses the block in whose list they were made. */
  function drawnBeside() {
    const field = edited()
    const isLine = field && !unsentOutline(field._id) && !state.confirmFieldEditShapeAction
    return isLine ? drawnApart(field, farm.fields.values(), editor.getNewPolygons() ?? []) : []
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
      created = await (isBorder ? drawBorder : createNewFieldsFromPolygons).call(field._id, parts)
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
    cutByLine,
    cutStrip,
    setStripWidth: (metres: number) => editor.changeFieldShapeCutWidth(metres),
    cancelCut,
    partSizes,
    drawnBeside,
    divide,
  }
}

export type OutlineEditing = ReturnType<typeof outlineEditing>
