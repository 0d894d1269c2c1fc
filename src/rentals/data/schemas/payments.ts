import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { date, flag, list, number, record, text } from '../../../platform/data.ts'
import { RentalLenderSchema } from './rentals.ts'

const { archived: _, ...base } = SchemaDefs.base()

export const PaymentsSchema = record({
  ...base,
  rental_id: text(),
  /**
   * The term it was made for, and which of its years or months: "2026", "2026-09". Each is paid once. Rent that somebody
   * has typed without a term has only its year.
   */
  term_id: text().max(50).optional(),
  period: text().max(10).optional(),
  /** Kč. */
  price: number().min(0).max(1e10).label('rentals.payment.price'),
  /** What it adds to years or months that had been paid before their price was raised. */
  supplements: list(record({ period: text().max(10), price: number() }))
    .max(1000)
    .optional(),
  /** Somebody has typed it: it doesn't follow the lease. */
  by_hand: flag().optional(),
  /** When somebody said that it was paid, and the day on which it was by their word. */
  paid: date().default(null).label('rentals.payment.paid'),
  paid_on: date().optional(),
  payment_date: date().default(null).label('rentals.payment.date'),
  /** When it went into a file for the bank. */
  ordered: date().optional(),
  /** The account that the bank was told to pay it to. */
  payee: text().max(200).optional(),
  /**
   * Whom it went to, by the lease as it was when a bank was told to pay it, or else when somebody said that it was paid: the
   * lease may have another owner since.
   */
  paid_to: record({
    lenders: list(RentalLenderSchema.pick('type', 'name', 'company_name')).max(200),
    bank_account_number: text().max(50).optional(),
    variable_symbol: text().max(50).optional(),
  }).optional(),
  /** It was offered for this reason, and somebody has said that it isn't owed. */
  dismissed: text().max(20).optional(),
  /** Kč of its instalment that had been paid for the same time when that was said, or when the rest was added. */
  covered: number().min(0).optional(),
  /** An offer was accepted at its whole price: the `covered` Kč were paid beside it. */
  is_whole: flag().optional(),
  /** Kept when somebody removes it, so that it isn't made again. */
  deleted: date().optional(),
})
