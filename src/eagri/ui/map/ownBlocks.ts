import type { OpenMap } from '../../../map/offers.ts'
import { feedback } from '../../../widgets/offers.ts'
import { EagriLandAreasApi } from '../../data/landBlocks.ts'

let isWanted = false

/** Borders of the farm's own soil blocks as the registry has them, to compare one's fields with. */
export default async function showOwnBlocks({ screen }: OpenMap, isOn: boolean): Promise<void> {
  const control = screen.fam.getLandAreaControl()
  control.removeAllEagriLandAreaBackgrounds()
  isWanted = isOn
  if (!isOn) return
  feedback('packages.ui-map.pages.Map_page.feedbacks.downloadingLandAreas', 4000)
  const blocks = await EagriLandAreasApi.getAll.call()
  if (!isWanted || !screen.isOpen()) return
  control.removeAllEagriLandAreaBackgrounds()
  for (const { polygon } of blocks) if (polygon) control.renderEagriLandAreaBackgroundPolyline(polygon)
  feedback('packages.ui-map.pages.Map_page.feedbacks.downloadedLandAreas', 4000)
}
