import { watch } from 'vue'
import { oturf, type Place } from '../../core/data/geometry/index.ts'
import { isLayerOn } from './layerSwitches.ts'
import { dayOf, endOfDay, writeDate } from '../../core/data/dates.ts'
import { FieldCropsApi } from '../../fields/data/fieldCrops.ts'
import { FieldsApi } from '../../fields/data/fields.ts'
import { heldUp, useSubscription } from '../../platform/browser.ts'
import { call, t } from '../../platform/data.ts'
import { cachedCall, ClientStorage, clearCallCache, subsCache } from '../../shell/offers.ts'
import { feedback } from '../../widgets/offers.ts'
import { getLandVersion, LandChanges } from '../data/landVersion.ts'
import { newlyChanged } from './newlyChanged.ts'
import type { FieldOnMap, MapScreen } from './screen.ts'
import { withSignal } from './withSignal.ts'

const CHUNK = 10
/** Questions on their way at once: enough to keep the server busy, few enough to let others through. */
const AT_ONCE = 8
/** Milliseconds that drawing may take of a frame, and from one painting of the growing farm to the next. */
const [BUSY, PAINTED] = [16, 200]
/** Changed fields that are asked for and drawn together. */
const AT_ONE_TIME = 50
const VERSION = 'orvMapLandVersion'
/** Stands apart from the server's answers, which go as soon as any land has changed. */
const LAST_SEEN = 'orvMapLand'

const nextFrame = () =>
  new Promise(resolve => (document.hidden ? setTimeout(resolve, 16) : requestAnimationFrame(resolve)))
const pause = (time: number) => new Promise(resolve => setTimeout(resolve, time))

const hasSignal = () => !heldUp(true)
const isToday = (day: Date) => dayOf(day) === dayOf(new Date())

/** Where the fields of a day come from. */
interface FieldSource {
  ids: readonly string[]
  /** Nothing when they can't be had now. */
  get(ids: string[]): FieldOnMap[] | Promise<FieldOnMap[] | undefined>
}

/** Fields that are asked for together; one that is named first comes alone, ahead of all others. */
function chunksOf(ids: readonly string[], first: string | undefined): string[][] {
  const rest = ids.filter(id => id !== first)
  const chunks = first && ids.includes(first) ? [[first]] : []
  for (let i = 0; i < rest.length; i += CHUNK) chunks.push(rest.slice(i, i + CHUNK))
  return chunks
}

/** The farm's fields on the map screen: fetched in chunks, kept for the day, drawn at most once a frame. */
export function farmFields(screen: MapScreen, onClick: (fieldId: string) => void) {
  const { fam, state } = screen
  const control = fam.getFieldsControl()
  const fields = new Map<string, FieldOnMap>()
  /** A later load makes the answers of all earlier ones void. */
  let run = 0
  screen.onLeave(() => run++)

  /** Asked for before it was there. */
  let awaited: string | undefined
  /** Found, and marked until another one is. */
  let pointed: string | undefined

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
      fieldSize: field.size,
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

  const lastSeen = () => ClientStorage.TIME_CACHE.getItem<FieldOnMap[]>(LAST_SEEN)
  /** All of the farm, as the device knows it without the server; nothing where it has never seen it whole. */
  const knownFields = async (): Promise<readonly FieldOnMap[] | null> =>
    state.fieldsFetchFinished ? [...fields.values()] : lastSeen()

  function countDrawn(): void {
    state.drawnFields = fields.size
    state.drawnHectares = [...fields.values()].reduce((sum, { size }) => sum + (size ?? 0), 0)
    // for a map that is opened where there is no signal
    if (state.fieldsFetchFinished && isToday(state.fieldsValidIn))
      ClientStorage.setItem('TIME_CACHE', LAST_SEEN, [...fields.values()])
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

  let unchecked = false
  /** How often the link has come back. */
  let links = 0
  watch(hasSignal, has => {
    if (!has) return
    links++
    if (unchecked || state.fieldsMissing) void load(state.fieldsValidIn)
  })

  /** What the device has kept is dropped as soon as anybody in the farm has changed its land. */
  async function dropOldAnswers(): Promise<void> {
    // without the server, old land is better than none
    unchecked = !hasSignal()
    if (unchecked) return
    const version = await getLandVersion.call().catch(() => null)
    if (!version || localStorage.getItem(VERSION) === version) return
    await ClientStorage.clearByPattern('CACHE', 'Orvana_Fields_Get')
    localStorage.setItem(VERSION, version)
  }

  const ask = <T>(method: string, ...args: unknown[]) =>
    new Promise<T>((resolve, reject) => {
      const told = (failure: unknown, found?: T) =>
        failure
          ? reject(failure instanceof Error ? failure : new Error('No answer', { cause: failure }))
          : resolve(found!)
      void cachedCall(method, ...args, told)
    })
  /** Nothing when they can't be had now. */
  const chunk = (ids: string[], day: Date) =>
    ask<FieldOnMap[]>('Orvana_Fields_GetByIds', ids, day).catch((failure: unknown) => {
      console.warn(failure)
      return undefined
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
      source = await sourceFor(day)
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

  /** The server tells which fields a day has; without a signal the device does, as it has seen the farm last. */
  async function sourceFor(day: Date): Promise<FieldSource> {
    await dropOldAnswers()
    const seen = unchecked && isToday(day) ? await lastSeen() : null
    if (seen) {
      const byId = new Map(seen.map(field => [field._id, field]))
      return { ids: [...byId.keys()], get: ids => ids.map(id => byId.get(id)!) }
    }
    // one answer for the whole day, with what began today
    const wholeDay = endOfDay(day)
    return { ids: await ask('Orvana_Fields_GetListWithBoundaries', wholeDay), get: ids => chunk(ids, wholeDay) }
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
        const until = performance.now() + BUSY
        while (arrived.length && performance.now() < until) attempt(() => draw(arrived.shift()!))
        state.fieldCounter = Math.min(99, Math.ceil((handled / ids.length) * 100))
        // all that is drawn is painted anew with each that comes: better many at once
        await (arrived.length ? nextFrame() : pause(PAINTED))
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
    await Promise.all(Array.from({ length: AT_ONCE }, work))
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

  /** Fields that somebody has changed since they were drawn. */
  const changed = new Set<string>()
  let drawingChanged = false
  const seen = newlyChanged()
  useSubscription(LandChanges.PUB.MINE)
  watch(() => seen(LandChanges.find().fetch()), note, { immediate: true })
  // who draws an outline is told of a colleague's when he saves his own
  watch(
    () => [state.editedFieldId, state.fieldsFetchFinished],
    () => void drawChanged(),
  )

  async function note(news: readonly string[] | 'all'): Promise<void> {
    if (news === 'all') {
      const now = await FieldsApi.getListWithBoundaries.call(endOfDay(state.fieldsValidIn)).catch(() => [])
      for (const id of [...fields.keys(), ...now]) changed.add(id)
    } else for (const id of news) changed.add(id)
    await drawChanged()
  }

  /** The rest of the farm stays on the map as it is. */
  async function drawChanged(): Promise<void> {
    if (drawingChanged || !state.fieldsFetchFinished) return
    drawingChanged = true
    try {
      for (;;) {
        const ids = [...changed].filter(id => id !== state.editedFieldId).slice(0, AT_ONE_TIME)
        if (!ids.length) break
        ids.forEach(id => changed.delete(id))
        const [mine, day] = [run, endOfDay(state.fieldsValidIn)]
        const found = (await FieldsApi.getByIds.call(ids, day)) as FieldOnMap[]
        // a load that has begun since brings them all
        if (mine !== run) break
        for (const id of ids) {
          const field = found.find(({ _id, archived }) => _id === id && !archived)
          if (id === state.editedFieldId) changed.add(id)
          else if (field) drawAnew(field)
          else if (fields.has(id)) leaveOut(id)
        }
        countDrawn()
        fam.updateSnapablePoints()
      }
    } catch (failure) {
      // they come with the next change, or when the map is opened again
      console.warn(failure)
    } finally {
      drawingChanged = false
    }
  }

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

  /** Divided, joined, ended or deleted by somebody. */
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
    knownFields,
    control,
    draw,
    load,
    refresh,
    reload,
    focus,
    point,
    isPointed,
    fieldAt,
    forget,
    countDrawn,
  }
}

function attempt(work: () => void): void {
  try {
    work()
  } catch (failure) {
    console.error(failure)
  }
}

export type FarmFields = ReturnType<typeof farmFields>

/** What a window or a list calls a field that nobody has named. */
export const nameOf = (field: Pick<FieldOnMap, 'name'>): string =>
  field.name || t('packages.ui-map-lib.controls.FieldControls.noName')
