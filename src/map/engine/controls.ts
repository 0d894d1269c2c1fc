/*
 * Lays a frame over the map with an element for each position and ties each element to an
 * observable array. Pushing a control into an array, or removing it, redraws that corner alone.
 */
import { MVCArray } from './mvc.ts'

export const ControlPosition = {
  TOP_LEFT: 1,
  TOP_CENTER: 2,
  TOP_RIGHT: 3,
  LEFT_CENTER: 4,
  LEFT_TOP: 5,
  LEFT_BOTTOM: 6,
  RIGHT_TOP: 7,
  RIGHT_CENTER: 8,
  RIGHT_BOTTOM: 9,
  BOTTOM_LEFT: 10,
  BOTTOM_CENTER: 11,
  BOTTOM_RIGHT: 12,
} as const

/** The corners and edges of the map, in which buttons stand in the order of their `index`; `between` them nothing does. */
export function controlCorners(container: HTMLElement, between: HTMLElement): MVCArray<HTMLElement>[] {
  const frame = document.createElement('div')
  frame.className = 'orv-controls'
  frame.append(between)
  container.append(frame)
  const corners: MVCArray<HTMLElement>[] = []
  for (const [name, position] of Object.entries(ControlPosition)) {
    const corner = document.createElement('div')
    // `RIGHT_BOTTOM` becomes `orv-right-bottom`; only the first underscore is replaced, which
    // suffices as each name has one.
    corner.className = `orv-corner orv-${name.toLowerCase().replace('_', '-')}`
    frame.append(corner)
    const controls = new MVCArray<HTMLElement>()
    const indexOf = (control: HTMLElement) => (control as { index?: number }).index ?? 0
    // Sorts a copy, so the array keeps its own order; controls with equal `index` stay as they
    // were added.
    controls.watch(() =>
      corner.replaceChildren(...[...controls.getArray()].sort((one, other) => indexOf(one) - indexOf(other))),
    )
    corners[position] = controls
  }
  return corners
}
