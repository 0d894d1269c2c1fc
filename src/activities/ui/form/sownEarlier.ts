import { watch } from 'vue'
import { dayOf } from '../../../core/data/dates.ts'
import { stateOf } from '../../../platform/browser.ts'
import { ClientStorage } from '../../../shell/offers.ts'
import type { Activity } from '../../data/activities.ts'
import { sowingIn } from '../../data/sownCrop.ts'
import type { WorkingCopy } from '../../store/workingCopy.ts'
import { offerOfCrop } from './sownCrop.ts'

/** Names what is asked about a sowing, also before the server has a record of it. */
function questionAbout(work: Activity | WorkingCopy): string {
  const { crop_id, day, fieldIds = [] } = sowingIn(work) ?? {}
  return `sown ${crop_id} ${dayOf(day)} ${[...fieldIds].sort().join()}`
}

/**
 * To be asked before a work is saved; then asks about the crop that it has sown. A later page may have to send the work: the
 * device keeps for it that somebody has answered, if only by "not now".
 */
export function askOnce(work: WorkingCopy, stored?: Partial<Activity>): (() => Promise<void>) | undefined {
  const offer = offerOfCrop(work, stored)
  const question = questionAbout(work)
  const dialogs = () => stateOf('globalDialogStore').dialogs.length
  return (
    offer &&
    (async () => {
      const ask = await offer()
      if (!ask) return
      const others = dialogs()
      ask()
      watch(
        () => dialogs() > others,
        () => ClientStorage.setItem('TIME_CACHE', question, true),
        { once: true },
      )
    })
  )
}

/** By their ids, as they were stored last: what was corrected without a signal is sent in several pieces. */
const newest = new Map<string, Activity>()

/** The page in which it was sown had ended before anybody could say whether its crop is to be recorded. */
export default async function askForSown(work: Activity): Promise<void> {
  newest.set(work._id, work)
  if (await ClientStorage.TIME_CACHE.getItem(questionAbout(work))) return
  const ask = await offerOfCrop(work)?.()
  if (newest.get(work._id) === work) ask?.()
}
