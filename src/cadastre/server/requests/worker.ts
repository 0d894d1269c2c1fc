import { Users } from '../../../accounts/data/users.ts'
import { addDays } from '../../../core/data/dates.ts'
import { Failure, t } from '../../../platform/data.ts'
import { asUser, atStart, schedule, transact, unseal } from '../../../platform/server.ts'
import { Queue, type QueuedItem } from '../../data/queue.ts'
import { CuzkMessageLevel, QueueState } from '../../data/tables/queueStates.ts'
import { deliver } from './delivery.ts'
import { type OfficeAccount, theOffice, type Wanted } from './office.ts'

/** The office answers slowly, and a farm may order a thousand extracts. */
const AT_ONCE = 5
const { READY, PROCESSING, WAITING_FOR_APPROVED, APPROVED, PROCESSING_APPROVED } = QueueState

const working = new Set<string>()
/** Requests that the office didn't answer; they are carried on a minute later. */
const resting = new Set<string>()

/**
 * Carries on every request that waits for the server. One that was being processed when the server ended, or the line
 * broke, goes on from where it was: an approved report is fetched again by its number, never ordered anew.
 */
export function workOnRequests(): void {
  Queue.updateState(Queue.findAllForAutomaticApprovement().fetch(), APPROVED)
  const free = AT_ONCE - working.size
  if (free < 1) return
  const waiting = {
    state: { $in: [READY, PROCESSING, APPROVED, PROCESSING_APPROVED] },
    _id: { $nin: [...working, ...resting] },
  }
  for (const request of Queue.find(waiting, { sort: { created: 1 }, limit: free }).fetch()) {
    working.add(request._id)
    const ended = () => {
      working.delete(request._id)
      workOnRequests()
    }
    asUser(request.user_id, () => carryOn(request))
      .then(ended)
      .catch(console.error)
  }
}

async function carryOn(request: QueuedItem): Promise<void> {
  const isApproved = request.state === APPROVED || request.state === PROCESSING_APPROVED
  Queue.updateState([request], isApproved ? PROCESSING_APPROVED : PROCESSING)
  try {
    const account = accountOf(request.user_id)
    if (isApproved) return deliver(request, await theOffice().fetch(account, request.report_id))
    const { reportId, price } = await theOffice().prepare(account, request.resolver_settings as Wanted, request._id)
    transact(() => {
      Queue.update(request._id, { $set: { report_id: reportId, 'data.cena': price } })
      Queue.updateState([request], WAITING_FOR_APPROVED)
    })
  } catch (fault) {
    // what is paid for is asked for until it comes
    const isLast = fault instanceof Failure || (!isApproved && request.created < addDays(new Date(), -1))
    if (!(fault instanceof Failure)) console.error(`Request ${request._id} to the cadastral office:`, fault)
    tell(
      request,
      isLast ? CuzkMessageLevel.ERROR : CuzkMessageLevel.WARNING,
      fault instanceof Failure ? t(fault.reason) : t('cadastre.requests.noAnswer'),
    )
    if (isLast) Queue.setErrorItem(request._id)
    else resting.add(request._id)
  }
}

function accountOf(userId: string): OfficeAccount {
  const { username, password } = Users.findOne(userId)?.profile?.cuzk ?? {}
  return { username, ...(password && { password: unseal(password) }) }
}

/** Once, however often it happens. */
function tell({ _id }: QueuedItem, level: string, message: string): void {
  const messages = Queue.findOne(_id)?.messages ?? []
  if (messages.at(-1)?.message !== message) Queue.update(_id, { $push: { messages: { level, message } } })
}

function again(): void {
  resting.clear()
  workOnRequests()
}
atStart(again)
schedule('* * * * *', again)
