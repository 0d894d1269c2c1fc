import { type Coords, TileLayer } from 'leaflet'
import { MVCObject } from './mvc.ts'
import { Point, Size } from './positions.ts'

/** Pictures of the land by column, row and zoom. */
export class ImageMapType extends MVCObject {
  readonly name: string | null
  readonly maxZoom: number
  readonly tileSize: Size
  readonly options: google.maps.ImageMapTypeOptions & { attribution?: string }

  constructor(options: google.maps.ImageMapTypeOptions & { attribution?: string }) {
    super()
    this.options = options
    this.name = options.name ?? null
    this.maxZoom = options.maxZoom ?? 21
    this.tileSize = (options.tileSize as Size | undefined) ?? new Size(256, 256)
  }

  getOpacity = () => (this.get('opacity') as number | undefined) ?? this.options.opacity ?? 1
  setOpacity = (opacity: number) => this.set('opacity', opacity)
}

const nothing = 'data:image/gif;base64,R0lGODlhAQABAAD/ACwAAAAAAQABAAACADs='

/** A Leaflet layer of the pictures; above their greatest zoom they are enlarged. */
class Tiles extends TileLayer {
  private readonly type: ImageMapType

  constructor(type: ImageMapType, zIndex: number) {
    const { tileSize, maxZoom, options } = type
    super('', {
      tileSize: tileSize.width,
      maxNativeZoom: maxZoom,
      maxZoom: 22,
      opacity: type.getOpacity(),
      zIndex,
      // our pages tell nobody where a request comes from, but public map servers refuse those who hide it
      attribution: options.attribution ?? '',
      referrerPolicy: 'strict-origin-when-cross-origin' as const,
    })
    this.type = type
    let follower: google.maps.MapsEventListener | undefined
    this.on('add', () => {
      follower = type.addListener('opacity_changed', () => this.setOpacity(type.getOpacity()))
    })
    this.on('remove', () => follower?.remove())
  }

  override getTileUrl({ x, y, z }: Coords): string {
    const columns = Math.ceil((2 ** z * 256) / this.type.tileSize.width)
    const column = ((x % columns) + columns) % columns
    return this.type.options.getTileUrl?.(new Point(column, y), z) ?? nothing
  }
}

export const tileLayer = (type: ImageMapType, zIndex: number): TileLayer => new Tiles(type, zIndex)
