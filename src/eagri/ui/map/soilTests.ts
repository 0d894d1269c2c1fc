import type { OpenMap } from '../../../map/offers.ts'
import { registryAnswers } from '../../data/portalAnswers.ts'

/** The last word of the switch: an answer that comes after it was turned off draws nothing. */
let isWanted = false

/** Places where the state has tested the farm's soil, each with its results. */
export default async function showSoilTests({ screen }: OpenMap, isOn: boolean): Promise<void> {
  const control = screen.fam.getAzzpPointsControl()
  control.removeAllAzzpPoints()
  isWanted = isOn
  if (!isOn) return
  const answer = await registryAnswers.soilTests.call()
  if (!isWanted || !screen.isOpen()) return
  control.removeAllAzzpPoints()
  control.addAzzpPoints(answer)
}
