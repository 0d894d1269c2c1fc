import type { GripEvent } from '../engine/handles.ts'
import type { LatLng } from './maps.ts'

type Path = google.maps.MVCArray<LatLng>

/** Takes away the corner that was pressed, with all that lie under its grip. Gives how many these were. */
export function removeCorners(paths: readonly Path[], { latLng, vertex, path = 0, alike }: GripEvent): number {
  const pressed = vertex === undefined ? latLng : paths[path]?.getAt(vertex)
  if (!pressed) return 0
  const meant = alike ?? [pressed]
  let removed = 0
  for (const [ring, corners] of paths.entries()) {
    for (let i = corners.getLength() - 1; i >= 0; i--) {
      if (!meant.some(place => isSame(corners.getAt(i), place))) continue
      corners.removeAt(i)
      removed++
    }
    // a hole of two corners is none; its place among the others stays
    if (ring && corners.getLength() < 3) corners.clear()
  }
  return removed
}

const isSame = (one: LatLng, other: LatLng) => one.lat() === other.lat() && one.lng() === other.lng()

/**
 * Tells of every corner that is moved or inserted. What `snap` gives takes the corner's place, without telling of it
 * again. A ring that repeats its first corner at its end stays closed when that corner moves.
 */
export function watchVertices(
  paths: Path[],
  snap: (place: LatLng, previous?: LatLng) => LatLng | null,
  changed: () => void,
): () => void {
  let own = false
  const moved = (path: Path, index: number, previous?: LatLng) => {
    if (own) return
    const twin = previous && twinOf(path, index, previous)
    const dropped = path.getAt(index)
    const place = snap(dropped, previous) ?? dropped
    own = true
    if (place !== dropped) path.setAt(index, place)
    if (twin !== undefined) path.setAt(twin, place)
    own = false
    changed()
  }
  const listeners = paths.flatMap(path => [
    path.addListener('set_at', (index: number, previous: LatLng) => moved(path, index, previous)),
    path.addListener('insert_at', (index: number) => moved(path, index)),
  ])
  return () => listeners.forEach(listener => listener.remove())
}

function twinOf(path: Path, index: number, previous: LatLng): number | undefined {
  const last = path.getLength() - 1
  if (last < 3 || (index !== 0 && index !== last)) return undefined
  const other = last - index
  return path.getAt(other).equals(previous) ? other : undefined
}
