import { shallowReactive } from 'vue'
import { storeLayerVisibility } from '../../accounts/data/users.ts'
import type { OpenMap } from '../../map/offers.ts'
import { Failure, same, t, userIsInRoleOrIsCompanyAdmin } from '../../platform/data.ts'
import { askToDelete, type Edits, feedback } from '../../widgets/offers.ts'
import { type CustomObject, CustomObjectsApi } from '../data/customObjects.ts'
import type { ObjectShape } from '../data/objectShapes.ts'

export interface ObjectNames {
  name: string
  custom_object_type_id?: string | undefined
}
/** What was drawn and how it was called, to go on with. */
interface Draft {
  /** Of an object that is being changed. */
  _id?: string
  shapes: ObjectShape[]
  names: Partial<ObjectNames>
}
type Pencil = ReturnType<OpenMap['screen']['fam']['getDrawingControl']>
type Drawn = Pencil['drawnObjects'][number]

/** On the map alone until the server has it. */
interface Unsent {
  shapes: ObjectShape[]
  overlay: Drawn['overlay'] | null
  send(): Promise<CustomObject>
}
interface Refused extends Pick<Unsent, 'shapes'> {
  failure: unknown
}

export const LAYER = 'customObjects'

/** The farm's own objects on an open map: shown, drawn, changed one at a time. */
function objectsOn(map: OpenMap) {
  const { screen } = map
  const { fam, library } = screen
  const control = fam.getCustomObjectsControl()
  const pencil = fam.getDrawingControl()
  const state = shallowReactive({
    isShown: false,
    /** As it was when its change began, and the shape that it has been given since. */
    edited: null as CustomObject | null,
    shape: undefined as ObjectShape | undefined,
  })
  /** As they stand in the panel. */
  let names: Partial<ObjectNames> = {}
  /** A drawing that somebody has come back to. */
  let resumed: Draft | undefined
  /** An answer that comes late leaves alone what is drawn by then. */
  let run = 0
  /** What is on its way: should the server refuse it, it is offered again then. */
  let sent: { isWanted: boolean } | undefined
  const edits = new Map<string, (shape?: ObjectShape) => void>()

  control.onShape = () => (state.shape = control.getEditedCustomObject()?.polygon)
  const mayEdit = () => (['map.edit', 'fields.edit'] as const).some(userIsInRoleOrIsCompanyAdmin)

  function put(object: CustomObject): void {
    if (!object.polygon) return
    const begin = () => {
      leave()
      Object.assign(state, { edited: { ...object }, shape: undefined })
      screen.state.objectDrawing = true
      screen.openPanel('objects')
    }
    const remove = (gone: () => void) => askToRemove(object, gone)
    const edit = mayEdit()
      ? control.addCustomObject(object as never, begin, remove)
      : control.addCustomObject(object as never)
    if (edit) edits.set(object._id, edit)
  }

  const askToRemove = ({ _id, name }: CustomObject, gone: () => void) =>
    askToDelete({
      title: t('definitions.objects.remove', { name }),
      message: t('definitions.objects.removeHelp'),
      button: t('definitions.objects.removeButton'),
      remove: () => CustomObjectsApi.remove.call({ _id }).then(gone),
    })

  /** What is stored now, as far as the layer is on. The one that is being changed stays under the hand. */
  async function show(isShown = state.isShown): Promise<void> {
    state.isShown = isShown
    const objects = isShown ? await CustomObjectsApi.getAll.call() : []
    if (!screen.isOpen() || state.edited || isShown !== state.isShown) return
    control.removeAll()
    edits.clear()
    objects.forEach(put)
  }

  const takePencil = () =>
    pencil.enableDrawing(['marker', 'polygon', 'polyline'], 'polygon', undefined, {
      polygonOptions: { editable: true },
      polylineOptions: { editable: true },
      markerOptions: { draggable: true },
    })

  /** The panel is open. Gives the names of a drawing that somebody has come back to. */
  function begin(): Partial<ObjectNames> | undefined {
    run++
    screen.state.objectDrawing = true
    const before = resumed
    resumed = undefined
    names = {}
    if (state.edited) return before?.names
    takePencil()
    for (const shape of before?.shapes ?? []) {
      const overlay = library.GoogleGeoJson(shape, { map: fam.map }) as Drawn['overlay']
      pencil.keep({ type: KINDS[shape.type], overlay })
    }
    hold(false)
    return before?.names
  }

  function hold(held: boolean): void {
    control.hold(held)
    for (const { overlay } of pencil.getDrawnObjects())
      if ('getPosition' in overlay) overlay.setDraggable(!held)
      else overlay.setEditable(!held)
  }

  function shapeOf({ type, overlay }: Drawn): ObjectShape {
    const position = (place: google.maps.LatLng) => [place.lng(), place.lat()]
    if (type === 'marker')
      return { type: 'Point', coordinates: position((overlay as google.maps.Marker).getPosition()!) }
    if (type === 'polygon') return library.orv_getGeoJson(overlay as google.maps.Polygon) as ObjectShape
    return { type: 'LineString', coordinates: (overlay as google.maps.Polyline).getPath().getArray().map(position) }
  }

  /** What would be lost if the panel closed now. */
  function unsaved(): Draft | undefined {
    const { edited, shape } = state
    if (sent) return undefined
    if (!edited) {
      pencil.complete()
      const shapes = pencil.getDrawnObjects().map(shapeOf)
      return shapes.length ? { shapes, names } : undefined
    }
    const isRenamed = Object.entries(names).some(([key, value]) => !same(value || null, edited[key as never] || null))
    return shape || isRenamed ? { _id: edited._id, shapes: shape ? [shape] : [], names } : undefined
  }

  /**
   * All that were drawn at once get the same name. What is refused stays, to be tried again; if its owner has turned to
   * something else meanwhile, it is offered to him.
   */
  async function store(given: ObjectNames, edits: Edits): Promise<void> {
    const { edited } = state
    if (!pencil.complete()) throw new Failure(400, 'map.draw.unfinished')
    const all = edited ? [changeOf(edited, edits)] : pencil.getDrawnObjects().map(one => newObject(one, given))
    if (!all.length) throw new Failure(400, 'definitions.objects.nothingDrawn')

    const [mine, sending] = [run, { isWanted: true }]
    sent = sending
    // what is drawn or moved while the answer is on its way would go with it
    hold(true)
    pencil.disableDrawing()
    const refused = await sendEach(all, sending)
    if (sent === sending) sent = undefined
    const [first] = refused
    if (!first) return void (sending.isWanted && feedback('definitions.objects.saved'))
    if (mine === run) {
      hold(false)
      if (!edited) takePencil()
    } else if (sending.isWanted) {
      const shapes = refused.flatMap(one => one.shapes)
      offer({ ...(edited && { _id: edited._id }), shapes, names: given }, first.failure)
    }
    throw first.failure
  }

  const changeOf = ({ _id }: CustomObject, { changes, before }: Edits): Unsent => ({
    shapes: state.shape ? [state.shape] : [],
    overlay: control.editedObject,
    send: () => CustomObjectsApi.update.call({ _id, ...changes, before }),
  })
  function newObject(one: Drawn, names: ObjectNames): Unsent {
    const polygon = shapeOf(one)
    return { shapes: [polygon], overlay: one.overlay, send: () => CustomObjectsApi.create.call({ ...names, polygon }) }
  }

  /** One after the other, for as long as that is wanted; each that is stored takes its place on the map. */
  async function sendEach(all: readonly Unsent[], sending: { isWanted: boolean }): Promise<Refused[]> {
    const refused: Refused[] = []
    for (const { shapes, overlay, send } of all) {
      if (!sending.isWanted) break
      try {
        const stored = await send()
        if (!screen.isOpen()) continue
        pencil.drawnObjects = pencil.drawnObjects.filter(other => other.overlay !== overlay)
        if (overlay) control.remove(overlay)
        if (state.isShown) put(stored)
      } catch (failure) {
        refused.push({ shapes, failure })
      }
    }
    return refused
  }

  function offer(draft: Draft, failure?: unknown): void {
    const name = draft.names.name?.trim() || t('packages.ui-map.components.CustomObjectModal.name')
    const [polygon] = draft.shapes
    map.offerAgain({
      name,
      failure,
      async resume(open) {
        await objects(open).resume(draft)
        // a map that was opened anew shows the whole farm
        if (open !== map && polygon) open.screen.fam.fitBounds(control.getBounds({ polygon }))
      },
    })
  }

  /** Goes on with what was left before it was stored. */
  async function resume(draft: Draft): Promise<void> {
    if (!draft._id) {
      resumed = draft
      return screen.openPanel('objects')
    }
    storeLayerVisibility(LAYER, true)
    await show(true)
    const edit = edits.get(draft._id)
    if (!edit) return void feedback('common.notFound', 5000)
    const [shape] = draft.shapes
    edit(shape)
    resumed = draft
    state.shape = shape
  }

  /** A changed object goes back to its place. */
  function end(): void {
    if (!screen.state.objectDrawing) return
    run++
    sent = undefined
    if (state.edited) control.stopEditing()
    Object.assign(state, { edited: null, shape: undefined })
    pencil.removeAllDrawingManagerObjects()
    pencil.disableDrawing()
    screen.state.objectDrawing = false
    if (screen.isOpen()) void show().catch(console.warn)
  }

  /** For something else: what is to become of the drawing, its owner says himself. */
  function leave(): void {
    if (!screen.state.objectDrawing) return
    const left = unsaved()
    end()
    if (left) offer(left)
  }

  /** Stored, or given up. */
  function drop(): void {
    if (sent) sent.isWanted = false
    end()
  }

  // the form has asked before the page was left
  screen.onLeave(end)
  return {
    state,
    show,
    begin,
    store,
    resume,
    leave,
    drop,
    rename: (given: Partial<ObjectNames>) => void (names = given),
    isDrawn: () => !state.edited && (!!sent || pencil.holdsWork),
  }
}
const KINDS = { Point: 'marker', LineString: 'polyline', Polygon: 'polygon' } as const

const opened = new WeakMap<OpenMap, ReturnType<typeof objectsOn>>()
function objects(map: OpenMap) {
  const known = opened.get(map) ?? objectsOn(map)
  opened.set(map, known)
  return known
}

/** Follows the layer's switch. */
export const showObjects = (map: OpenMap, isShown: boolean): unknown => objects(map).show(isShown)

/** Takes the map to one that was found, and shows it there. */
export function pointAt({ screen: { fam } }: OpenMap, object: CustomObject): void {
  storeLayerVisibility(LAYER, true)
  fam.fitBesideCards(fam.getCustomObjectsControl().getBounds(object as never))
}

/** What the panel that names an object is given. */
export interface ObjectPanel {
  edited: CustomObject | null
  /** That the edited object has been given on the map. */
  shape: ObjectShape | undefined
  /** Gives the names of a drawing that somebody has come back to. */
  begin: () => Partial<ObjectNames> | undefined
  rename: (names: Partial<ObjectNames>) => void
  /** There is a new shape on the map, whatever its name. */
  isDrawn: () => boolean
  store: (names: ObjectNames, edits: Edits) => Promise<void>
  /** For something else. */
  leave: () => void
  /** Stored, or given up. */
  close: () => void
}

export function objectPanel(map: OpenMap): ObjectPanel {
  const { state, drop, ...panel } = objects(map)
  const { edited, shape } = state
  const close = () => {
    drop()
    map.screen.openPanel('fields')
  }
  const { begin, rename, isDrawn, store, leave } = panel
  return { edited, shape, begin, rename, isDrawn, store, leave, close }
}
