import type { LeafletMouseEvent } from 'leaflet'
import { event } from './events.ts'
import { LatLng } from './positions.ts'

/** Events that shapes and markers tell of, by the names that Leaflet has for them. */
export const mouseEvents = {
  click: 'click',
  dblclick: 'dblclick',
  mousedown: 'mousedown',
  mouseup: 'mouseup',
  mouseover: 'mouseover',
  mouseout: 'mouseout',
  mousemove: 'mousemove',
  contextmenu: 'rightclick',
} as const

export function mouseEvent({ latlng, originalEvent }: LeafletMouseEvent, more: object = {}) {
  const latLng = new LatLng(latlng.lat, latlng.lng)
  return { latLng, domEvent: originalEvent, stop: () => originalEvent.stopPropagation(), ...more }
}

interface Source {
  on(name: string, handler: (this: object, event: LeafletMouseEvent) => void, target: object): unknown
}

/** One for all objects: a long track has thousands of pieces. */
const handlers = Object.entries(mouseEvents).map(
  ([name, ours]) =>
    [
      name,
      function (this: object, happened: LeafletMouseEvent) {
        if (event.hasListeners(this, ours)) event.trigger(this, ours, mouseEvent(happened))
      },
    ] as const,
)

/** Hands all mouse events of a Leaflet object on to listeners of ours. */
export function tellMouse(source: Source, target: object): void {
  for (const [name, handler] of handlers) source.on(name, handler, target)
}
