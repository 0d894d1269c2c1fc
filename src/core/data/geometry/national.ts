import proj4, { type Converter } from 'proj4'

const krovak =
  '+proj=krovak +lat_0=49.5 +lon_0=24.83333333333333 +alpha=30.28813972222222 +k=0.9999 +x_0=0 +y_0=0 ' +
  '+ellps=bessel +pm=greenwich +units=m +no_defs'

/** The shift to WGS84 that is good to a metre in the whole country; the common text for EPSG:5514 is 10 m off. */
export const nationalGrid = `${krovak} +towgs84=570.8,85.7,462.8,4.998,1.587,5.261,3.56`
/** The same shift with more digits, as registry points with a height were computed. */
const finerGrid = `${krovak} +towgs84=570.69,85.69,462.84,4.99821,1.58676,5.2611,3.543`

const converters = new Map<string, Converter>()

/** Made on first use: most pages never meet a national coordinate. */
function from(grid: string, to: string): Converter {
  const key = grid + to
  const converter = converters.get(key) ?? proj4(grid, to)
  converters.set(key, converter)
  return converter
}

export const orProj4 = {
  /**
   * Registry outlines hold the westing first, both values negative, and their pairs are handed over turned round:
   * `a` is the southing, `b` the westing. Values without the sign mean the same place.
   */
  jstskToWgs84(a: number, b: number): { lat: number; lng: number } {
    const [lng, lat] = from(nationalGrid, 'WGS84').forward([-Math.abs(b), -Math.abs(a)])
    return { lat, lng }
  },
  /** The way back, as maps of the national grid write it: the westing first, both negative. */
  wgs84ToNational(longitude: number, latitude: number): [x: number, y: number] {
    return from('WGS84', nationalGrid).forward<[number, number]>([longitude, latitude])
  },
}

/** One point with its height above the ellipsoid; x is the southing, y the westing. */
export function jtsk_to_wgs(x: number, y: number, h: number) {
  const point = { x: -Math.abs(y), y: -Math.abs(x), z: h }
  const centred = from(finerGrid, '+proj=geocent +datum=WGS84 +units=m +no_defs').forward(point)
  const place = from('+proj=geocent +datum=WGS84 +units=m +no_defs', 'WGS84').forward(centred)
  const { x: lng, y: lat, z: height = 0 } = place
  return {
    lat,
    lng,
    alt: Math.round(height * 100) / 100,
    wgs84_latitude: inMinutes(lat, 'N', 'S'),
    wgs84_longitude: inMinutes(lng, 'E', 'W'),
  }
}

/** 50°5'14.451N */
function inMinutes(angle: number, positive: string, negative: string): string {
  const thousandths = Math.round(Math.abs(angle) * 3_600_000)
  const degrees = Math.floor(thousandths / 3_600_000)
  const minutes = Math.floor(thousandths / 60_000) % 60
  return `${degrees}°${minutes}'${(thousandths % 60_000) / 1000}${angle < 0 ? negative : positive}`
}
