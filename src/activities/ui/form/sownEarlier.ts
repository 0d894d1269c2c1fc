import { dayOf } from '../../../core/data/dates.ts'
import { ClientStorage } from '../../../shell/offers.ts'
import type { Activity } from '../../data/activities.ts'
import { sowingIn } from '../../data/sowingIn.ts'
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
  return (
    offer &&
    (async () => {
      const ask = await offer()
      if (!ask) return
      await ask()
      ClientStorage.setItem('TIME_CACHE', question, true)
    })
  )
}

/** By their ids, as they were stored last: what was corrected without a signal is sent in several pieces. */
const newest = new Map<string, Activity>()
/** What is recorded for one sowing decides on what is asked about the next one there. */
let answered: Promise<unknown> = Promise.resolve()

async function ask(work: Activity): Promise<void> {
  const isNewest = () => newest.get(work._id) === work
  if (!isNewest() || (await ClientStorage.TIME_CACHE.getItem(questionAbout(work)))) return
  const offer = await offerOfCrop(work)?.()
  if (isNewest()) await offer?.()
}

/** The page in which it was sown had ended before anybody could say whether its crop is to be recorded. */
export default function askForSown(work: Activity): Promise<void> {
  newest.set(work._id, work)
  const asked = answered.then(() => ask(work))
  answered = asked.catch(() => undefined)
  return asked
}
