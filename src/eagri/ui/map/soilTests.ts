import type { OpenMap } from '../../../map/offers.ts'
import { isSample } from '../../../platform/browser.ts'
import { feedback } from '../../../widgets/offers.ts'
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
  if (isSample('portal')) feedback('widgets.sample.help')
  return control.points.length
}
