// What screens of machines and of their work use of the map, in one chunk beside it.
export { GoogleMapsHelpers } from './mapsHelpers.ts'
export { machineMap, OrMap } from './orMap/index.ts'
