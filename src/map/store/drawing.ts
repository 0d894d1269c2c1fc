import type { Polygon } from 'geojson'
import { ref } from 'vue'
import { type Land, partsOf, type Place, TurfHelpers } from '../../core/data/geometry/index.ts'
import { yearOf } from '../../core/data/clock.ts'
import { startOfDay } from '../../core/data/dates.ts'
import { seasonPeriod } from '../../crops/data/season.ts'
import { FieldsApi } from '../../fields/data/fields.ts'
import type { LandUse } from '../../fields/data/landUses.ts'
import { failureText, stillRevocable } from '../../platform/browser.ts'
import { copy, type Failure, t } from '../../platform/data.ts'
import { clearCallCache } from '../../shell/offers.ts'
import { feedback } from '../../widgets/offers.ts'
import type { DrawnObject } from '../library/drawingControl.ts'
import { cornerHistory } from './cornerHistory.ts'
import { type FarmFields, nameOf } from './farmFields.ts'
import { offerAgain, useLeftDrawings } from './leftDrawings.ts'
import { calledOffFields, type LandArea, type NewField, newFieldsFrom } from './newFields.ts'
import type { FieldOnMap, MapScreen } from './screen.ts'
import { storeFirstOutline } from './storeOutline.ts'

/** What is known of a field before it is stored. */
export interface Draft {
  name: string
  /** Shapes that are closed. */
  land?: Land
  /** Corners of the shape that isn't closed yet. */
  corners?: readonly Place[]
  land_area?: LandArea | undefined
  since?: Date | null
  landUse?: LandUse
  /** The field that gets the outline; without it a new one begins. */
  field?: FieldOnMap | null
}

/** Draws new fields on the map, and the outline that a field has lacked. */
export function drawing(screen: MapScreen, farm: FarmFields) {
  const { fam, state, library } = screen
  const pencil = fam.getDrawingControl()
  /** An answer that comes late leaves alone what is drawn by then. */
  let run = 0
  /** The run whose drawing is on its way: should the server refuse it, it is offered again then. */
  let sent: number | undefined
  const isSending = ref(false)
  /** Counts the corners that were set and moved, of which nothing else tells. */
  const strokes = ref(0)
  /** The soil block of a new field that is taken up again. */
  let block: LandArea | undefined
  const calledOff = calledOffFields(dropStored)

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
  const history = cornerHistory(screen, measureDrawn)
  function follow({ overlay }: Pick<DrawnObject, 'overlay'>): void {
    history.follow(overlay as google.maps.Polygon)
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
    fam.getMeasurementsControl().disableDrawing()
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
    history.clear()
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

  /** The drawing is given up, or left for something else: which of them it is, its owner says himself. */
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

  /** Removes from the map a shape that has become a field. */
  function takeOff(one: DrawnObject): void {
    pencil.drawnObjects = pencil.drawnObjects.filter(other => other !== one)
    fam.removeObjects([one.overlay])
    history.clear()
  }
  /** Whether a shape is a field already: it was called off too late, and stored again its land would count twice. */
  const isStored = (one: DrawnObject) => calledOff.isStanding(landOf(one))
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
      name,
      land_area: block,
      since: startOfDay(state.creationFieldSince ?? new Date()),
      landUse: state.creationFieldUse,
    }
    let made: NewField[] | undefined
    try {
      made = await newFieldsFrom(farm, drawn.map(landOf), common, calledOff.inDoubt)
    } catch (failure) {
      console.warn(failure)
      if (mine === run) tellRefusal(failure)
      return goOnDrawing(failure)
    }
    if (!made) return goOnDrawing()
    const store = async (field: NewField, one: DrawnObject): Promise<boolean> => {
      try {
        const stored = isStored(one) ? undefined : await begin(() => FieldsApi.createDrawnField.call(field))
        takeOff(one)
        if (stored && screen.isOpen()) await farm.refresh(stored._id).catch(console.error)
        return true
      } catch (failure) {
        console.warn(failure)
        calledOff.note(field, failure)
        if (mine === run) tellRefusal(failure)
        else offerAgain(screen, { ...againOf({ ...common, name: field.name, land: field.polygon }), failure })
        return false
      }
    }
    // all of them set out at once: the device has each, or none
    const isSaved = (await Promise.all(made.map((field, i) => store(field, drawn[i]!)))).every(Boolean)
    if (mine === run) {
      if (isSaved) end()
      else drawOn()
    }
    if (isSaved) feedback('packages.ui-map.pages.Map_page.feedbacks.fieldSaved', 4000)
    return isSaved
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
    let stored: Awaited<ReturnType<typeof storeFirstOutline>>
    try {
      stored = await storeFirstOutline(farm, field, polygon)
      const { kept } = stored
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
    if (stored.isMine) feedback('packages.ui-map.pages.Map_page.feedbacks.fieldSaved', 4000)
    return true
  }

  /** Whether a drawing can be taken up here: nothing else is drawn yet, and no other field's outline was asked for. */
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

  screen.onLeave(leave)
  return { start, startFor, leave, isUnsaved, save, resume, undo: history.undo }
}

export type Drawing = ReturnType<typeof drawing>
