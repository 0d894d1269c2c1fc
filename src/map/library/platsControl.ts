/*
 * Draws cadastral parcels on the map and opens an information window when one is clicked. A parcel
 * goes in through addPlat, which works out its state, turns that into a colour and draws two
 * objects: a hatching and a transparent shape above or level with it. Both are kept in one map
 * under two keys derived from the parcel's _id, and removal goes through forget, which keeps that
 * map, the picked parcels, the default looks and the open window in step. Height and fill opacity
 * are held by the control too, so parcels drawn later look like those already there.
 */
import type { Plat } from '../../cadastre/data/plats.ts'
import { type LeasedParcel, type OwnedParcel, type PlatState, stateHelper } from '../../cadastre/data/stateHelper.ts'
import type { Place } from '../../core/data/geometry/index.ts'
import { polygonCoordinatesToGeometry } from '../../core/data/geometry/positions.ts'
import { platColours } from '../data/platColours.ts'
import { BaseControl } from './baseControl.ts'
import { type MapObject } from './extensions.ts'
import { GoogleGeoJson } from './googleGeoJson.ts'
import { maps } from './maps.ts'
import { type FieldBelow, type PlatActions, platWindow, showOwners } from './platWindow.ts'
import { PolyLineFill } from './polyLineFill.ts'

const { plain: GREY, sheet: BLUE, held: GREEN, ended: RED, selected: selectedFill } = platColours
const COLORS = { BLUE, RED, GREEN, WHITE: '#FFF', GREY } as const
/** Fields lie between the two. */
const [background, foreground] = [-1, 1]
/** Over all hatching; below the fields it leaves them their clicks. */
const clickZIndex = (zIndex: number) => (zIndex === foreground ? 3 : background)
/**
 * Zero opacity hides the shape, yet it still receives clicks. Registry.snapablePlaces looks for
 * snapable when it gathers corners to snap to.
 */
const clickLook = {
  strokeColor: COLORS.GREY,
  strokeOpacity: 0,
  strokeWeight: 3,
  fillColor: COLORS.GREY,
  fillOpacity: 0,
  draggable: false,
  geodesic: true,
  snapable: true,
}

const keyOf = ({ _id }: Plat) => _id
const overlayKeyOf = ({ _id }: Plat) => `${_id}_overlay`

/** Parcels of the cadastre: hatched by what the farm has to do with them, under a clear shape that takes the clicks. */
export class PlatsControl extends BaseControl {
  readonly COLORS = COLORS
  /**
   * Two entries for each parcel: the click shape under its _id, the hatching under its _id with
   * _overlay. Code that walks the values must tell the two kinds apart.
   */
  readonly plats = new Map<string, MapObject>()
  /** Picked parcels, which stay while others come and go with the view. */
  readonly permanentPlats = new Set<string>()
  /**
   * Read at the moment of a click, so a change also holds for parcels already drawn.
   */
  propagateEventsToMap = false
  polyLineFillZIndex = foreground
  polyLineFillFillOpacity = 1
  /** Told whenever the window of a parcel opens or closes. */
  onWindow: (isOpen: boolean) => void = () => {}
  /** The field at a place, and what opens it. */
  fieldAt: (place: Place) => FieldBelow | undefined = () => undefined
  /**
   * The look each hatching was first drawn with, under its overlay key; resetColor takes the fill
   * from here after a selection.
   */
  readonly defaultOptions = new Map<string, { fill: string; zIndex: number; fillOpacity: number }>()

  /**
   * A parcel that is already drawn is left as it is, so changed leases or colours show only with
   * reload. A failure while finding the state or drawing is logged, and onDone is still called;
   * without a parcel it is called with no argument.
   */
  addPlat(
    plat: Plat | null | undefined,
    platCodesInRentals: readonly LeasedParcel[],
    platCodesInRealEstates: readonly OwnedParcel[],
    state: PlatActions['state'],
    onSelect?: PlatActions['onSelect'],
    onCreateRental?: PlatActions['onCreateRental'],
    onAddToRental?: PlatActions['onAddToRental'],
    plain = false,
    color?: string | null,
    reload = false,
    onDone?: (plat?: Plat) => void,
    permanent = false,
  ): void {
    if (!plat) return onDone?.()
    // The old shapes must go first, or the check for a drawn parcel below would skip the drawing;
    // the cached state must go too, or the old one could come back.
    if (reload) {
      this.removeByPlat(plat)
      stateHelper.removeFromCache(plat)
    }
    // Has to follow the removal above, which also takes the keys out of permanentPlats. Both keys
    // are needed for shape and hatching to stay together.
    if (permanent) for (const key of [keyOf(plat), overlayKeyOf(plat)]) this.permanentPlats.add(key)
    try {
      if (!this.plats.has(keyOf(plat))) {
        const found = stateHelper.getState(plat, platCodesInRealEstates, platCodesInRentals)
        const fill = fillOf(found, plain, color)
        this.draw(plat, fill, { state, onSelect, onCreateRental, onAddToRental, found })
      }
    } catch (error) {
      console.error(error)
    }
    onDone?.(plat)
  }

  /**
   * Tells onWindow(false) even when no window was open, so listeners must bear repeated calls.
   */
  closeWindow(): void {
    this.opened?.window.close()
    this.opened = undefined
    this.onWindow(false)
  }

  enablePlatsEventsPropagation(): void {
    this.propagateEventsToMap = true
  }

  disablePlatsEventsPropagation(): void {
    this.propagateEventsToMap = false
  }

  /**
   * Changes the hatching but not defaultOptions, which is how resetColor finds the earlier fill. A
   * parcel that is not drawn is passed over.
   */
  changeColorForSelectedPlat(plat: Plat): void {
    this.overlayOf(plat)?.setFill(selectedFill)
  }

  resetColor(plat: Plat): void {
    this.overlayOf(plat)?.setFill(this.defaultOptions.get(overlayKeyOf(plat))?.fill ?? COLORS.GREY)
  }

  showInForeground(): void {
    this.setZIndex(foreground)
  }

  showInBackground(): void {
    this.setZIndex(background)
  }

  /**
   * The borders remain, since only the opacity of the fill changes.
   */
  showOnlyBoundaries(): void {
    this.setFillOpacity(0)
  }

  fillContent(): void {
    this.setFillOpacity(1)
  }

  removeAll(): void {
    this.forget([...this.plats.keys()])
    // A picked parcel whose drawing failed has keys here but none in plats, so forget has not
    // reached them.
    this.permanentPlats.clear()
  }

  override clear(): void {
    this.removeAll()
  }

  removeAllWithoutPermanent(): void {
    this.forget([...this.plats.keys()].filter(key => !this.permanentPlats.has(key)))
  }

  removeByPlat(plat: Plat): void {
    this.forget([keyOf(plat), overlayKeyOf(plat)])
  }

  getValidItems(found: PlatState): LeasedParcel[] {
    return found.state === 'rentals' ? found.items.filter(item => stateHelper.isValid(item)) : []
  }

  fitBounds(): void {
    const bounds = new maps.LatLngBounds()
    for (const shape of this.plats.values()) {
      // A hatching has no getPath and is skipped; the click shape has the same outline.
      if (!('getPath' in shape)) continue
      for (const place of (shape as google.maps.Polygon).getPath().getArray()) bounds.extend(place)
    }
    // With no parcels drawn the bounds are empty and the view stays where it is.
    if (!bounds.isEmpty()) this.map.fitBounds(bounds)
  }

  /**
   * At most one window is open. The key is that of the click shape, by which forget knows that the
   * window's parcel is going.
   */
  private opened: { key: string; window: google.maps.InfoWindow } | undefined

  private draw(plat: Plat, fill: string, actions: PlatActions): void {
    const { map } = this.map
    const rings = polygonCoordinatesToGeometry(plat.polygon.coordinates)
    const [zIndex, fillOpacity] = [this.polyLineFillZIndex, this.polyLineFillFillOpacity]
    const overlay = new PolyLineFill(keyOf(plat), rings, map, fill, COLORS.WHITE, zIndex, fillOpacity)
    const shape = GoogleGeoJson(plat.polygon, {
      ...clickLook,
      zIndex: clickZIndex(zIndex),
      map,
    }) as google.maps.Polygon
    const window = this.map.createInfoWindow('')
    this.map.attach(shape, window)
    // The window's own close button must also clear opened and tell onWindow.
    window.addListener('closeclick', () => this.closeWindow())
    shape.addListener('click', (event: google.maps.MapMouseEvent) => {
      if (this.map.takesPress(event)) return
      if (this.propagateEventsToMap) {
        this.map.passClick(event)
        return
      }
      const place = event.latLng?.toJSON()
      const field = place && this.fieldAt(place)
      // The window opens with this element at once and showOwners works on it afterwards; if that
      // fails, the window stays and a warning is logged.
      const owners = document.createElement('div')
      window.setContent(
        platWindow(plat, { ...actions, field }, this.getValidItems(actions.found), owners, () => this.closeWindow()),
      )
      showOwners(plat, owners).catch(console.warn)
      // a phone has room for one
      this.closeWindow()
      // Set after closeWindow, which would otherwise clear it again. Going from one parcel to
      // another therefore tells onWindow false, then true.
      this.opened = { key: keyOf(plat), window }
      window.setPosition(event.latLng)
      window.open({ map })
      this.onWindow(true)
    })
    for (const [key, object] of [
      [keyOf(plat), shape],
      [overlayKeyOf(plat), overlay],
    ] as const) {
      this.map.registerMapObject(object, false)
      this.plats.set(key, object)
    }
    this.defaultOptions.set(overlayKeyOf(plat), { fill, zIndex, fillOpacity })
  }

  private overlayOf(plat: Plat): PolyLineFill | undefined {
    return this.plats.get(overlayKeyOf(plat)) as PolyLineFill | undefined
  }

  private overlays(): PolyLineFill[] {
    return [...this.plats.values()].filter(object => object instanceof PolyLineFill)
  }

  /**
   * Background puts both objects at -1; foreground puts the hatching at 1 and the click shape at
   * 3. The kept value serves parcels drawn later.
   */
  private setZIndex(zIndex: number): void {
    this.polyLineFillZIndex = zIndex
    for (const object of this.plats.values())
      if (object instanceof PolyLineFill) object.setZIndex(zIndex)
      else (object as google.maps.Polygon).setOptions({ zIndex: clickZIndex(zIndex) })
  }

  private setFillOpacity(fillOpacity: number): void {
    this.polyLineFillFillOpacity = fillOpacity
    for (const overlay of this.overlays()) overlay.setFillOpacity(fillOpacity)
  }

  /**
   * The objects are looked up and taken off the map before their keys are deleted, as afterwards
   * they could not be found. Keys without an object are harmless: flatMap drops them.
   */
  private forget(keys: readonly string[]): void {
    if (this.opened && keys.includes(this.opened.key)) this.closeWindow()
    this.map.removeObjects(keys.flatMap(key => this.plats.get(key) ?? []))
    for (const key of keys) {
      this.plats.delete(key)
      this.permanentPlats.delete(key)
      this.defaultOptions.delete(key)
    }
  }
}

/** Green is in order: the farm's own, or leased. Red has a lease that has run out. */
function fillOf(found: PlatState, plain: boolean, color?: string | null): string {
  if (!plain && found.state === 'realEstates') return GREEN
  if (!plain && found.state === 'rentals') return found.items.some(item => stateHelper.isValid(item)) ? GREEN : RED
  return color || GREY
}
