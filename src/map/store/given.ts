// Nothing in this program calls what stands here: callers outside it do, by these names, and load this file for them. So
// neither the names nor what they are given and answer may change.
import type { Land, Place } from '../../core/data/geometry/index.ts'
import type { CoveredArea } from '../worker/covered.ts'
import { loadMapSearchResults } from './fieldSearch.ts'
import { GoogleMapsHelpers as theGoogleMapsHelpers } from './mapsHelpers.ts'

export const FieldsMapManager = { loadMapSearchResults }

type Told = (covered: CoveredArea) => void

function tellCovered(track: readonly Place[], field: Land, width: number, skipArea: boolean, told: Told): void {
  theGoogleMapsHelpers.computeActivityAreaCut(track, field, width, skipArea).then(told, console.error)
}

export const GoogleMapsHelpers = Object.assign(theGoogleMapsHelpers, {
  computeActivityCoveredPolygonAsync: tellCovered,
  computeActivityCoveredPolygonCutAsync: tellCovered,
})
