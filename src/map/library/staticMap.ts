import type { Position } from 'geojson'
import { CropColors } from '../../core/data/cropColours.ts'
import { phone } from '../../platform/browser.ts'
import { publicSettings } from '../../platform/data.ts'
import { MAP_PICTURES } from '../data/mapPictures.ts'
import { outlinePaths, outlinePicture } from './outlinePicture.ts'

type Ring = Position[]
type CropId = string | number | null | undefined
/** Coordinates of a polygon, or of land in several parts. */
export interface PicturePolygon {
  coordinates: Ring[] | Ring[][]
  crop_id?: CropId
}
export interface Colours {
  fillColor: string
  strokeColor: string
}

const mostPositions = 2000

/** The address of a small picture with outlines in the colours of their crops. */
export class OrStaticMap {
  readonly polygons: { coordinates: Ring[]; crop_id?: CropId }[]
  readonly size: string

  constructor(polygons: readonly PicturePolygon[], size = '200x200') {
    this.size = size === '0x0' ? '200x200' : size
    const parts = polygons.flatMap(({ coordinates, crop_id }) =>
      partsIn(coordinates).map(rings => ({ coordinates: rings, crop_id })),
    )
    const positions = parts.reduce((sum, part) => sum + part.coordinates.flat().length, 0)
    const thin = (ring: Ring) => (positions > mostPositions ? ring.filter((_, i) => i % 2 === 0) : ring)
    this.polygons = parts.map(part => ({ ...part, coordinates: part.coordinates.map(thin) }))
  }

  /** Only the map service reads them, and a list of fields has hundreds. */
  get paths(): string {
    return this.polygons
      .map(({ coordinates, crop_id }) => {
        if (coordinates.length > 1) return this.makePathForMultipleCoordinates(coordinates, crop_id)
        return coordinates[0] ? this.makePath(coordinates[0], crop_id) : ''
      })
      .join('')
  }

  makePath(ring: Ring, cropId: CropId): string {
    return `&path=${this.getPath(createEncodings(ring), CropColors.getFieldColorByCropId(cropId))}`
  }

  /** The service fills no holes out: the outlines are drawn one by one, the filling reaches all of them from one corner. */
  makePathForMultipleCoordinates(rings: Ring[], cropId: CropId): string {
    const colours = CropColors.getFieldColorByCropId(cropId)
    const whole: Ring = []
    let paths = ''
    for (const ring of rings) {
      whole.push(...ring)
      if (whole[0]) whole.push(whole[0])
      paths += `&path=${this.getPath(createEncodings(ring), colours, false)}`
    }
    return `${paths}&path=${this.getPath(createEncodings(whole), colours, true, false)}`
  }

  getPath(encoded: string, { fillColor, strokeColor }: Colours, fill = true, stroke = true): string {
    const outline = stroke ? `color:0x${strokeColor}EE%7C` : ''
    const filling = fill ? `fillcolor:0x${fillColor}AA%7C` : ''
    return `weight:${stroke ? 2 : 0}%7C${outline}${filling}enc:${encodeURIComponent(encoded)}`
  }

  /** For a page that draws many of them itself: each picture of its own would take as long as the text beside it. */
  getPaths(): ReturnType<typeof outlinePaths> | undefined {
    return publicSettings.googleMapsKey ? undefined : outlinePaths(this.polygons, this.size)
  }

  getImageUrl(): string {
    const key = publicSettings.googleMapsKey
    if (!key) return outlinePicture(this.polygons, this.size)
    const asked = `maptype=satellite&size=${this.size}${this.paths}&key=${key}`
    const address = `${MAP_PICTURES}${asked}`
    return phone.isApp ? address : `/map-pictures/${address}`
  }
}

function partsIn(coordinates: Ring[] | Ring[][]): Ring[][] {
  return typeof coordinates[0]?.[0]?.[0] === 'number' ? [coordinates as Ring[]] : (coordinates as Ring[][])
}

export function staticMapFactory({
  coordinates,
  crop_id,
  width,
  height,
}: PicturePolygon & { width: number; height: number }): string {
  return new OrStaticMap([{ coordinates, crop_id }], `${width}x${height}`).getImageUrl()
}

/** The encoded polyline format of map services; the outline ends where it began. */
export function createEncodings(ring: Ring): string {
  let [lat, lng] = [0, 0]
  return [...ring, ...ring.slice(0, 1)]
    .map(([longitude = 0, latitude = 0]) => {
      const [north, east] = [Math.round(latitude * 1e5), Math.round(longitude * 1e5)]
      const step = encodeNumber(north - lat) + encodeNumber(east - lng)
      ;[lat, lng] = [north, east]
      return step
    })
    .join('')
}

function encodeNumber(value: number): string {
  let rest = value < 0 ? ~(value << 1) : value << 1
  let text = ''
  for (; rest >= 32; rest >>= 5) text += String.fromCharCode((32 | (rest & 31)) + 63)
  return text + String.fromCharCode(rest + 63)
}
