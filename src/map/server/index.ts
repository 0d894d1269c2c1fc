/*
 * Loads the map's server modules so that they register themselves, then widens what pages may
 * load. Tile hosts are allowed for pictures in any case, Google's hosts only when a Google Maps
 * key is set.
 */
import './landBelow.ts'
import './landVersion.ts'
import './mapPictures.ts'
import { pagesMayLoad, settings } from '../../platform/server.ts'
import { TILE_HOSTS } from '../data/tileServices.ts'

pagesMayLoad('img-src', ...TILE_HOSTS)

if (settings.public.googleMapsKey) {
  const google = ['https://*.googleapis.com', 'https://*.gstatic.com', 'https://*.google.com']
  pagesMayLoad('script-src', ...google)
  pagesMayLoad('img-src', ...google, 'https://*.ggpht.com')
  pagesMayLoad('connect-src', ...google)
  pagesMayLoad('font-src', 'https://fonts.gstatic.com')
  pagesMayLoad('style-src', 'https://fonts.googleapis.com')
}
