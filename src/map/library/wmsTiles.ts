/*
 * Turns the map's tile numbers into GetMap requests, so that pictures of a WMS server can be laid
 * on the map as tiles. The map asks getTileUrl for a tile, boxOf converts its corners through the
 * map's projection into degrees, and the picture is requested in the size of the tile.
 */
import type { Layer } from './layers.ts'
import { maps } from './maps.ts'

/** West, south, east and north of a tile, joined as the map services read them. */
function boxOf(map: google.maps.Map, { x, y }: google.maps.Point, zoom: number, width: number, height: number): string {
  // World points do not depend on the zoom, so tile pixels are divided by the scale: at zoom 2,
  // column 1 of 512 pixels begins at 512 / 4 = 128.
  const scale = 2 ** zoom
  const corner = (column: number, row: number) =>
    map.getProjection()!.fromPointToLatLng(new maps.Point((column * width) / scale, (row * height) / scale))!
  // Rows count from north to south, so the southern edge is where the next row begins.
  const [southWest, northEast] = [corner(x, y + 1), corner(x + 1, y)]
  return [southWest.lng(), southWest.lat(), northEast.lng(), northEast.lat()].join(',')
}

export function wmsTiles(map: google.maps.Map, row: Layer, isOn: () => boolean): google.maps.ImageMapType {
  const { name, wmsUrl, layers, service = 'WMS', opacity = 1, width = 512, height = 512 } = row
  return new maps.ImageMapType({
    name,
    opacity,
    maxZoom: 18,
    tileSize: new maps.Size(width, height),
    getTileUrl(tile, zoom) {
      // Null leaves the tile empty. Until the map is set up it has no projection, which boxOf
      // relies on.
      if (!isOn() || !wmsUrl || !map.getProjection()) return null
      const asked = [
        `SERVICE=${service}`,
        'VERSION=1.1.1',
        'REQUEST=GetMap',
        `BBOX=${boxOf(map, tile, zoom, width, height)}`,
        'STYLES=%2C',
        'SRS=EPSG:4326',
        `WIDTH=${width}`,
        `HEIGHT=${height}`,
        ...(service === 'WMS' ? ['FORMAT=image/png'] : []),
        'BGCOLOR=0xFFFFFF',
        'TRANSPARENT=TRUE',
        `LAYERS=${layers}`,
      ]
      return `${wmsUrl}?${asked.join('&')}&`
    },
  })
}

export function sentinelTiles(map: google.maps.Map, address: string, layer: string): google.maps.ImageMapType {
  return new maps.ImageMapType({
    tileSize: new maps.Size(512, 512),
    getTileUrl(tile, zoom) {
      if (!address || !map.getProjection()) return null
      const format = '&FORMAT=image/jpg&MAXCC=20&SRS=EPSG:4326'
      const box = `&BBOX=${boxOf(map, tile, zoom, 512, 512)}&WIDTH=512&HEIGHT=512&TIME=2018&showDates=true`
      return `${address}?REQUEST=GetMap&SERVICE=WMS&VERSION=1.1.1&LAYERS=${layer}${format}${box}`
    },
  })
}
