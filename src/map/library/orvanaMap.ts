import type { Place } from '../../core/data/geometry/index.ts'

/** What any map can do; each kind of map fills it in. */
export abstract class OrvanaMap {
  readonly mapContainer: HTMLElement

  constructor(mapContainer: HTMLElement) {
    this.mapContainer = mapContainer
  }

  abstract setOptions(options: google.maps.MapOptions): void
  abstract show(options?: ShowOptions): void
  abstract hide(): void
  abstract getCenter(): Place
  abstract setCenter(position: Place): void
  abstract getZoom(): number
  abstract setZoom(zoom: number): void
}

export interface ShowOptions {
  /** "100%" takes all that the page leaves below its header. */
  height?: string
  width?: string
  stickRight?: boolean
  cssClass?: string
  /** Null keeps the view as it is. */
  zoom?: number | null
  center?: Place | null
  /** A box of the page that the map lies over, in place of the other sizes. */
  over?: HTMLElement
}
