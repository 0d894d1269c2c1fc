import { LatLng, Point } from './positions.ts'

// The web map's square world, 256 units wide whatever the zoom: shapes are placed in it once and only scaled afterwards.

const poles = 85.05112878 // where the square ends

export function worldX(lng: number): number {
  return 128 + (lng * 256) / 360
}

export function worldY(lat: number): number {
  const sine = Math.sin((Math.max(-poles, Math.min(poles, lat)) * Math.PI) / 180)
  return 128 - (Math.log((1 + sine) / (1 - sine)) * 64) / Math.PI
}

function fromWorld(x: number, y: number): LatLng {
  return new LatLng((Math.atan(Math.sinh(Math.PI * (1 - y / 128))) * 180) / Math.PI, ((x - 128) * 360) / 256)
}

export const projection: google.maps.Projection = {
  fromLatLngToPoint(position) {
    const { lat, lng } = new LatLng(position)
    return new Point(worldX(lng()), worldY(lat()))
  },
  fromPointToLatLng: ({ x, y }) => fromWorld(x, y),
}
