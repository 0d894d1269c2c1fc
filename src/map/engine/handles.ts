import { divIcon, DomEvent, type LatLngBounds, Marker, type Point } from 'leaflet'
import { event } from './events.ts'
import type { Map as EngineMap } from './map.ts'
import { LatLng } from './positions.ts'
import type { Shape } from './shapes.ts'
import { spherical } from './spherical.ts'

/** A corner, or the middle of the edge that starts at a corner. */
interface Grip {
  path: number
  vertex?: number
  edge?: number
  place: LatLng
}

/** Beside what the map service tells of a corner, all those that nobody can tell from it. */
export type GripEvent = google.maps.PolyMouseEvent & { alike?: readonly google.maps.LatLng[] }

interface Shown {
  grip: Grip
  marker: Marker
}

const isMouse = () => matchMedia('(pointer: fine)').matches
/** Pixels that an edge needs for a grip in its middle. */
const leastEdge = () => (isMouse() ? 28 : 44)
/** Pixels between two corners below which their grips would be one blot; the map brings the others when it comes closer. */
const leastGap = () => (isMouse() ? 12 : 18)
/**
 * Pixels around a corner that its grip covers. Outlines from a register, and those that were joined, have several corners
 * there.
 */
const COVERED = 9
/** Metres within which that is one corner of the land; farther ones are others, however small the map shows them. */
const ALIKE_M = 4
/** Milliseconds of a finger's press that stand for the right button. */
const longPress = 650

/** Grips on the corners and edges of a shape, for a mouse and for fingers. */
export class Handles {
  private readonly shape: Shape
  private readonly map: EngineMap
  private shown: Shown[] = []
  private dragging = false
  /** Ends what is being dragged and leaves the shape as it was. */
  private cancel = () => {}

  constructor(shape: Shape, map: EngineMap) {
    this.shape = shape
    this.map = map
    map.leaflet.on('moveend zoomend', this.refresh)
    this.refresh()
  }

  remove(): void {
    this.cancel()
    this.map.leaflet.off('moveend zoomend', this.refresh)
    this.clear()
  }

  readonly refresh = (): void => {
    if (this.dragging) return
    this.clear()
    // an outline from a register has hundreds of corners, most of them out of view
    const view = this.map.leaflet.getBounds().pad(0.1)
    this.shown = this.grips(view).map(grip => ({ grip, marker: this.show(grip) }))
  }

  private clear(): void {
    for (const { marker } of this.shown.splice(0)) marker.remove()
  }

  private grips(view: LatLngBounds): Grip[] {
    const { leaflet } = this.map
    const least = leastEdge()
    return this.shape
      .getPaths()
      .getArray()
      .flatMap((corners, path) => {
        const places = [...corners.getArray()]
        // a ring that names its first corner again at its end has one grip for both
        if (isClosed(places)) places.pop()
        const points = places.map(place => leaflet.latLngToLayerPoint(place.toJSON()))
        const apart = farApart(points, leastGap(), this.shape.closed)
        return places.flatMap((place, i): Grip[] => {
          const next = this.shape.closed && places.length > 2 ? (i + 1) % places.length : i + 1
          const grips: Grip[] = apart.has(i) ? [{ path, vertex: i, place }] : []
          const [from, to] = [points[i]!, points[next]]
          if (to && from.distanceTo(to) >= least) {
            const { lat, lng } = leaflet.layerPointToLatLng(from.add(to).divideBy(2))
            grips.unshift({ path, edge: i, place: new LatLng(lat, lng) })
          }
          return grips.filter(grip => view.contains(grip.place.toJSON()))
        })
      })
  }

  private show(grip: Grip): Marker {
    const className = grip.vertex === undefined ? 'orv-grip orv-grip-edge' : 'orv-grip'
    const marker = new Marker(grip.place.toJSON(), {
      icon: divIcon({ className, iconSize: [0, 0], html: '<i></i>' }),
      interactive: false,
      keyboard: false,
      zIndexOffset: grip.vertex === undefined ? 4000 : 5000,
      pane: 'gripsPane',
    }).addTo(this.map.leaflet)
    const element = marker.getElement()!
    DomEvent.disableClickPropagation(element)
    // that one goes by the number of fingers, below
    DomEvent.off(element, 'touchstart', DomEvent.stopPropagation)
    element.addEventListener('pointerdown', down => this.press(this.nearest(down), element, down))
    // without it the browser makes a click of a finger's press, which whatever lies below would take
    element.addEventListener(
      'touchstart',
      touched => {
        touched.preventDefault()
        // two fingers bring the map closer, wherever they lie
        if (touched.touches.length < 2) touched.stopPropagation()
      },
      { passive: false },
    )
    element.addEventListener('contextmenu', pressed => {
      pressed.preventDefault()
      const meant = this.nearest(pressed).grip
      if (pressed.pointerType !== 'touch') this.tell('rightclick', meant, meant.place, pressed)
    })
    return marker
  }

  /** Corners may lie closer than a finger is wide: the nearest one is meant, and a corner before an edge. */
  private nearest(pressed: MouseEvent): Shown {
    const point = this.map.leaflet.mouseEventToLayerPoint(pressed)
    const distance = ({ grip: { vertex }, marker }: Shown) =>
      this.map.leaflet.latLngToLayerPoint(marker.getLatLng()).distanceTo(point) + (vertex === undefined ? 6 : 0)
    return this.shown.reduce((best, other) => (distance(other) < distance(best) ? other : best))
  }

  private press({ grip, marker }: Shown, element: HTMLElement, down: PointerEvent): void {
    if (down.button !== 0 || !down.isPrimary) return
    const { leaflet } = this.map
    // the corner keeps its distance from the finger, which would hide it
    const offset = leaflet
      .latLngToContainerPoint(grip.place.toJSON())
      .subtract(leaflet.mouseEventToContainerPoint(down))
    element.setPointerCapture(down.pointerId)
    this.tell('mousedown', grip, grip.place, down)
    this.dragging = true
    let place: LatLng | undefined
    const pressed = setTimeout(() => {
      if (place || down.pointerType !== 'touch') return
      end()
      this.tell('rightclick', grip, grip.place, down)
    }, longPress)
    const move = (moved: PointerEvent) => {
      // a finger never lies quite still
      if (!place && Math.hypot(moved.clientX - down.clientX, moved.clientY - down.clientY) < 4) return
      const { lat, lng } = leaflet.containerPointToLatLng(leaflet.mouseEventToContainerPoint(moved).add(offset))
      const free = new LatLng(lat, lng)
      const snapTo = this.shape.get('snapTo') as ((place: LatLng) => LatLng | null) | undefined
      place = snapTo?.(free) ?? free
      marker.setLatLng(place.toJSON())
      const rings = this.ringsWith(grip, place)
      this.shape.preview(rings.map(ring => ring.map(corner => corner.toJSON())))
      event.trigger(this.shape, 'reshape', rings)
    }
    // the grips stay as they are until both fingers are gone: the map listens to them through the one that was touched
    const secondFinger = ({ pointerId }: PointerEvent) => {
      if (pointerId === down.pointerId) return
      end()
      marker.setLatLng(grip.place.toJSON())
      this.shape.preview()
    }
    const end = () => {
      clearTimeout(pressed)
      this.dragging = false
      this.cancel = () => {}
      element.removeEventListener('pointermove', move)
      element.removeEventListener('pointerup', release)
      element.removeEventListener('pointercancel', cancel)
      window.removeEventListener('pointerdown', secondFinger, true)
    }
    // a phone takes the finger away for a call or a gesture of its own
    const cancel = () => {
      end()
      this.shape.preview()
      this.refresh()
    }
    const release = (up: PointerEvent) => {
      end()
      if (place) this.drop(grip, place)
      this.tell('mouseup', grip, place ?? grip.place, up)
      if (!place) this.tell('click', grip, grip.place, up)
    }
    element.addEventListener('pointermove', move)
    element.addEventListener('pointerup', release)
    element.addEventListener('pointercancel', cancel)
    window.addEventListener('pointerdown', secondFinger, true)
    this.cancel = cancel
  }

  private drop(grip: Grip, place: LatLng): void {
    const { path, vertex, edge = 0 } = grip
    const paths = this.shape.getPaths().getArray()
    if (vertex === undefined) return paths[path]!.insertAt(edge + 1, place)
    // one change, which the held corner tells: each of the others would be taken back, and snap, by itself
    this.ringsWith(grip, place).forEach((ring, i) => Object.assign(paths[i]!.getArray(), ring))
    paths[path]!.setAt(vertex, place)
  }

  /** The corners below a grip: its own, that one's double at the end of a closed ring, and whatever else lies there. */
  private coveredBy({ place }: Grip): LatLng[] {
    const pointOf = (corner: LatLng) => this.map.leaflet.latLngToLayerPoint(corner.toJSON())
    const held = pointOf(place)
    const rings = this.shape.getPaths().getArray()
    return rings
      .flatMap(ring => ring.getArray())
      .filter(
        corner =>
          pointOf(corner).distanceTo(held) <= COVERED && spherical.computeDistanceBetween(corner, place) <= ALIKE_M,
      )
  }

  /** The shape with a grip at another place. The corners below it go as far. */
  private ringsWith(grip: Grip, to: LatLng): LatLng[][] {
    const { path, vertex, edge = 0, place } = grip
    const rings = this.shape
      .getPaths()
      .getArray()
      .map(corners => [...corners.getArray()])
    if (vertex === undefined) {
      rings[path]!.splice(edge + 1, 0, to)
      return rings
    }
    const [north, east] = [to.lat() - place.lat(), to.lng() - place.lng()]
    const covered = new Set(this.coveredBy(grip))
    const moved = (corner: LatLng) =>
      corner.equals(place) ? to : new LatLng(corner.lat() + north, corner.lng() + east)
    return rings.map(ring => ring.map(corner => (covered.has(corner) ? moved(corner) : corner)))
  }

  private tell(name: string, grip: Grip, latLng: LatLng, domEvent: Event): void {
    const { path, vertex, edge } = grip
    const where = vertex === undefined ? { edge } : { vertex, alike: this.coveredBy(grip) }
    event.trigger(this.shape, name, { latLng, domEvent, path, ...where, stop: () => domEvent.stopPropagation() })
  }
}

/** The corners that have room for a grip: a line's ends, then those that reach farthest, then the sharpest. */
function farApart(points: readonly Point[], gap: number, closed: boolean): Set<number> {
  const all = points.map((point, i) => {
    const [before, after] = [points.at(i - 1)!, points[(i + 1) % points.length]!]
    // twice the area that the outline would lose without it
    const weight = Math.abs((point.x - before.x) * (after.y - before.y) - (after.x - before.x) * (point.y - before.y))
    return { i, point, weight }
  })
  const endsOf = (inOrder: typeof all) => [...inOrder.slice(0, 1), ...inOrder.slice(-1)]
  const ends = [
    ...(closed ? [] : endsOf(all)),
    ...endsOf([...all].sort((one, other) => one.point.x - other.point.x)),
    ...endsOf([...all].sort((one, other) => one.point.y - other.point.y)),
  ]
  const kept = new Map<number, Point>()
  for (const { i, point } of [...ends, ...[...all].sort((one, other) => other.weight - one.weight)])
    if ([...kept.values()].every(other => other.distanceTo(point) >= gap)) kept.set(i, point)
  return new Set(kept.keys())
}

/** A ring that names its first corner again at its end. */
const isClosed = (ring: readonly LatLng[]) => ring.length > 3 && ring[0]!.equals(ring.at(-1))
