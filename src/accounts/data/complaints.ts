/*
 * Keeps the complaints about devices and declares the calls by which sales staff work with them.
 * Five changing methods share one set of options, so they take the same argument and obey the same
 * permission, while two reading methods declare what they answer. All of them run on the server. A
 * move of goods is tied to a complaint through the small copy that the helper takes of it.
 */
import { as, collection, type Doc, type DocumentOf, flag, method, publication, record } from '../../platform/data.ts'
import { forSales, type ProductMoves } from './productMoves.ts'
import { ComplaintCallSchema, ComplaintSchema, PreviewSchema } from './schemas/complaints.ts'

/** Faulty devices on their way from the customer to the service and back. */
export const Complaints = collection('Orvana.Complaints', ComplaintSchema, { indexes: ['state'] })

export type Complaint = DocumentOf<typeof Complaints>
export type ComplaintCall = Doc<typeof ComplaintCallSchema>

/**
 * A new state that still needs work has to be added to getActiveStates as well, for the list there
 * is written by hand.
 */
const STATE = { SALESMAN: 'salesman', SERVICE: 'service', DISPATCHED: 'dispatched', DONE: 'done' } as const

export const ComplaintsHelpers = {
  STATE,
  // spelt so by all who use it
  RETRUN_TYPE: { SALESMAN: 'salesman', PICK_UP: 'pickUp', SHIPPING: 'shipping' },

  // Everything but DONE.
  getActiveStates: (): string[] => [STATE.SALESMAN, STATE.SERVICE, STATE.DISPATCHED],

  // Copies four fields and renames `_id` to `product_move_id`, so that the result can't be
  // mistaken for a record with an id of its own.
  getProductMoveDetails: ({ _id, from_user_id, to_user_id, issue_date }: DocumentOf<typeof ProductMoves>) => ({
    product_move_id: _id,
    from_user_id,
    to_user_id,
    issue_date,
  }),
} as const

/**
 * Spreading forSales brings both `may` and `refused`: a signed-in caller outside sales gets
 * undefined, one who isn't signed in gets an error.
 */
const changes = { args: [ComplaintCallSchema], ...forSales, on: 'server' } as const

export const ComplaintsApi = {
  PUB: { ACTIVE_ALL: publication('COMPLAINTS_ACTIVE_ALL', { may: forSales.may }) },

  createOrUpdateComplaints: method('Orvana_Admin_Complaints_Submit', changes),
  changeItems: method('Orvana_Admin_Complaints_ChangeItems', changes),
  updateStateComplaint: method('Orvana_Admin_Complaints_AppendInternalProductMove', changes),
  // clients call it by this name
  dispatchComplaint: method('Orvana_Admin_Complaints_DispatchCompaint', changes),
  returnComplaint: method('Orvana_Admin_Complaints_ReturnComplaint', changes),

  getEmailPreview: method('Orvana_Admin_Complaints_EmailPreview', {
    args: [PreviewSchema],
    ...forSales,
    on: 'server',
    gives: as<{ emailBody: string; subject: string } | undefined>(),
  }),

  getComplaints: method('Orvana_Admin_Complaints_GetComplaints', {
    args: [record({ done: flag().optional() })],
    ...forSales,
    on: 'server',
    gives: as<Complaint[] | undefined>(),
  }),
}
