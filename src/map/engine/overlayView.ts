/*
 * Ties a drawing made by the page to the life of a map. `setMap` drives everything: it calls
 * `onRemove` for the old map, then `onAdd` and `draw` for the new one, and repeats `draw` after
 * zooming or a view reset. Panes and projection come from the current map and are null without
 * one.
 */
import type { Map as EngineMap } from './map.ts'
import { MVCObject } from './mvc.ts'
import { LatLng, latLng, type LatLngOrPlace, Point } from './positions.ts'

/** Something that a page draws over the map by itself; it fills in what to do when it comes, moves and goes. */
export class OverlayView extends MVCObject {
  onAdd(): void {}
  draw(): void {}
  onRemove(): void {}

  private shownOn: EngineMap | null = null
  private readonly redraw = () => this.draw()

  getMap(): EngineMap | null {
    return this.shownOn
  }

  setMap(map: google.maps.Map | EngineMap | null): void {
    if (map === this.shownOn) return
    if (this.shownOn) {
      this.shownOn.leaflet.off('zoomend viewreset', this.redraw)
      // `shownOn` still holds the old map here, so `onRemove` can use its panes and projection.
      this.onRemove()
    }
    this.shownOn = map as EngineMap | null
    if (!this.shownOn) return
    // Runs after `shownOn` is set, so that panes are available, and before the first `draw`, which
    // may need the elements made here.
    this.onAdd()
    this.shownOn.leaflet.on('zoomend viewreset', this.redraw)
    this.draw()
  }

  getPanes() {
    const map = this.shownOn
    if (!map) return null
    const pane = (name: string) => map.leaflet.getPane(name)!
    return {
      mapPane: pane('mapPane'),
      overlayLayer: pane('drawnPane'),
      markerLayer: pane('markerPane'),
      overlayMouseTarget: pane('markerPane'),
      floatPane: pane('popupPane'),
    }
  }

  getProjection() {
    const leaflet = this.shownOn?.leaflet
    if (!leaflet) return null
    // Div pixels are Leaflet's layer points, which stay the same while the map is panned;
    // container pixels count from the map's top left corner.
    const at = ({ x, y }: { x: number; y: number }) => new Point(x, y)
    return {
      fromLatLngToDivPixel: (place: LatLngOrPlace) => at(leaflet.latLngToLayerPoint(latLng(place).toJSON())),
      fromLatLngToContainerPixel: (place: LatLngOrPlace) => at(leaflet.latLngToContainerPoint(latLng(place).toJSON())),
      fromDivPixelToLatLng(point: Point) {
        const { lat, lng } = leaflet.layerPointToLatLng([point.x, point.y])
        return new LatLng(lat, lng)
      },
      fromContainerPixelToLatLng(point: Point) {
        const { lat, lng } = leaflet.containerPointToLatLng([point.x, point.y])
        return new LatLng(lat, lng)
      },
      getWorldWidth: () => 256 * 2 ** leaflet.getZoom(),
    }
  }
}
