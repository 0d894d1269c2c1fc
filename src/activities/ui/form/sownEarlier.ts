import type { Activity } from '../../data/activities.ts'
import { offerOfCrop } from './sownCrop.ts'

/** The page in which it was sown had ended before anybody could say whether its crop is to be recorded. */
export default async function askForSown(work: Activity): Promise<void> {
  const ask = await offerOfCrop(work)?.()
  ask?.()
}
