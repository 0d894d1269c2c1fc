/*
 * Shows content at a place or above a pin in a Leaflet popup. Each opening closes the former popup
 * and builds a new one, and the popup field holds the one that is open. The remove handler
 * compares itself with that field to tell a user's closing from the program's. While a popup is
 * open, changed() passes new content and positions on to it.
 */
import { Popup } from 'leaflet'
import { t } from '../../platform/data.ts'
import { tellOfWindow, topmost } from '../../widgets/offers.ts'
import { event } from './events.ts'
import type { Map as EngineMap } from './map.ts'
import type { Marker } from './markers.ts'
import { MVCObject } from './mvc.ts'
import { type LatLng, latLng, type LatLngOrPlace } from './positions.ts'

type Target = { map?: EngineMap | null; anchor?: Marker | MVCObject | null }

/** What the keyboard goes on with, once a pin has opened its window. */
const CHOICE = '.leaflet-popup-content :is(a[href], button)'

/** A window of the map that tells of a place. */
export class InfoWindow extends MVCObject {
  private popup: Popup | null = null

  constructor(options?: google.maps.InfoWindowOptions | null) {
    super()
    if (options) this.setValues(options)
  }

  open(target?: EngineMap | Target | null, anchor?: Marker | null): void {
    // The first argument is a map, known by its leaflet member, or an object that names map and
    // anchor. An anchor without getPosition is passed over, and the window's own position counts.
    const options: Target = target && 'leaflet' in target ? { map: target, anchor } : (target ?? {})
    const pin = options.anchor && 'getPosition' in options.anchor ? options.anchor : null
    const map = options.map ?? pin?.getMap()
    const position = pin?.getPosition() ?? this.getPosition()
    // Leaves before close(), so a call that lacks a map or a place keeps an open window as it is.
    if (!map || !position) return
    this.close()
    // Read after close(), which may just have given the focus back from the former window. Read
    // earlier, it could be an element inside the popup that is going away.
    const askedFrom = document.activeElement as HTMLElement | null
    const popup = new Popup({
      autoClose: false,
      closeOnClick: false,
      maxWidth: 340,
      className: 'orv-window over-page',
      closeOnEscapeKey: false, // it knows the key only while the map itself has the focus
      pane: 'windowsPane',
      // beside the map's own buttons, where there is room
      autoPanPaddingTopLeft: [8, 62],
    })
    popup.setLatLng(position.toJSON()).setContent(this.written())
    const escape = (event: KeyboardEvent) => {
      // With several windows open each has its own listener, and only the topmost one takes the
      // key. Stopping the event at once keeps the listeners after it from closing another with the
      // same press.
      if (event.key !== 'Escape' || topmost() !== popup.getElement()) return
      event.stopImmediatePropagation()
      popup.remove()
    }
    document.addEventListener('keydown', escape)
    popup.on('remove', () => {
      // The focus goes back only if it was inside the window; a user who has moved on to another
      // field stays there.
      if (popup.getElement()?.contains(document.activeElement)) askedFrom?.focus({ preventScroll: true })
      document.removeEventListener('keydown', escape)
      popup.getElement()?.classList.remove('over-page') // it fades
      tellOfWindow()
      // close() empties the field before it removes the popup, so the two differ here and no
      // closeclick is told. After Escape or the close button they are still the same, and it is.
      if (this.popup !== popup) return // closed by the program
      this.popup = null
      event.trigger(this, 'closeclick')
    })
    this.popup = popup
    popup.openOn(map.leaflet)
    // Only from here on: Leaflet builds the popup's element when it is added to the map.
    popup
      .getElement()
      ?.querySelector('.leaflet-popup-close-button')
      ?.setAttribute('aria-label', t('common.buttons.close'))
    if (askedFrom?.matches('.orv-pin'))
      popup.getElement()?.querySelector<HTMLElement>(CHOICE)?.focus({ preventScroll: true })
    tellOfWindow()
  }

  close(): void {
    const { popup } = this
    this.popup = null
    popup?.remove()
  }

  getPosition(): LatLng | undefined {
    const position = this.get('position') as LatLngOrPlace | null | undefined
    return position ? latLng(position) : undefined
  }

  setPosition = (position: LatLngOrPlace | null | undefined) => this.set('position', position)
  getContent = () => this.get('content') as string | Element | null | undefined
  setContent = (content: string | Element | null | undefined) => this.set('content', content)
  setOptions = (options: google.maps.InfoWindowOptions) => this.setValues(options)

  protected override changed(key: string): void {
    if (key === 'content') this.popup?.setContent(this.written())
    // An emptied position gives undefined here, so an open window stays where it was.
    const position = key === 'position' && this.getPosition()
    if (position) this.popup?.setLatLng(position.toJSON())
  }

  private written(): string | HTMLElement {
    return (this.getContent() as string | HTMLElement | null | undefined) ?? ''
  }
}
