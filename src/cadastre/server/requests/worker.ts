import { Users } from '../../../accounts/data/users.ts'
import { addDays } from '../../../core/data/dates.ts'
import { Failure, t } from '../../../platform/data.ts'
import { asUser, atStart, readInTurns, schedule, transact, whenFree } from '../../../platform/server.ts'
import { type ExtractKind, PlatUserData } from '../../data/platUserData.ts'
import { Queue, type QueuedItem } from '../../data/queue.ts'
import { CuzkMessageLevel, QueueState } from '../../data/tables/queueStates.ts'
import { deliver } from './delivery.ts'
import { theOffice } from './connection.ts'
import { LATER, MAY_NOT_BUY, type OfficeAccount, type Prepared, type Wanted, WRONG_ACCOUNT } from './office.ts'
import { agreeTo, boughtToday, mayBeTheSame, onItsWay } from './orders.ts'
import { accountOfCaller, belongsTo, mayPay } from './payers.ts'

/** Farms whose requests are carried on at the same time, each with one: an office that hangs for one holds up no other. */
const AT_ONCE = 20
const { READY, PROCESSING, WAITING_FOR_APPROVED, APPROVED, PROCESSING_APPROVED, CANCEL } = QueueState

const atWork = { state: { $in: [READY, PROCESSING, APPROVED, PROCESSING_APPROVED] } }

const farmOf = ({ company_id, user_id }: Pick<QueuedItem, 'company_id' | 'user_id'>): string => company_id || user_id

/** Requests that wait for the server. They are not read anew after each one, since an order may bring thousands. */
const waiting = new Map<string, Pick<QueuedItem, '_id' | 'company_id' | 'user_id' | 'created'>>()
for (const hooks of [Queue.after.insert, Queue.after.update])
  hooks.push(({ _id, company_id, user_id, created, state }) => {
    if (atWork.state.$in.some(each => each === state)) waiting.set(_id, { _id, company_id, user_id, created })
  })

/** What is being worked on, by the farm that it is for. */
const working = new Map<string, string>()
/** Requests that the office didn't answer; they are carried on a minute later. */
const resting = new Set<string>()
/** When each farm had its last turn, counted in turns. */
const turns = new Map<string, number>()
let turn = 0

/**
 * Carries on every request that waits for the server. One that was being processed when the server ended, or the line
 * broke, goes on from where it was: an approved report is fetched again by its number, never ordered anew.
 */
export function workOnRequests(): void {
  Queue.updateState(Queue.findAllForAutomaticApprovement().fetch(), APPROVED)
  for (const request of nextRequests(AT_ONCE - working.size)) {
    const farm = farmOf(request)
    working.set(farm, request._id)
    turns.set(farm, ++turn)
    asUser(payerOf(request), () => carryOn(request))
      .catch((fault: unknown) => {
        resting.add(request._id)
        console.error(fault)
      })
      .finally(async () => {
        working.delete(farm)
        await whenFree()
        workOnRequests()
      })
      .catch(console.error)
  }
}

/** The oldest of each farm. Whoever waits longest for a turn is first, however much others have ordered. */
function nextRequests(free: number): QueuedItem[] {
  if (free < 1) return []
  const begun = Queue.find({ state: PROCESSING_APPROVED }).frozen()
  const next = new Map<string, QueuedItem>()
  for (const { _id, ...listed } of [...waiting.values()].sort((one, other) => +one.created - +other.created)) {
    const farm = farmOf(listed)
    if (working.has(farm) || next.has(farm) || resting.has(_id)) continue
    const request = Queue.findOne({ _id, ...atWork })
    if (!request) {
      waiting.delete(_id)
      continue
    }
    const before =
      request.state === APPROVED &&
      begun.find(other => farmOf(other) === farm && mayBeTheSame(request.data, other.data))
    if (before) {
      const name = before.data.nazev ?? ''
      tell(request, CuzkMessageLevel.INFORMATION, t('cadastre.requests.afterAnother', { name }))
    } else next.set(farm, request)
  }
  const lastTurn = (request: QueuedItem) => turns.get(farmOf(request)) ?? 0
  return [...next.values()].sort((one, other) => lastTurn(one) - lastTurn(other)).slice(0, free)
}

/** Whoever has agreed to the price; until then, whoever asks. */
const payerOf = ({ approved_by_id: payer, user_id }: QueuedItem): string => payer || user_id

async function carryOn(request: QueuedItem): Promise<void> {
  const isBegun = request.state === PROCESSING_APPROVED
  const isApproved = isBegun || request.state === APPROVED
  Queue.updateState([request], isApproved ? PROCESSING_APPROVED : PROCESSING)
  const payer = payerOf(request)
  const isCharged = isBegun && typeof request.charged_to === 'string'
  let isPrepared = isCharged
  try {
    const account = accountOf(request, payer, isCharged)
    const { username = '' } = account
    const { prepared_by = request.user_id, prepared_with = username } = request
    isPrepared ||= isApproved && prepared_by === payer && prepared_with === username
    if (isPrepared) {
      const delivered = await fetchPaid(request, account, isCharged)
      return transact(() => {
        deliver(request, delivered)
        endTwins(request._id)
      })
    }
    // a report belongs to the account that it was prepared with
    const name = `${request._id} ${payer} ${username}`
    const prepared = await theOffice().prepare(account, request.resolver_settings as Wanted, name)
    transact(() => keepPrepared(request._id, { prepared_by: payer, prepared_with: username }, prepared, isApproved))
  } catch (fault) {
    const isTooOld = !isApproved && request.created < addDays(new Date(), -1)
    const isLast = isTooOld || (fault instanceof Failure && isLastWord(fault, isApproved, isPrepared, isCharged))
    if (!(fault instanceof Failure)) console.error(`Request ${request._id} to the cadastral office:`, fault)
    const reason = reasonOf(fault, payer)
    const isAccount = fault instanceof Failure && fault.error === WRONG_ACCOUNT
    const advice = isAccount ? ` ${t(isLast ? 'cadastre.requests.orderAgain' : 'cadastre.requests.goesOn')}` : ''
    tell(request, isLast ? CuzkMessageLevel.ERROR : CuzkMessageLevel.WARNING, reason + advice)
    if (isLast) Queue.setErrorItem(request._id)
    else resting.add(request._id)
  }
}

/** Remembers who pays before the office is asked: its answer may be lost, and the charge stands. */
async function fetchPaid({ _id, report_id, charged_to }: QueuedItem, account: OfficeAccount, isCharged: boolean) {
  const office = theOffice()
  const { username = '' } = account
  if (!isCharged) Queue.update(_id, { $set: { charged_to: username } })
  try {
    return await office.fetch(account, report_id)
  } catch (fault) {
    if (!(fault instanceof Failure)) throw fault
    // whoever isn't let in pays nothing
    if (!isCharged && fault.error === WRONG_ACCOUNT) Queue.update(_id, { $unset: { charged_to: true } })
    // the office may know the same account by a new name, and then it hands the report over
    if (isCharged && fault.error === 404 && charged_to !== username)
      throw new Failure(WRONG_ACCOUNT, t('cadastre.requests.otherAccount', { user: charged_to }))
    throw fault
  }
}

/**
 * A report that may have been charged is asked for until it comes: only when the office has it no more, or its payer has
 * left the farm, there is nothing to wait for.
 */
function isLastWord({ error }: Failure, isApproved: boolean, isPrepared: boolean, isCharged: boolean): boolean {
  if (isPrepared) return error === 404 || error === 403 || (error === MAY_NOT_BUY && !isCharged)
  return error !== LATER && !(isApproved && error === WRONG_ACCOUNT)
}

/** Whoever looks at the parcels of a request finds the one that counts. */
function endAsTwin(request: QueuedItem, twin: QueuedItem): void {
  tell(request, CuzkMessageLevel.INFORMATION, t('cadastre.requests.twin', { name: twin.data.nazev ?? '' }))
  const kind = request.data.orv_type as ExtractKind
  for (const parcel of PlatUserData.find({ [`${kind}_queue_ids`]: request._id }).fetch())
    PlatUserData.addRequest(parcel._id, kind, twin._id)
  Queue.cancelItem(request._id)
}

/** Only the sheet itself says that what was asked for by its number and by an id is the same. */
function endTwins(_id: string): void {
  const bought = Queue.findOne(_id)
  if (!bought) return
  for (let twin = onItsWay(bought.data, _id); twin; twin = onItsWay(bought.data, _id)) endAsTwin(twin, bought)
}

function keepPrepared(
  _id: string,
  owner: Pick<QueuedItem, 'prepared_by' | 'prepared_with'>,
  { reportId, price, cuzkId }: Prepared,
  isApproved: boolean,
) {
  // while the office prepared it, somebody may have agreed to any price
  const request = Queue.findOne(_id)
  if (!request || request.state === CANCEL) return
  const about = { ...request.data, ...(cuzkId && { orv_type_id: cuzkId }) }
  const bought = isApproved ? undefined : boughtToday(about)
  // a sheet may have been asked for by its number and by its id
  const twin = isApproved ? undefined : (request.automatic_approvement && bought) || onItsWay(about, _id)
  if (twin) {
    if (request.automatic_approvement) asUser(payerOf(request), () => agreeTo(twin, !!request.check_changes))
    return endAsTwin(request, twin)
  }
  const isDearer = price > (request.data.cena ?? price)
  Queue.update(_id, {
    $set: {
      report_id: reportId,
      ...owner,
      'data.cena': price,
      'data.orv_type_id': about.orv_type_id,
      ...(bought && { same_bought: bought.last_update }),
    },
    $unset: { charged_to: true },
  })
  Queue.updateState([request], isApproved && !isDearer ? APPROVED : WAITING_FOR_APPROVED)
}

/** Whoever loses the right to pay afterwards still fetches what may have been charged to him. */
function accountOf({ company_id }: QueuedItem, payer: string, isCharged: boolean): OfficeAccount {
  if (!(isCharged ? belongsTo : mayPay)(payer, company_id)) throw new Failure(403, 'cadastre.requests.payerLeft')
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

async function again(): Promise<void> {
  resting.clear()
  const fields = { company_id: 1, user_id: 1, created: 1 } as const
  for await (const request of readInTurns(Queue.find(atWork, { fields }))) waiting.set(request._id, request)
  workOnRequests()
}
atStart(again)
schedule('* * * * *', again)
