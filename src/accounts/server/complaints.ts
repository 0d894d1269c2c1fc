/*
 * Answers the calls that lead a complaint from the salesman through the service back to the
 * customer, and refuses a step that its state does not allow. Each hand-over is stored as a
 * product move and noted on the complaint as well, where the last note tells who holds the
 * devices. Records change inside a transaction, and a mail goes out only after it, so a failed
 * mail leaves them written.
 */
import { currentCaller, type DocumentOf, Failure } from '../../platform/data.ts'
import { answer, publish, transact, settings } from '../../platform/server.ts'
import { type Complaint, type ComplaintCall, Complaints, ComplaintsApi, ComplaintsHelpers } from '../data/complaints.ts'
import { ProductMoves, ProductMovesApi, ProductMovesHelpers } from '../data/productMoves.ts'
import { getUserEmail } from '../data/userNames.ts'
import { type ComplaintMail, ComplaintPostman } from './complaintMails.ts'
import { ComplaintNumbers } from './complaintNumbers.ts'

const { STATE, RETRUN_TYPE } = ComplaintsHelpers
const { COMPLAINT, COMPLAINT_INTERNAL, COMPLAINT_RETRUN } = ProductMovesHelpers.PRODUCT_MOVE_TYPES

export const userIsService = (userId: string | undefined): boolean =>
  userId !== undefined && settings.serviceStaff.includes(userId)

/**
 * Whoever is not listed as service staff counts as a salesman here, also when no user is given.
 */
export const getInitialState = (userId: string | undefined): string =>
  userIsService(userId) ? STATE.SERVICE : STATE.SALESMAN

type Move = Omit<DocumentOf<typeof ProductMoves>, '_id' | 'created' | 'user_id'>

/**
 * The time and the user are set last and come from the server, so a submitted move cannot bring
 * its own.
 */
const storeMove = (move: Move): string =>
  ProductMoves.insert({
    ...ProductMovesHelpers.checkProductMoveItems({ ...move }),
    created: new Date(),
    user_id: currentCaller().userId,
  })

/** Records a hand-over of the complaint's devices. */
function appendProductMove(complaintId: string, move: Move): void {
  // The move is read back after the insert, so the note on the complaint is made from the stored
  // record. Callers run this within transact, to keep the move, the note and the new state
  // together.
  const recorded = ProductMoves.findOne(storeMove(move))!
  Complaints.update(complaintId, { $push: { product_moves: ComplaintsHelpers.getProductMoveDetails(recorded) } })
}

/**
 * Without a state the complaint is accepted in any, as for a change of items. With one, a
 * complaint that has moved on meanwhile is refused before anything is written.
 */
function complaintIn(id: string | undefined, state?: string, reason?: string): Complaint {
  const complaint = Complaints.findOne(id)
  if (!complaint) throw new Failure(404, 'accounts.complaints.notFound')
  if (state && complaint.state !== state) throw new Failure('unableToMove', reason)
  return complaint
}

/**
 * The receiver of the latest move, or undefined where none is recorded. After customer to salesman
 * and salesman to service, it is the service.
 */
const lastHolder = ({ product_moves = [] }: Complaint) => product_moves.at(-1)?.to_user_id

/** What was written stands by now, so whoever is told of a failure must not repeat it. */
async function tell(customer: string | undefined, mail: Omit<ComplaintMail, 'email'>): Promise<void> {
  try {
    await ComplaintPostman.email({ ...mail, email: getUserEmail(customer) })
  } catch (failure) {
    // The cause is logged here, since the caller only gets the general reason.
    console.error('A mail about a complaint:', failure)
    throw new Failure('notMailed', 'accounts.complaints.notMailed')
  }
}

answer(ProductMovesApi.submit, storeMove)

answer(ComplaintsApi.createOrUpdateComplaints, async given => {
  if (given._id) return
  const { from_user_id, to_user_id, items, complaint_date: issue_date, complaint_reason: complaint_text } = given
  // The serial number is drawn in the same transaction as the insert that uses it. Only the
  // finished number comes out, for the mail.
  const complaint_id = transact(() => {
    const number = ComplaintNumbers.getComplaintNumber()
    const { userId, user } = currentCaller()
    const id = Complaints.insert({
      ...complaintOf(given),
      complaint_id: number,
      state: getInitialState(to_user_id),
      user_id: userId!,
      company_id: user?.companyId,
      created: new Date(),
    })
    // This first move makes the receiver the holder, from whom lastHolder goes on.
    appendProductMove(id, { type: COMPLAINT, issue_date, from_user_id, to_user_id, items, complaint_text })
    return number
  })
  await tell(from_user_id, { emailType: 'receivedComplaint', complaint_id, items })
})

/** The members of a call that a new complaint keeps. */
function complaintOf({ complaint_date, complaint_reason, company, from_user_id, to_user_id, ...rest }: ComplaintCall) {
  // Members are picked by name, so whatever else a call carries, such as its _id, does not reach
  // the stored complaint.
  const { items, issue_date, note } = rest
  return { complaint_date, complaint_reason, company, from_user_id, to_user_id, items, issue_date, note }
}

answer(ComplaintsApi.changeItems, ({ _id, items = [] }) =>
  transact(() => {
    const complaint = complaintIn(_id)
    Complaints.update(complaint._id, { $set: { initial_items: complaint.items, items } })
  }),
)

answer(ComplaintsApi.updateStateComplaint, ({ _id, issue_date, from_user_id, to_user_id }) =>
  transact(() => {
    const { _id: id, items } = complaintIn(_id, STATE.SALESMAN, 'Tato reklamace prave nejde predat')
    appendProductMove(id, { type: COMPLAINT_INTERNAL, issue_date, from_user_id, to_user_id, items })
    // A move to another salesman leaves the state as it is, so the complaint can be handed on
    // again. Once the service has it, this call is refused.
    if (userIsService(to_user_id)) Complaints.update(id, { $set: { state: STATE.SERVICE } })
  }),
)

answer(ComplaintsApi.dispatchComplaint, async given => {
  const { returnType, salesmanId, messageToCustomer, expectedDeliveryDate, carrier, pickUpInfo } = given
  const complaint = transact(() => {
    const found = complaintIn(given._id, STATE.SERVICE, 'Tato reklamace musi byt nejdriv v servisu, aby sla vratit.')
    const move = { issue_date: new Date(), from_user_id: lastHolder(found), items: found.items }
    // Shipping goes straight to the customer, and a salesman becomes the next holder. A pick-up
    // records no move yet: the devices stay with the last holder until returnComplaint.
    if (returnType === RETRUN_TYPE.SHIPPING)
      appendProductMove(found._id, { ...move, type: COMPLAINT_RETRUN, to_user_id: found.from_user_id })
    else if (returnType === RETRUN_TYPE.SALESMAN)
      appendProductMove(found._id, { ...move, type: COMPLAINT_INTERNAL, to_user_id: salesmanId })
    else if (returnType !== RETRUN_TYPE.PICK_UP) return undefined
    // A shipped complaint ends here. The other two wait as dispatched for returnComplaint, which
    // records the hand-over to the customer.
    const state = returnType === RETRUN_TYPE.SHIPPING ? STATE.DONE : STATE.DISPATCHED
    Complaints.update(found._id, { $set: { state } })
    return found
  })
  // An unknown return type has changed nothing, so there is nothing to tell the customer.
  if (!complaint) return
  await tell(complaint.from_user_id, {
    emailType: returnType!,
    complaint_id: complaint.complaint_id ?? '',
    items: complaint.items,
    messageToCustomer,
    expectedDeliveryDate,
    carrier,
    pickUpInfo,
    ...(returnType === RETRUN_TYPE.SALESMAN && { salesmanEmail: getUserEmail(salesmanId) }),
  })
})

answer(ComplaintsApi.returnComplaint, ({ _id, issue_date, to_user_id, to_signature_img_data }) =>
  transact(() => {
    const complaint = complaintIn(_id, STATE.DISPATCHED, 'Tato reklamace prave nejde predat')
    const { items } = complaint
    // After a dispatch by salesman this is that salesman, after a pick-up still the holder from
    // before the dispatch.
    const from_user_id = lastHolder(complaint)
    const move = { type: COMPLAINT_RETRUN, issue_date, from_user_id, to_user_id, items, to_signature_img_data }
    appendProductMove(complaint._id, move)
    Complaints.update(complaint._id, { $set: { state: STATE.DONE } })
  }),
)

answer(ComplaintsApi.getEmailPreview, ({ returnType, complaint, salesmanId, ...said }) => {
  // The complaint comes from the caller as it stands in his form, so the sender and the items are
  // checked for their kind before use.
  const { from_user_id, items } = (complaint ?? {}) as { from_user_id?: string; items?: { code?: string }[] }
  return ComplaintPostman.email({
    ...said,
    preview: true,
    emailType: returnType ?? 'receivedComplaint',
    email: getUserEmail(typeof from_user_id === 'string' ? from_user_id : undefined),
    salesmanEmail: getUserEmail(salesmanId),
    items: Array.isArray(items) ? items : [],
    complaint_id: '<číslo reklamace>',
  })
})

// With done set the list holds finished complaints beside the open ones, not those alone.
answer(ComplaintsApi.getComplaints, ({ done }) =>
  Complaints.find(done ? {} : { state: { $ne: STATE.DONE } }, { sort: { created: -1 } }).fetch(),
)

publish(
  ComplaintsApi.PUB.ACTIVE_ALL,
  () => Complaints.find({ state: { $in: ComplaintsHelpers.getActiveStates() } }),
  'as asked',
)
