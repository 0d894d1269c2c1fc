import { hectares } from '../../../core/data/geometry/ellipsoid.ts'
import { getterOf, stateOf } from '../../../platform/browser.ts'
import { sum } from '../../data/doses.ts'

export const state = () => stateOf('dynacropStore')
export const selectedZonation = () => getterOf('dynacropStore/selectedZonationObj')

/** How much of the field its zones know, by the hectares of each. */
export function knownPercent(areas: readonly number[]): number {
  const outline = state().fieldGeometry
  return outline ? Math.round((100 * sum(areas)) / hectares(outline)) : 100
}
