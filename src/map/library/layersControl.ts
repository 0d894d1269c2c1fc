import { BaseControl } from './baseControl.ts'
import type { ExtGoogleMap } from './extGoogleMap.ts'
import { type Layer, Layers } from './layers.ts'
import { maps } from './maps.ts'
import { wmsTiles } from './wmsTiles.ts'

/** Lays thematic pictures over the map, each in a slot of its own, and takes them off. */
export class LayersControl extends BaseControl {
  readonly layers: Record<string, google.maps.ImageMapType> = {}
  readonly layersStates: Record<string, boolean> = {}
  /** Told when the service of a layer that is shown gives no picture. */
  onFailure: (layer: Layer) => void = () => {}

  constructor(map: ExtGoogleMap) {
    super(map)
    this.initRegister()
    this.registerAllLayers()
  }

  initRegister(): void {
    for (let i = 0; i < Layers.array.length; i++) this.slots.push(null)
  }

  registerAllLayers(): void {
    for (const row of Layers.array) this.registerLayer(row)
  }

  registerLayer(row: Layer): void {
    const { map } = this.map
    this.layers[row.name] = row.imageMapType?.(map) ?? this.createDefaultImageMapType(map, row)
    this.layersStates[row.name] = false
    maps.event.addListener(this.layers[row.name]!, 'failed', () => this.onFailure(row))
  }

  createDefaultImageMapType(map: google.maps.Map, row: Layer): google.maps.ImageMapType {
    return wmsTiles(map, row, () => this.layersStates[row.name] ?? false)
  }

  showLayer(name: string): void {
    const tiles = this.layers[name]
    if (!tiles) return
    this.layersStates[name] = true
    this.slots.setAt(Layers.getLayerIndex(name), tiles)
  }

  hideLayer(name: string): void {
    if (!this.layers[name]) return
    this.layersStates[name] = false
    this.slots.setAt(Layers.getLayerIndex(name), null)
  }

  /** Pictures over the map are the choice of one visit. */
  override clear(): void {
    for (const [name, shown] of Object.entries(this.layersStates)) if (shown) this.hideLayer(name)
  }

  /** Gives whether the layer is shown now. */
  toggleLayer(name: string): boolean {
    if (!this.layers[name]) return false
    const shown = !!this.slots.getAt(Layers.getLayerIndex(name))
    if (shown) this.hideLayer(name)
    else this.showLayer(name)
    return !shown
  }

  private get slots(): google.maps.MVCArray<google.maps.MapType | null> {
    return this.map.map.overlayMapTypes
  }
}
