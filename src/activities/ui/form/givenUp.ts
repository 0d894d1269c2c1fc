import { randomId } from '../../../platform/data.ts'
import type { ActivityEdits } from '../../data/saving.ts'
import type { Said } from '../../data/selectedActivities.ts'
import { askAboutCrops } from '../../store/sownCrops.ts'
import { isDone } from './sownCrop.ts'

/** What somebody has written of a work is not to be stored after all, but its crop may have been recorded already. */
export default function askForGivenUp({ opened, before: _, ...typed }: ActivityEdits): Promise<void> {
  const work = { ...opened, ...typed, _id: typed._id ?? randomId() } as Said
  return askAboutCrops([[opened && isDone(opened) ? opened : undefined, work]])
}
