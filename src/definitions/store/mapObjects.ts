import { shallowReactive } from 'vue'
import { storeLayerVisibility } from '../../accounts/data/users.ts'
import type { OpenMap } from '../../map/offers.ts'
import { failureText } from '../../platform/browser.ts'
import { Failure, same, t, userIsInRoleOrIsCompanyAdmin } from '../../platform/data.ts'
import { $dialog } from '../../shell/offers.ts'
import { feedback } from '../../widgets/offers.ts'
import { type CustomObject, CustomObjectsApi } from '../data/customObjects.ts'
import type { ObjectShape } from '../data/objectShapes.ts'

export interface ObjectNames {
  name: string
  custom_object_type_id?: string | undefined
}
type Overlay = google.maps.Marker | google.maps.Polyline | google.maps.Polygon

export const LAYER = 'customObjects'

function shapeOf(overlay: Overlay): ObjectShape {
  const position = (place: google.maps.LatLng) => [place.lng(), place.lat()]
  if ('getPosition' in overlay) return { type: 'Point', coordinates: position(overlay.getPosition()!) }
  if (!('getPaths' in overlay)) return { type: 'LineString', coordinates: overlay.getPath().getArray().map(position) }
  const rings = overlay
    .getPaths()
    .getArray()
    .map(path => path.getArray().map(position))
  return { type: 'Polygon', coordinates: rings.map(ring => (same(ring[0], ring.at(-1)) ? ring : [...ring, ring[0]!])) }
}

/** What was drawn when somebody turned to something else, for when he comes back. */
let kept: { shapes: ObjectShape[]; names: Partial<ObjectNames> } | undefined

/** The farm's own objects on an open map: shown, drawn, changed one at a time. */
function objectsOn(map: OpenMap) {
  const { screen, machines } = map
  const { fam, library } = screen
  const control = fam.getCustomObjectsControl()
  const pencil = fam.getDrawingControl()
  const state = shallowReactive({
    isShown: false,
    /** As it was when its change began, and the shape that it has been given since. */
    edited: null as CustomObject | null,
    shape: undefined as ObjectShape | undefined,
  })
  control.onShape = () => (state.shape = control.getEditedCustomObject()?.polygon)
  const mayEdit = () => (['map.edit', 'fields.edit'] as const).some(userIsInRoleOrIsCompanyAdmin)

  function put(object: CustomObject): void {
    if (!object.polygon) return
    const edit = () => {
      Object.assign(state, { edited: { ...object }, shape: undefined })
      screen.openPanel('objects')
    }
    const remove = (gone: () => void) => askToRemove(object, gone)
    if (mayEdit()) control.addCustomObject(object as never, edit, remove)
    else control.addCustomObject(object as never)
  }

  function askToRemove({ _id, name }: CustomObject, gone: () => void): void {
    $dialog.ConfirmationDialog({
      props: {
        title: t('definitions.objects.remove', { name }),
        message: t('definitions.objects.removeHelp'),
        buttonConfirmationText: t('common.buttons.delete'),
        buttonConfirmationColor: 'error',
        confirmCallback: () =>
          CustomObjectsApi.remove.call({ _id }).then(gone, (failure: unknown) => {
            feedback(failureText(failure))
            throw failure
          }),
      },
    })
  }

  /** What is stored now, as far as the layer is on. The one that is being changed stays under the hand. */
  async function show(isShown = state.isShown): Promise<void> {
    state.isShown = isShown
    const objects = isShown ? await CustomObjectsApi.getAll.call() : []
    if (!screen.isOpen() || state.edited || isShown !== state.isShown) return
    control.removeAll()
    objects.forEach(put)
  }

  /** Gives the names of what was drawn before, and draws on. */
  function draw(): Partial<ObjectNames> | undefined {
    machines.resetMachineFocus()
    machines.map.closeInfoWindow()
    const editable = { editable: true }
    pencil.enableDrawing(['marker', 'polygon', 'polyline'], 'polygon', undefined, {
      ...{ polygonOptions: editable, polylineOptions: editable, markerOptions: { draggable: true } },
    })
    const before = kept
    kept = undefined
    for (const shape of before?.shapes ?? []) {
      const overlay = library.GoogleGeoJson(shape, { ...editable, map: fam.map }) as Overlay
      if ('getPosition' in overlay) overlay.setDraggable(true)
      fam.registerMapObject(overlay, false)
      pencil.drawnObjects.push({ type: KINDS[shape.type], overlay })
    }
    return before?.names
  }

  /** All that were drawn at once get the same name. One that can't be stored stays drawn, to be tried again. */
  async function store(names: ObjectNames): Promise<void> {
    if (!pencil.complete()) throw new Failure(400, 'map.draw.unfinished')
    const drawn = [...pencil.getDrawnObjects()]
    if (!drawn.length) throw new Failure(400, 'definitions.objects.nothingDrawn')
    for (const one of drawn) {
      await CustomObjectsApi.create.call({ ...names, polygon: shapeOf(one.overlay) })
      pencil.drawnObjects = pencil.drawnObjects.filter(other => other !== one)
      fam.removeObjects([one.overlay])
    }
  }

  /** The panel is closed. Names are given when what is drawn shall wait; a changed object goes back to its place. */
  function leave(names?: Partial<ObjectNames>): void {
    if (state.edited) control.stopEditing()
    state.edited = null
    pencil.complete()
    const shapes = pencil.getDrawnObjects().map(({ overlay }) => shapeOf(overlay))
    if (names && shapes.length) {
      kept = { shapes, names }
      feedback('definitions.objects.kept', 6000)
    }
    pencil.removeAllDrawingManagerObjects()
    pencil.disableDrawing()
    void show().catch(console.warn)
  }

  return { state, show, draw, store, leave }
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
  fam.fitBounds(fam.getCustomObjectsControl().getBounds(object as never))
}

/** What the panel that names an object is given. */
export interface ObjectPanel {
  edited: CustomObject | null
  /** That the edited object has been given on the map. */
  shape: ObjectShape | undefined
  draw: () => Partial<ObjectNames> | undefined
  store: (names: ObjectNames) => Promise<void>
  leave: (names?: Partial<ObjectNames>) => void
  close: () => void
}

export function objectPanel(map: OpenMap): ObjectPanel {
  const { state, draw, store, leave } = objects(map)
  const { edited, shape } = state
  return { edited, shape, draw, store, leave, close: () => map.screen.openPanel('fields') }
}
