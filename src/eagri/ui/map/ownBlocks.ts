/*
 * Draws the registry's outlines of the farm's blocks on the map, or takes them away. The wish is
 * shared by all calls, since the user may switch it off while the blocks are still loading. After
 * the wait both the wish and the screen are looked at again, and a call that has become pointless
 * ends with undefined.
 */
import type { OpenMap } from '../../../map/offers.ts'
import { isSample } from '../../../platform/browser.ts'
import { feedback } from '../../../widgets/offers.ts'
import { EagriLandAreasApi } from '../../data/landBlocks.ts'

let isWanted = false

/** Borders of the farm's own soil blocks as the registry has them, to compare one's fields with; gives how many. */
export default async function showOwnBlocks({ screen }: OpenMap, isOn: boolean): Promise<number | undefined> {
  const control = screen.fam.getLandAreaControl()
  control.removeAllEagriLandAreaBackgrounds()
  isWanted = isOn
  if (!isOn) return undefined
  feedback('packages.ui-map.pages.Map_page.feedbacks.downloadingLandAreas', 4000)
  const blocks = await EagriLandAreasApi.getAll.call()
  if (!isWanted || !screen.isOpen()) return undefined
  // Two calls may have waited at the same time; without clearing again, the later would draw over
  // the outlines of the earlier.
  control.removeAllEagriLandAreaBackgrounds()
  for (const { polygon } of blocks) if (polygon) control.renderEagriLandAreaBackgroundPolyline(polygon)
  const came = isSample('portal')
    ? 'widgets.sample.help'
    : 'packages.ui-map.pages.Map_page.feedbacks.downloadedLandAreas'
  if (blocks.length) feedback(came, 4000)
  return blocks.length
}
