import type { Polygon } from 'geojson'
import { ref } from 'vue'
import { type Land, partsOf, type Place, TurfHelpers } from '../../core/data/geometry/index.ts'
import { yearOf } from '../../core/data/clock.ts'
import { startOfDay } from '../../core/data/dates.ts'
import { seasonPeriod } from '../../crops/data/season.ts'
import { createField, FieldsApi } from '../../fields/data/fields.ts'
import { type LandUse, landUseOf } from '../../fields/data/landUses.ts'
import { borneOut } from '../../fields/data/outlineCheck.ts'
import { failureText, settleRefusal, standsAfterAll, stillRevocable } from '../../platform/browser.ts'
import { type ChangedMeanwhile, copy, type Failure, same, t } from '../../platform/data.ts'
import { clearCallCache } from '../../shell/offers.ts'
import { feedback } from '../../widgets/offers.ts'
import type { DrawnObject } from '../library/drawingControl.ts'
import { type FarmFields, nameOf } from './farmFields.ts'
import { mayLieThere } from './landBelow.ts'
import { offerAgain, useLeftDrawings } from './leftDrawings.ts'
import type { FieldOnMap, MapScreen } from './screen.ts'
import { isMineToHold, type Outline, storeOutline } from './storeOutline.ts'
import { unsentFields } from './unsentLand.ts'

type LandArea = ReturnType<typeof createField>['land_area']

/** What is known of a field before it is stored. */
export interface Draft {
  name: string
  /** Shapes that are closed. */
  land?: Land
  /** Of one that isn't. */
  corners?: readonly Place[]
  land_area?: LandArea | undefined
  since?: Date | null
  landUse?: LandUse
  /** The field that gets the outline; without it a new one begins. */
  field?: FieldOnMap | null
}

type DrawnField = ReturnType<typeof createField> & { polygon: Polygon; valid_from: Date }
type NewField = DrawnField & { one: DrawnObject }

/** New fields drawn on the map, and measuring. */
export function drawing(screen: MapScreen, farm: FarmFields) {
  const { fam, state, library } = screen
  const pencil = fam.getDrawingControl()
  const measures = fam.getMeasurementsControl()
  /** An answer that comes late leaves alone what is drawn by then. */
  let run = 0
  /** The run whose drawing is on its way: should the server refuse it, it is offered again then. */
  let sent: number | undefined
  const isSending = ref(false)
  /** Counts the corners that were set and moved, of which nothing else tells. */
  const strokes = ref(0)
  /** Of a field that is taken up again. */
  let block: LandArea | undefined
  /** New fields that were called off when the server may have had them: until there is a signal nobody knows. */
  const inDoubt: DrawnField[] = []
  /** Those that stand after all. */
  const standing: Polygon[] = []

  const draw = () =>
    pencil.enableDrawing(['polygon'], 'polygon', follow, { polygonOptions: { editable: true }, onCorner: measureDrawn })

  /** Hectares are told while corners are still being set and moved. */
  function measureDrawn(): void {
    strokes.value++
    const corners = pencil.corners.map(({ lat, lng }) => [lng, lat])
    const open: Polygon[] = corners.length > 2 ? [{ type: 'Polygon', coordinates: [[...corners, corners[0]!]] }] : []
    state.isCreationFieldClosed = !corners.length && pencil.getDrawnObjects().length > 0
    state.creationFieldArea = [...pencil.getDrawnObjects().map(landOf), ...open].reduce(
      (sum, land) => sum + TurfHelpers.area(land),
      0,
    )
  }
  function follow({ overlay }: Pick<DrawnObject, 'overlay'>): void {
    for (const change of ['set_at', 'insert_at', 'remove_at'])
      (overlay as google.maps.Polygon).getPath().addListener(change, measureDrawn)
    measureDrawn()
  }

  /** Counts what was asked for: the latest wins. */
  let asked = 0
  function start(): void {
    asked++
    begin({ name: '' })
  }

  /** Draws what a field that was only written down has lacked. */
  async function startFor(fieldId: string): Promise<void> {
    const mine = ++asked
    const field = farm.fields.get(fieldId) ?? (await farm.refresh(fieldId).catch(() => undefined))
    if (!screen.isOpen() || mine !== asked) return
    if (!field) return void feedback('common.notFound', 5000)
    // the address of the page still asks for it when the field has long been drawn
    if (field.polygon) return farm.focus(fieldId)
    // an unfinished outline of the same field may have come back meanwhile
    if (state.creationField && state.outlinedField?._id === fieldId) return
    begin({ name: nameOf(field), field })
    screen.openPanel('fields')
  }

  function begin({ name, since = seasonPeriod(yearOf()).from, landUse = 'R', field = null }: Draft): void {
    // what is drawn already is the outline of something else
    leave()
    run++
    state.editDrawing = false
    measures.disableDrawing()
    block = undefined
    Object.assign(state, {
      creationFieldName: name,
      creationFieldSince: since,
      creationFieldUse: landUse,
      creationFieldArea: 0,
      isCreationFieldClosed: false,
      outlinedField: field,
    })
    state.creationField = true
    draw()
  }

  function end(): void {
    run++
    isSending.value = false
    pencil.removeAllDrawingManagerObjects()
    pencil.disableDrawing()
    state.creationField = false
  }

  const isTyped = () => !state.outlinedField && !!state.creationFieldName.trim()
  const isUnsaved = () => state.creationField && sent !== run && (pencil.holdsWork || isTyped())

  /** Given up, or left for something else: which of them it is, its owner says himself. */
  function leave(): void {
    if (!state.creationField) return
    pencil.complete()
    const isLost = isUnsaved()
    const draft = drawnSoFar()
    end()
    if (isLost) left.leave(draft)
  }
  function drawnSoFar(): Draft {
    const coordinates = pencil.getDrawnObjects().map(drawn => landOf(drawn).coordinates)
    return {
      name: state.creationFieldName,
      land: { type: 'MultiPolygon', coordinates },
      corners: pencil.corners,
      land_area: block,
      since: state.creationFieldSince,
      landUse: state.creationFieldUse,
      field: state.outlinedField,
    }
  }
  const { keepNow, againOf, ...left } = useLeftDrawings<Draft>(screen, {
    form: 'drawing',
    typed() {
      const isBegun = strokes.value > 0 && pencil.holdsWork
      // a name alone is left over once its field is stored
      const isWorth = isBegun || (isTyped() && !isSending.value)
      return state.creationField && isWorth ? copy(drawnSoFar()) : undefined
    },
    isSaving: () => isSending.value,
    again: draft => ({
      name: draft.name.trim() || t('map.draw.title'),
      resume: map => map.drawing.resume(draft),
    }),
  })

  const landOf = ({ overlay }: DrawnObject) => library.orv_getGeoJson(overlay as google.maps.Polygon) as Polygon

  /** It is a field by now. */
  function takeOff(one: DrawnObject): void {
    pencil.drawnObjects = pencil.drawnObjects.filter(other => other !== one)
    fam.removeObjects([one.overlay])
    strokes.value++
  }
  /** What was called off too late and still lies there as it was sent would be a second field on the same land. */
  const isStored = (one: DrawnObject) => standing.some(polygon => same(landOf(one), polygon))
  function dropStored(): void {
    if (!state.creationField || isSending.value) return
    const stored = pencil.getDrawnObjects().filter(isStored)
    stored.forEach(takeOff)
    if (stored.length && !pencil.holdsWork) end()
  }

  /** What could not be saved stays drawn, so that it can be tried again. */
  async function save(name?: string): Promise<boolean> {
    pencil.complete()
    const drawn = pencil.getDrawnObjects().filter(({ type }) => type === 'polygon')
    if (!drawn.length) {
      feedback('map.draw.nothing', 4000)
      return false
    }
    const field = state.outlinedField
    const drawOn = holdForSending(drawn)
    return field ? saveOutline(field, drawn.map(landOf), drawOn) : saveNew(drawn, name?.trim(), drawOn)
  }

  /** What is drawn while the answer is on its way would go with it. Gives the way back to drawing. */
  function holdForSending(drawn: readonly DrawnObject[]): () => void {
    const hold = (held: boolean) => drawn.forEach(({ overlay }) => overlay.setOptions({ editable: !held }))
    sent = run
    isSending.value = true
    pencil.disableDrawing()
    hold(true)
    return () => {
      sent = undefined
      isSending.value = false
      hold(false)
      draw()
      dropStored()
    }
  }

  /** Each shape is a field of its own. */
  async function saveNew(
    drawn: readonly DrawnObject[],
    name: string | undefined,
    drawOn: () => void,
  ): Promise<boolean> {
    const begin = stillRevocable()
    const [mine, draft] = [run, drawnSoFar()]
    const goOnDrawing = (failure?: unknown): false => {
      if (mine !== run) offerAgain(screen, { ...againOf(draft), failure })
      else drawOn()
      return false
    }
    const common = {
      land_area: block,
      since: startOfDay(state.creationFieldSince ?? new Date()),
      landUse: state.creationFieldUse,
    }
    let made: NewField[] | undefined
    try {
      made = await fieldsFrom(drawn, name, common)
    } catch (failure) {
      console.warn(failure)
      if (mine === run) tellRefusal(failure)
      return goOnDrawing(failure)
    }
    if (!made) return goOnDrawing()
    const store = async ({ one, ...field }: NewField): Promise<boolean> => {
      try {
        const stored = isStored(one) ? undefined : await begin(() => FieldsApi.createDrawnField.call(field))
        takeOff(one)
        if (stored && screen.isOpen()) await farm.refresh(stored._id).catch(console.error)
        return true
      } catch (failure) {
        console.warn(failure)
        doubt(field, failure)
        if (mine === run) tellRefusal(failure)
        else offerAgain(screen, { ...againOf({ name: field.name, land: field.polygon, ...common }), failure })
        return false
      }
    }
    // all of them set out at once: the device has each, or none
    const isSaved = (await Promise.all(made.map(store))).every(Boolean)
    if (mine === run) {
      if (isSaved) end()
      else drawOn()
    }
    if (isSaved) feedback('packages.ui-map.pages.Map_page.feedbacks.fieldSaved', 4000)
    return isSaved
  }

  /** Nothing if its owner would rather not have one of them where it lies. */
  async function fieldsFrom(
    drawn: readonly DrawnObject[],
    name: string | undefined,
    { land_area, since, landUse }: { land_area: LandArea | undefined; since: Date; landUse: LandUse },
  ): Promise<NewField[] | undefined> {
    const made: NewField[] = []
    for (const [i, one] of drawn.entries()) {
      const polygon = landOf(one)
      // two of one name could not be told apart in any list
      const ownName = name && drawn.length > 1 ? `${name} ${i + 1}` : name
      const field = createField(ownName || undefined, TurfHelpers.area(polygon), polygon)
      const onLand = { ...(land_area ?? field.land_area), ...landUseOf(landUse) }
      if (!(await mayLieThere(farm, polygon, { since }, [...inDoubt, ...unsentFields(), ...made]))) return undefined
      made.push({ ...field, polygon, land_area: onLand, valid_from: since, one })
    }
    return made
  }

  /** One that was called off may stand all the same: it is not drawn a second time then. */
  function doubt(field: DrawnField, failure: unknown): void {
    const { error, reason } = failure as Failure
    if (error !== 'link.cancelled' || reason !== 'shell.connection.cancelling') return
    inDoubt.push(field)
    void standsAfterAll(failure).then(stands => {
      inDoubt.splice(inDoubt.indexOf(field), 1)
      if (!stands) return
      standing.push(field.polygon)
      dropStored()
    })
  }
  const tellRefusal = (failure: unknown) =>
    feedback((failure as Failure).reason || 'packages.ui-map.pages.Map_page.feedbacks.failedSavingField', 6000)

  /** All that was drawn is the outline of one field. */
  async function saveOutline(field: FieldOnMap, parts: Polygon[], drawOn: () => void): Promise<boolean> {
    const mine = run
    const [first, ...others] = parts
    const polygon: Land = others.length
      ? { type: 'MultiPolygon', coordinates: parts.map(({ coordinates }) => coordinates) }
      : first!
    const draft: Draft = { name: nameOf(field), land: polygon, field }
    // what somebody has typed stays, as long as the outline bears it out
    const drawn = TurfHelpers.area(polygon)
    const size = field.size && Math.abs(field.size - drawn) <= drawn * borneOut ? field.size : drawn
    let isMine = true
    const send = (outline: Outline): Promise<FieldOnMap | undefined> =>
      storeOutline(farm, outline).catch(async (failure: Failure) => {
        if (failure.error !== 'common.changedMeanwhile') throw failure
        const meanwhile = failure.details as ChangedMeanwhile
        isMine = await isMineToHold(field, meanwhile)
        settleRefusal(failure)
        return isMine ? send({ ...outline, before: meanwhile.now.polygon as Land }) : field
      })
    try {
      const kept = await send({ field, polygon, size, before: undefined })
      if (!kept) {
        if (mine === run) drawOn()
        else offerAgain(screen, againOf(draft))
        return false
      }
      if (screen.isOpen()) {
        if (kept._id !== field._id) farm.forget(field._id)
        await farm.refresh(kept._id).catch(console.error)
      }
    } catch (failure) {
      console.warn(failure)
      if (mine !== run) offerAgain(screen, { ...againOf(draft), failure })
      else {
        drawOn()
        feedback(failureText(failure), 6000)
      }
      return false
    }
    clearCallCache()
    if (mine === run) end()
    if (isMine) feedback('packages.ui-map.pages.Map_page.feedbacks.fieldSaved', 4000)
    return true
  }

  /** Nothing is drawn yet, and it is no other field whose outline was asked for. */
  const isReadyFor = ({ field }: Draft) =>
    state.creationField &&
    sent !== run &&
    !isUnsaved() &&
    (!state.outlinedField || state.outlinedField._id === field?._id)

  /** Goes on with a field that was left before it was stored. */
  function resume(draft: Draft): void {
    if (screen.isDrawing() && !isReadyFor(draft)) return offerAgain(screen, againOf(draft))
    begin(draft)
    block = draft.land_area
    const bounds = new library.maps.LatLngBounds()
    for (const { coordinates } of partsOf(draft.land)) {
      const paths = coordinates.map(ring => ring.slice(0, -1).map(([lng = 0, lat = 0]) => ({ lat, lng })))
      follow({ overlay: pencil.putPolygon(paths) })
      paths.flat().forEach(corner => bounds.extend(corner))
    }
    const { corners = [] } = draft
    if (corners.length) pencil.corners = corners
    corners.forEach(corner => bounds.extend(corner))
    measureDrawn()
    screen.openPanel('fields')
    if (!bounds.isEmpty()) fam.fitBounds(bounds)
    keepNow()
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
  return { start, startFor, leave, isUnsaved, save, resume, measure, stopMeasuring, removeMeasurements, measures }
}

export type Drawing = ReturnType<typeof drawing>
