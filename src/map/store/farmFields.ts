import { watch } from 'vue'
import { oturf, type Place } from '../../core/data/geometry/index.ts'
import { isLayerOn } from './layerSwitches.ts'
import { endOfDay, writeDate } from '../../core/data/dates.ts'
import { FieldCropsApi } from '../../fields/data/fieldCrops.ts'
import { call, t } from '../../platform/data.ts'
import { ClientStorage, clearCallCache, subsCache } from '../../shell/offers.ts'
import { feedback } from '../../widgets/offers.ts'
import { type FieldSource, fieldSources, hectaresShown, isToday } from './fieldSource.ts'
import { type FieldOnMap, type MapScreen, runSafely } from './screen.ts'
import { hasSignal, withSignal } from './withSignal.ts'

const FIELDS_IN_QUESTION = 10
/** Questions on their way at once: enough to keep the server busy, few enough to let others through. */
const MOST_QUESTIONS = 8
/** That drawing may take of a frame, so that the map can still be moved. */
const DRAWING_MS = 16
/** From one painting of the growing farm to the next. */
const BETWEEN_PAINTINGS_MS = 200

const nextFrame = () =>
  new Promise(resolve => (document.hidden ? setTimeout(resolve, 16) : requestAnimationFrame(resolve)))
const pause = (time: number) => new Promise(resolve => setTimeout(resolve, time))

/** Fields that are asked for together; one that is named first comes alone, ahead of all others. */
function chunksOf(ids: readonly string[], first: string | undefined): string[][] {
  const rest = ids.filter(id => id !== first)
  const chunks = first && ids.includes(first) ? [[first]] : []
  for (let i = 0; i < rest.length; i += FIELDS_IN_QUESTION) chunks.push(rest.slice(i, i + FIELDS_IN_QUESTION))
  return chunks
}

/** The farm's fields on the map screen: fetched in chunks, kept for the day, drawn at most once a frame. */
export function farmFields(screen: MapScreen, onClick: (fieldId: string) => void) {
  const { fam, state } = screen
  const control = fam.getFieldsControl()
  const fields = new Map<string, FieldOnMap>()
  const sources = fieldSources()
  /** A later load makes the answers of all earlier ones void. */
  let run = 0
  screen.onLeave(() => run++)

  /** The field that was to be shown before it was there. */
  let awaited: string | undefined
  /** The field that was found, which is marked until another one is. */
  let pointed: string | undefined

  const hectares = (field: FieldOnMap) => hectaresShown(field, state.fieldsValidIn)

  function draw(field: FieldOnMap): void {
    fields.set(field._id, field)
    if (field._id === awaited) queueMicrotask(() => focus(field._id))
    if (!field.polygon) return control.removeFieldPolygon(field._id)
    const { land_area: block, fieldCrop: crop } = field
    control.renderFieldPolygonCropColored({
      fieldId: field._id,
      geoJson: field.polygon,
      ...(field.geometry && { geometry: field.geometry }),
      preciseBounds: true,
      fieldSize: hectares(field),
      fieldName: field.name,
      fieldCode: block?.ZKOD,
      fieldSquare: block?.CTVEREC,
      cropId: crop?.crop_id,
      cropName: crop?.crop_name,
      cropVariety: crop?.varieties?.[0]?.variety,
      customer: !!block?.customer,
      visible: isLayerOn('lpisFields') && (!block?.customer || isLayerOn('customerFields')),
      showFieldModal: () => onClick(field._id),
    })
    if (field._id === pointed) control.useStrokeColor(pointed)
  }

  /** All of the farm, as the device knows it without the server; nothing where it has never seen it whole. */
  const knownFields = async (): Promise<readonly FieldOnMap[] | null> =>
    state.fieldsFetchFinished ? [...fields.values()] : sources.lastSeen()

  function countDrawn(): void {
    state.drawnFields = fields.size
    state.drawnHectares = [...fields.values()].reduce((sum, field) => sum + (hectares(field) ?? 0), 0)
    if (state.fieldsFetchFinished && isToday(state.fieldsValidIn)) sources.keepSeen([...fields.values()])
  }

  function forget(fieldId: string): void {
    control.removeFieldPolygon(fieldId)
    fields.delete(fieldId)
    state.selectedFields = state.selectedFields.filter(({ _id }) => _id !== fieldId)
    countDrawn()
  }

  function removeFieldsFromMap(): void {
    for (const fieldId of [...fields.keys()]) control.removeFieldPolygon(fieldId)
    fields.clear()
  }

  /** How often the link has come back. */
  let links = 0
  watch(hasSignal, has => {
    if (!has) return
    links++
    if (sources.isUnchecked() || state.fieldsMissing) void load(state.fieldsValidIn)
  })

  /** Draws all fields of a day; one that is named first is shown as soon as it is there. */
  async function load(day: Date, first?: string): Promise<void> {
    const isAsked = hasSignal()
    const loading = drawAll(day, first)
    if (!isAsked) return loading
    const mine = run
    const isDrawn = await withSignal(loading.then(() => true))
    // the server's answers will be long in coming, and the device knows the farm
    if (!isDrawn && mine === run) await drawAll(day, first)
  }

  async function drawAll(day: Date, first?: string): Promise<void> {
    const mine = ++run
    const isOld = () => mine !== run
    const begun = links
    Object.assign(state, { fieldsLoaded: true, fieldsFetchFinished: false, fieldsMissing: false })
    Object.assign(state, { fieldsValidIn: day, fieldCounter: 1 })
    let source: FieldSource
    try {
      source = await sources.sourceFor(day)
    } catch (failure) {
      console.warn(failure)
      if (!isOld()) Object.assign(state, { fieldCounter: 0, fieldsMissing: true })
      return
    }
    if (isOld()) return
    if (!source.ids.length) return showNone(day)
    subsCache.subscribe(FieldCropsApi.PUB.FIELDS_ALL_LIST.name, undefined, undefined, endOfDay(day))
    const missing = await drawInChunks(source, first, isOld)
    if (isOld()) return
    Object.assign(state, { fieldCounter: 0, fieldsFetchFinished: !missing, fieldsMissing: missing })
    countDrawn()
    if (!missing) followWindow()
    fam.updateSnapablePoints()
    // the link was lost under some of the questions and is back already
    if (missing && links !== begun && hasSignal()) await load(day)
  }

  function showNone(day: Date): void {
    removeFieldsFromMap()
    Object.assign(state, { fieldCounter: 0, fieldsFetchFinished: true })
    countDrawn()
    followWindow()
    // who draws his first field knows, and of today the map itself says it
    if (!screen.isDrawing() && !isToday(day))
      feedback('packages.ui-map.pages.Map_page.feedbacks.noValidLandAreas', 4000, { validInStr: writeDate(day) })
  }

  /** Draws fields while others are still on their way. Gives whether any could not be had. */
  async function drawInChunks({ ids, get }: FieldSource, first: string | undefined, isOld: () => boolean) {
    const chunks = chunksOf(ids, first)
    let handled = 0
    let missing = false
    let cleared = false
    const arrived: FieldOnMap[] = []
    let drawing: Promise<void> | undefined
    const drawArrived = async () => {
      while (arrived.length && !isOld()) {
        const until = performance.now() + DRAWING_MS
        while (arrived.length && performance.now() < until) runSafely(() => draw(arrived.shift()!))
        state.fieldCounter = Math.min(99, Math.ceil((handled / ids.length) * 100))
        // all that is drawn is painted anew with each that comes: better many at once
        await (arrived.length ? nextFrame() : pause(BETWEEN_PAINTINGS_MS))
      }
      drawing = undefined
    }
    const work = async () => {
      for (let next = chunks.shift(); next && !isOld(); next = chunks.shift()) {
        const found = await get(next)
        if (isOld()) return
        handled += next.length
        if (!found) {
          missing = true
          continue
        }
        // the former day stays in sight until the first of the new one are there
        if (!cleared) {
          cleared = true
          removeFieldsFromMap()
          fam.resetBounds(false)
        }
        arrived.push(...found)
        drawing ??= drawArrived()
        if (next[0] !== first) continue
        await drawing
        focus(first)
      }
    }
    await Promise.all(Array.from({ length: MOST_QUESTIONS }, work))
    await drawing
    return missing
  }

  /** Asks the server itself, past what is kept; for the whole day, as what has just changed began today. */
  async function refresh(fieldId: string): Promise<FieldOnMap | undefined> {
    await ClientStorage.clearByPattern('CACHE', fieldId)
    const field = (await call('Orvana_Fields_GetById', fieldId, endOfDay(state.validIn))) as FieldOnMap | undefined
    if (field && !field.archived) draw(field)
    countDrawn()
    fam.updateSnapablePoints()
    return field
  }

  /** `margin` is the land left free on each side, as a part of the field's own extent. */
  function focus(fieldId: string | undefined, margin = 0): void {
    const polygon = fieldId && control.fieldPolygonsByIds.get(fieldId)
    awaited = polygon ? undefined : fieldId
    if (!polygon) return
    const around = new screen.library.maps.LatLngBounds()
    for (const path of polygon.getPaths().getArray()) path.forEach(corner => around.extend(corner))
    if (margin) {
      const { north, south, east, west } = around.toJSON()
      const [high, wide] = [(north - south) * margin, (east - west) * margin]
      around.extend({ lat: north + high, lng: east + wide })
      around.extend({ lat: south - high, lng: west - wide })
    }
    fam.fitBesideCards(around)
    fam.zoomToField()
  }

  /** Marks the field that was found, until another one is or its window has been closed. */
  function point(fieldId: string | undefined): void {
    if (pointed) control.resetColorForFieldPolygon(pointed)
    pointed = fieldId
    if (fieldId) control.useStrokeColor(fieldId)
  }

  const isPointed = () => !!pointed

  function drawAnew(field: FieldOnMap): void {
    draw(field)
    if (state.selectedFields.some(({ _id }) => _id === field._id)) {
      state.selectedFields = state.selectedFields.map(other => (other._id === field._id ? field : other))
      control.renderBlackBorder(field._id)
    }
    const shown = state.showFieldDetailModal
    if (shown?._id !== field._id) return
    control.useStrokeColor(field._id)
    state.showFieldDetailModal = { ...field, last_activity: shown.last_activity }
  }

  /** The field of an open window may have ended since it was drawn: another one may have its land now, or none. */
  function followWindow(): void {
    const shown = state.showFieldDetailModal
    if (!shown) return
    const same = fields.get(shown._id)
    if (same) return drawAnew(same)
    const [lng = 0, lat = 0] = shown.polygon ? oturf.pointOnFeature(shown.polygon).geometry.coordinates : []
    const successor = shown.polygon && fieldAt({ lat, lng })
    if (successor) onClick(successor._id)
    else state.showFieldDetailModal = null
  }

  /** Takes off the map a field that somebody has divided, joined, ended or deleted. */
  function leaveOut(fieldId: string): void {
    const shown = state.showFieldDetailModal
    forget(fieldId)
    if (shown?._id !== fieldId) return
    state.showFieldDetailModal = null
    feedback('map.field.gone', 6000, { name: nameOf(shown) })
  }

  /** What lies under a machine, or under a finger. */
  const fieldAt = ({ lat, lng }: Place): FieldOnMap | undefined =>
    [...fields.values()].find(({ polygon }) => polygon && oturf.booleanPointInPolygon([lng, lat], polygon))

  function reload(): Promise<void> {
    clearCallCache()
    return load(state.validIn)
  }

  return {
    fields,
    hectares,
    knownFields,
    control,
    draw,
    drawAnew,
    load,
    /** How often the whole farm was loaded. */
    loads: () => run,
    refresh,
    reload,
    focus,
    point,
    isPointed,
    fieldAt,
    forget,
    leaveOut,
    countDrawn,
  }
}

export type FarmFields = ReturnType<typeof farmFields>

/** What a window or a list calls a field that nobody has named. */
export const nameOf = (field: Pick<FieldOnMap, 'name'>): string =>
  field.name || t('packages.ui-map-lib.controls.FieldControls.noName')
