import type { OpenMap } from '../../../map/offers.ts'
import { registryAnswers } from '../../data/portalAnswers.ts'

/** Places where the state has tested the farm's soil, each with its results; gives how many there are. */
export default async function showSoilTests({ screen }: OpenMap, isOn: boolean): Promise<number | undefined> {
  const control = screen.fam.getAzzpPointsControl()
  control.removeAllAzzpPoints()
  if (!isOn) return undefined
  const answer = await registryAnswers.soilTests.call()
  if (!screen.isOpen()) return undefined
  control.removeAllAzzpPoints()
  control.addAzzpPoints(answer)
  return control.points.length
}
