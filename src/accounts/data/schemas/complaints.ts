/*
 * Describes complaints about devices in three forms built from one set of fields: the stored
 * record, what the changing methods accept, and what a preview accepts. The dispatch details
 * belong to the last two only, so they are no part of the stored complaint's schema. Hand-overs
 * have a schema of their own that shares just the device entries.
 */
import { BaseSchema, SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { anything, date, list, record, text } from '../../../platform/data.ts'

/**
 * Used by complaints and hand-overs alike, so a changed limit reaches both. An entry with neither
 * code nor note passes.
 */
const DeviceSchema = record({ code: text().max(100).optional(), note: text().max(2000).optional() })

/**
 * A field added here is stored and is also accepted from callers, as both schemas extend this one.
 * Every field is optional, so readers must cope with a complaint that has no state, company or
 * items.
 */
const ComplaintFields = record({
  complaint_date: date().optional(),
  complaint_id: text().optional(),
  state: text().optional().label('Stav'),
  complaint_reason: text().max(10_000).optional(),
  company: record({
    id: text().optional(),
    name: text().optional(),
    street: text().optional(),
    city: text().optional(),
    zip: text().optional(),
    vat: text().optional(),
  })
    .optional()
    .label('Společnost'),
  issue_date: date().optional().label('Datum presunu'),
  from_user_id: text().optional().label('Reklamoval'),
  to_user_id: text().optional().label('Převzal'),
  items: list(DeviceSchema).max(1000).optional().label('Položky'),
  initial_items: list(DeviceSchema).optional(),
  product_moves: list(
    record({
      product_move_id: text().optional(),
      from_user_id: text().optional(),
      to_user_id: text().optional(),
      issue_date: date().optional(),
    }),
  ).optional(),
  note: text().max(10_000).optional(),
})

/**
 * Base fields are taken as they stand here, while the call schema takes them through partial().
 */
export const ComplaintSchema = ComplaintFields.extend(SchemaDefs.base())

/** How a mended device gets back to its owner, and what he is told of it. */
const DispatchSchema = record({
  returnType: text().max(50).optional(),
  messageToCustomer: text().max(10_000).optional(),
  expectedDeliveryDate: date().optional(),
  carrier: text().max(500).optional(),
  pickUpInfo: text().max(2000).optional(),
  salesmanId: text().optional(),
})

/** What the five methods that change complaints take. */
export const ComplaintCallSchema = ComplaintFields.extend(BaseSchema.partial())
  .extend(DispatchSchema)
  .extend({ to_signature_img_data: text().max(2_000_000).optional() })

/**
 * The type names only from_user_id of the nested complaint.
 */
export const PreviewSchema = DispatchSchema.extend({ complaint: anything<{ from_user_id?: string }>().optional() })

/** A hand-over of devices between two people. */
export const ProductMoveSchema = record({
  _id: text().optional(),
  created: date(),
  user_id: text().optional(),
  issue_date: date().optional(),
  type: text(),
  from_user_id: text().optional(),
  to_user_id: text().optional(),
  items: list(DeviceSchema).optional(),
  items_replaced_by: list(DeviceSchema).optional(),
  complaint_text: text().optional(),
  to_signature_img_data: text().optional(),
})
