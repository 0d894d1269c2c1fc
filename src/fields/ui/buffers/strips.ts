import type { LineString, MultiPolygon, Polygon } from 'geojson'
import { ref } from 'vue'
import type { loadMap } from '../../../map/offers.ts'
import type { FieldBuffer } from '../../data/buffers.ts'

type Library = Awaited<ReturnType<typeof loadMap>>
export type StripKind = 'line' | 'shape'
/** A strip as it is drawn at the moment. */
export interface DrawnStrip {
  width: number
  polygon?: Polygon | MultiPolygon | null | undefined
  polyline?: LineString | undefined
}

const NEW = 'new'

/** A field with its strips on the map. One of them at a time is being edited, and `redrawn` tells each change of it. */
export function showStrips(
  { FAM, BufferMapManager }: Library,
  over: HTMLElement,
  land: Polygon | MultiPolygon,
  told: { pressed: (id: string) => void; redrawn: (strip: DrawnStrip) => void },
) {
  const map = FAM.instance()
  map.show({ over, zoom: null, center: null })
  /** Hectares that remain for work. */
  const rest = ref(0)
  let edited: string | undefined
  let stored: readonly FieldBuffer[] = []

  const press = (id: string) => {
    if (id !== NEW && !edited) told.pressed(id)
  }
  const manager = new BufferMapManager(map.map, land, press, hectares => {
    rest.value = hectares
    passClicks()
    const strip = edited && manager.getBuffer(edited)
    if (strip) told.redrawn(strip)
  })

  /** A line is drawn over the field and over other strips, which would catch its clicks. */
  function passClicks(): void {
    for (const part of manager.resultPolygon ?? []) part.setOptions({ clickable: false })
    for (const { gmPolygon = [] } of Object.values(manager.buffers))
      for (const part of gmPolygon) part.setOptions({ clickable: !edited })
  }

  /** Only the line that is being edited can be dragged: others would move without being saved. */
  function draw(id: string): void {
    manager.renderBuffer(id)
    manager.getBuffer(id)?.gmPolyline?.setOptions({ editable: id === edited, draggable: id === edited })
  }
  function put({ _id, active, type, ...strip }: FieldBuffer): void {
    const kind = type === 'shape' ? 'shape' : 'line'
    manager.addBuffer(_id, { ...strip, _id, type: kind, active: active !== false } as Parameters<
      typeof manager.addBuffer
    >[1])
    draw(_id)
  }

  function drawAll(): void {
    const ids = new Set(stored.map(({ _id }) => _id))
    for (const id of Object.keys(manager.buffers)) if (id !== NEW && !ids.has(id)) manager.removeBuffer(id)
    for (const strip of stored) if (strip._id !== edited) put(strip)
    manager.renderResultingPolygon()
  }
  const drawing = map.getDrawingControl()

  map.resetBounds()
  map.fitBounds()
  return {
    rest,
    /** What the farm has stored; a strip that is being edited keeps what has been changed here. */
    show(strips: readonly FieldBuffer[]): void {
      stored = strips
      drawAll()
    },
    edit(id: string): void {
      edited = id
      manager.activateBuffer(id)
      draw(id)
      passClicks()
    },
    begin(kind: StripKind): void {
      edited = NEW
      manager.activateBuffer(NEW)
      manager.changeBufferType(NEW, kind)
      if (kind === 'line')
        drawing.enableDrawing(['polyline'], 'polyline', ({ overlay }) => {
          // the drawing tells from within its own click
          setTimeout(() => drawing.disableDrawing())
          manager.createNewBufferFromPolyline(overlay as google.maps.Polyline)
        })
    },
    widen: (width: number) => void (edited && manager.changeBufferWidth(edited, width)),
    /** Back to what is stored. */
    end(): void {
      edited = undefined
      drawing.disableDrawing()
      manager.removeBuffer(NEW)
      manager.addBuffer(NEW, manager.createEmptyBuffer())
      manager.activateBuffer(NEW)
      drawAll()
    },
    leave(): void {
      manager.clearMap()
      map.removeAllMapObjects()
      map.hide()
    },
  }
}
