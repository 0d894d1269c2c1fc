/*
 * Draws markers as Leaflet layers from properties kept in an MVCObject. Setters only store a
 * value; changed() carries it over to the layer, or has place() build a new one where the layer
 * can't be altered. What Leaflet tells of the layer is passed on as events of the Marker. The
 * functions at the end make the element that is seen.
 */
import { divIcon, Marker as LeafletMarker, type Point } from 'leaflet'
import { event } from './events.ts'
import type { Map as EngineMap } from './map.ts'
import { mouseEvent, tellMouse } from './mouse.ts'
import { MVCObject } from './mvc.ts'
import { LatLng, latLng, type LatLngOrPlace } from './positions.ts'

type Icon = string | google.maps.Icon | google.maps.Symbol | null | undefined

export const Animation = { BOUNCE: 1, DROP: 2 } as const
export const SymbolPath = {
  CIRCLE: 0,
  FORWARD_CLOSED_ARROW: 1,
  FORWARD_OPEN_ARROW: 2,
  BACKWARD_CLOSED_ARROW: 3,
  BACKWARD_OPEN_ARROW: 4,
} as const

/** Leaflet moves each pin in three dimensions, so that the browser paints hundreds of them on a sheet of its own each. */
class PinLayer extends LeafletMarker {
  /**
   * Leaflet's own method has to run first, as it also works out the stacking order and writes its
   * transform; the line after it replaces that transform with a flat one.
   */
  _setPos(place: Point): void {
    ;(LeafletMarker.prototype as unknown as PinLayer)._setPos.call(this, place)
    this.getElement()!.style.transform = `translate(${place.x}px, ${place.y}px)`
  }
}

/** A picture, a dot or a pin at a place of the map. */
export class Marker extends MVCObject {
  /**
   * Null while nothing is drawn: without a map, without a position or when hidden.
   */
  private layer: PinLayer | null = null

  constructor(options?: google.maps.MarkerOptions | null) {
    super()
    if (options) this.setOptions(options)
  }

  setOptions({ map, ...others }: google.maps.MarkerOptions): void {
    this.setValues(others)
    // The map comes last, so the layer is built once with the other options already in place. Null
    // takes the marker off its map, while undefined leaves it where it is.
    if (map !== undefined) this.setMap(map as google.maps.Map | null)
  }

  getMap(): EngineMap | null {
    return (this.get('map') as EngineMap | undefined) ?? null
  }

  setMap(map: google.maps.Map | EngineMap | null): void {
    // Setting the map rebuilds the layer, which the same map again doesn't need.
    if (map !== this.getMap()) this.set('map', map)
  }

  getPosition(): LatLng | undefined {
    const position = this.get('position') as LatLngOrPlace | null | undefined
    return position ? latLng(position) : undefined
  }

  setPosition(position: LatLngOrPlace | null | undefined): void {
    this.set('position', position && latLng(position))
  }

  getIcon = () => this.get('icon') as Icon
  setIcon = (icon: Icon) => this.set('icon', icon)
  getVisible = () => this.get('visible') !== false
  setVisible = (visible: boolean) => this.set('visible', visible)
  getDraggable = () => !!this.get('draggable')
  setDraggable = (draggable: boolean) => this.set('draggable', draggable)
  getTitle = () => this.get('title') as string | undefined
  setTitle = (title: string | null) => this.set('title', title)
  getLabel = () => this.get('label')
  setLabel = (label: string | google.maps.MarkerLabel | null) => this.set('label', label)
  setOpacity = (opacity: number | null) => this.set('opacity', opacity)
  setZIndex = (zIndex: number | null) => this.set('zIndex', zIndex)
  setAnimation = (animation: number | null) => this.set('animation', animation)

  /**
   * Map, visibility and draggability rebuild the layer, while opacity and height are set on it.
   * Icon, label and animation reach the last branch, which gives the same layer a new picture.
   * Without a layer these wait in the properties until place() reads them.
   */
  protected override changed(key: string): void {
    if (key === 'map' || key === 'visible') return this.place()
    if (key === 'position') {
      const position = this.getPosition()
      // Without a layer this may be the first position, and place() draws the marker. With a layer
      // but no position left, place() takes it away.
      if (this.layer && position) this.layer.setLatLng(position.toJSON())
      else this.place()
    } else if (this.layer) {
      if (key === 'draggable') return this.place()
      if (key === 'opacity') this.layer.setOpacity(Number(this.get('opacity') ?? 1))
      else if (key === 'zIndex') this.layer.setZIndexOffset(this.height())
      else this.layer.setIcon(this.look())
    }
  }

  /**
   * Starts by removing what is there, so it can be called in any state and never leaves two
   * layers. It ends without one if the marker is hidden or lacks a map or a position.
   */
  private place(): void {
    this.layer?.remove()
    this.layer = null
    const map = this.getVisible() ? this.getMap() : null
    const position = this.getPosition()
    if (!map || !position) return
    const layer = new PinLayer(position.toJSON(), {
      icon: this.look(),
      interactive: this.get('clickable') !== false,
      keyboard: !!this.getTitle(),
      draggable: this.getDraggable(),
      title: this.getTitle() ?? '',
      alt: this.getTitle() ?? '',
      opacity: Number(this.get('opacity') ?? 1),
      zIndexOffset: this.height(),
      bubblingMouseEvents: false,
    })
    this.layer = layer
    tellMouse(layer, this)
    // Leaflet itself knows the key only where a pin has a window of its own
    layer.on('keydown', ({ originalEvent }) => {
      // Enter and the space bar count as a click. Their default is prevented, as the space bar
      // would scroll the page.
      if (!['Enter', ' '].includes(originalEvent.key)) return
      originalEvent.preventDefault()
      // Fired on the layer and not on the marker, so that a key takes the same way as a click of
      // the mouse.
      layer.fire('click', { latlng: layer.getLatLng(), originalEvent })
    })
    for (const name of ['dragstart', 'drag', 'dragend'] as const) {
      layer.on(name, () => {
        // The dragged place is stored without set() and before the event is told, so that the
        // marker has it when listeners run.
        const { lat, lng } = layer.getLatLng()
        ;(this as Record<string, unknown>).position = new LatLng(lat, lng)
        // mouseEvent() is given the place where the layer is now and a bare Event of that name, so
        // listeners find no pointer data in it.
        event.trigger(this, name, mouseEvent({ latlng: layer.getLatLng(), originalEvent: new Event(name) } as never))
      })
    }
    layer.addTo(map.leaflet)
  }

  /** Leaflet stacks pins by their latitude, a pixel each; a step of ours is more than any window is high. */
  private readonly height = () => Number(this.get('zIndex') ?? 0) * 10_000

  private look() {
    const className = this.get('animation') === Animation.DROP ? 'orv-pin orv-pin-drop' : 'orv-pin'
    // An icon of no size has its corner exactly on the place; the picture then shifts itself by
    // its own transform.
    return divIcon({ className, iconSize: [0, 0], html: pictureOf(this.getIcon(), this.getLabel()) })
  }
}

/**
 * A symbol is centred on the place, a picture hangs by its anchor, and without an icon the
 * built-in pin is drawn.
 */
function pictureOf(icon: Icon, label: unknown): HTMLElement {
  const box = document.createElement('span')
  const text = typeof label === 'string' ? label : (label as google.maps.MarkerLabel | undefined)?.text
  // without an anchor the middle of the lower edge stands on the place
  let shift = '-50%, -100%'
  if (icon && typeof icon === 'object' && 'path' in icon) {
    box.append(symbolOf(icon))
    shift = '-50%, -50%'
  } else if (icon) {
    const { url, anchor, scaledSize } = typeof icon === 'string' ? { url: icon } : icon
    box.append(imageOf(url, scaledSize))
    // The anchor counts from the picture's upper left corner: one at 12, 40 gives a shift of
    // -12px, -40px, which brings that point onto the place.
    if (anchor) shift = `${-anchor.x}px, ${-anchor.y}px`
  } else box.innerHTML = pin
  // Percentages refer to the box's own size, so a box of 30 by 42 pixels goes 15 to the left and
  // 42 up.
  box.style.transform = `translate(${shift})`
  if (text) {
    const letters = document.createElement('b')
    // Set as text, so characters such as < in a label are shown and not read as markup.
    letters.textContent = text
    box.append(letters)
  }
  return box
}

function imageOf(url: string, scaledSize?: google.maps.Size | null): HTMLImageElement {
  const image = document.createElement('img')
  image.src = url
  image.alt = ''
  image.draggable = false
  // Without a size the picture keeps its natural one.
  if (scaledSize) Object.assign(image.style, { width: `${scaledSize.width}px`, height: `${scaledSize.height}px` })
  return image
}

function symbolOf(symbol: google.maps.Symbol): HTMLElement {
  const { scale, fillColor, fillOpacity, strokeColor, strokeWeight } = symbol
  const dot = document.createElement('i')
  // The scale is a radius, so it is doubled: the default of 8 makes a dot 16 pixels wide.
  const size = `${(scale ?? 8) * 2}px`
  // Opacity becomes the colour's share in the mix: 0.4 gives 40% of it and the rest transparent.
  // With none given it is 0, and only the border shows.
  const background = `color-mix(in srgb, ${fillColor ?? 'black'} ${(fillOpacity ?? 0) * 100}%, transparent)`
  const border = `${strokeWeight ?? 1}px solid ${strokeColor ?? 'black'}`
  Object.assign(dot.style, { width: size, height: size, background, border })
  return dot
}

const pin = `<svg width="30" height="42" viewBox="0 0 30 42">
<path fill="#c84429" stroke="white" stroke-width="1.5" d="M15 41C12 31 1 25 1 15a14 14 0 0 1 28 0c0 10-11 16-14 26z"/></svg>`
