import { Users } from '../../../accounts/data/users.ts'
import { addDays } from '../../../core/data/dates.ts'
import { Failure, t } from '../../../platform/data.ts'
import { asUser, atStart, schedule, transact } from '../../../platform/server.ts'
import { type ExtractKind, PlatUserData } from '../../data/platUserData.ts'
import { Queue, type QueuedItem } from '../../data/queue.ts'
import { CuzkMessageLevel, QueueState } from '../../data/tables/queueStates.ts'
import { deliver } from './delivery.ts'
import { theOffice } from './connection.ts'
import { LATER, type OfficeAccount, type Prepared, type Wanted } from './office.ts'
import { agreeTo, boughtToday, onItsWay } from './orders.ts'
import { accountOfCaller, mayPay } from './payers.ts'

/** The office answers slowly, and a farm may order a thousand extracts. */
const AT_ONCE = 5
const { READY, PROCESSING, WAITING_FOR_APPROVED, APPROVED, PROCESSING_APPROVED } = QueueState

/** What is being worked on, with the farm that it is for. */
const working = new Map<string, string>()
/** Requests that the office didn't answer; they are carried on a minute later. */
const resting = new Set<string>()

/**
 * Carries on every request that waits for the server. One that was being processed when the server ended, or the line
 * broke, goes on from where it was: an approved report is fetched again by its number, never ordered anew.
 */
export function workOnRequests(): void {
  Queue.updateState(Queue.findAllForAutomaticApprovement().fetch(), APPROVED)
  for (const request of nextRequests(AT_ONCE - working.size)) {
    working.set(request._id, request.company_id ?? '')
    const ended = () => {
      working.delete(request._id)
      workOnRequests()
    }
    asUser(payerOf(request), () => carryOn(request))
      .then(ended)
      .catch(console.error)
  }
}

/** Farms take turns: nobody waits until another one's thousand extracts are there. */
function nextRequests(free: number): QueuedItem[] {
  if (free < 1) return []
  const waiting = {
    state: { $in: [READY, PROCESSING, APPROVED, PROCESSING_APPROVED] },
    _id: { $nin: [...working.keys(), ...resting] },
  }
  const queues = new Map<string, QueuedItem[]>()
  for (const request of Queue.find(waiting, { sort: { created: 1 } }).frozen()) {
    const farm = request.company_id ?? ''
    queues.set(farm, [...(queues.get(farm) ?? []), request].slice(0, free))
  }
  const busy = [...working.values()]
  const next: QueuedItem[] = []
  while (next.length < free && queues.size) {
    const taken = (farm: string) => [...busy, ...next.map(({ company_id: id }) => id ?? '')].filter(id => id === farm)
    const [farm, requests] = [...queues].sort(([one], [other]) => taken(one).length - taken(other).length)[0]!
    next.push(requests.shift()!)
    if (!requests.length) queues.delete(farm)
  }
  return next
}

/** Whoever has agreed to the price; until then, whoever asks. */
const payerOf = ({ approved_by_id: payer, user_id }: QueuedItem): string => payer || user_id

async function carryOn(request: QueuedItem): Promise<void> {
  const isApproved = request.state === APPROVED || request.state === PROCESSING_APPROVED
  Queue.updateState([request], isApproved ? PROCESSING_APPROVED : PROCESSING)
  const payer = payerOf(request)
  try {
    const account = accountOf(request, payer)
    if (isApproved && (request.prepared_by ?? request.user_id) === payer)
      return deliver(request, await theOffice().fetch(account, request.report_id))
    // a report belongs to the account that it was prepared with
    const name = payer === request.user_id ? request._id : `${request._id} ${payer}`
    const prepared = await theOffice().prepare(account, request.resolver_settings as Wanted, name)
    transact(() => keepPrepared(request._id, payer, prepared, isApproved))
  } catch (fault) {
    // what is paid for is asked for until it comes
    const isRefused = fault instanceof Failure && fault.error !== LATER
    const isLast = isRefused || (!isApproved && request.created < addDays(new Date(), -1))
    if (!(fault instanceof Failure)) console.error(`Request ${request._id} to the cadastral office:`, fault)
    tell(request, isLast ? CuzkMessageLevel.ERROR : CuzkMessageLevel.WARNING, reasonOf(fault, payer))
    if (isLast) Queue.setErrorItem(request._id)
    else resting.add(request._id)
  }
}

function keepPrepared(_id: string, payer: string, { reportId, price, cuzkId }: Prepared, isApproved: boolean) {
  // while the office prepared it, somebody may have agreed to any price
  const request = Queue.findOne(_id)
  if (!request) return
  const about = { ...request.data, ...(cuzkId && { orv_type_id: cuzkId }) }
  const bought = isApproved ? undefined : boughtToday(about)
  // a sheet may have been asked for by its number and by its id
  const twin = isApproved ? undefined : (request.automatic_approvement && bought) || onItsWay(about, _id)
  if (twin) {
    tell(request, CuzkMessageLevel.INFORMATION, t('cadastre.requests.twin', { name: twin.data.nazev ?? '' }))
    if (request.automatic_approvement) asUser(payerOf(request), () => agreeTo(twin, !!request.check_changes))
    // whoever looks at the parcel finds the one that counts
    const kind = request.data.orv_type as ExtractKind
    for (const parcel of PlatUserData.find({ [`${kind}_queue_ids`]: _id }).fetch())
      PlatUserData.addRequest(parcel._id, kind, twin._id)
    return Queue.cancelItem(_id)
  }
  const isDearer = price > (request.data.cena ?? price)
  Queue.update(_id, {
    $set: {
      report_id: reportId,
      prepared_by: payer,
      'data.cena': price,
      'data.orv_type_id': about.orv_type_id,
      ...(bought && { same_bought: bought.last_update }),
    },
  })
  Queue.updateState([request], isApproved && !isDearer ? APPROVED : WAITING_FOR_APPROVED)
}

function accountOf({ company_id }: QueuedItem, payer: string): OfficeAccount {
  if (!mayPay(payer, company_id)) throw new Failure(403, 'cadastre.requests.payerLeft')
  return accountOfCaller()
}

function reasonOf(fault: unknown, payer: string): string {
  if (!(fault instanceof Failure)) return t('cadastre.requests.noAnswer')
  return t(fault.reason, { name: Users.findOne(payer)?.profile?.name ?? '' })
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
