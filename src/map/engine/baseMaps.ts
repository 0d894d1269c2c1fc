import { ORTHOPHOTO_TILES } from '../data/tileServices.ts'
import { ImageMapType } from './tiles.ts'

/** Aerial photographs; a plan of the roads is added by those who use the map. */
export const baseMaps = (): Record<string, ImageMapType> => ({
  hybrid: new ImageMapType({
    name: 'hybrid',
    maxZoom: 19,
    attribution: '© ČÚZK',
    getTileUrl: ({ x, y }, zoom) => `${ORTHOPHOTO_TILES}/${zoom}/${y}/${x}`,
  }),
})
