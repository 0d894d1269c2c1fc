// Public services that the maps take their pictures from.

export const OSM_TILES = 'https://tile.openstreetmap.org'
/** Aerial photographs of the whole country; zoom, row and column follow. */
export const ORTHOPHOTO_TILES = 'https://ags.cuzk.gov.cz/arcgis1/rest/services/ORTOFOTO_WM/MapServer/tile'
export const EOX_TILES = 'https://tiles.maps.eox.at/'
export const EAGRI_WMS = 'https://mze.gov.cz/public/app/wms/'
export const CUZK_WMS = 'https://services.cuzk.gov.cz'
export const SENTINEL_HUB = 'https://services.sentinel-hub.com'

/** Places that pages may load map pictures from. */
export const TILE_HOSTS = [
  'https://*.openstreetmap.org',
  'https://tiles.maps.eox.at',
  'https://mze.gov.cz',
  'https://eagri.cz',
  'https://*.cuzk.gov.cz',
  'https://*.cuzk.cz',
  SENTINEL_HUB,
]
