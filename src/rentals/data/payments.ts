import { type Day, dayOf } from '../../core/data/dates.ts'
import { PaginationSchema } from '../../core/data/schemas/defs.ts'
import {
  as,
  collection,
  type DocumentOf,
  flag,
  free,
  list,
  method,
  number,
  publication,
  record,
  text,
} from '../../platform/data.ts'
import { isVariableSymbol, readBankAccount } from './bankAccount.ts'
import type { Doubt } from './dues.ts'
import { plainAccount } from './samePerson.ts'
import type { Rental } from './rentals.ts'
import { dayOfLease } from './schemas/days.ts'
import { PaymentsSchema } from './schemas/payments.ts'

/** What leases cost: each payment with its day, and when it was paid. Only the server writes it. */
export const Payments = Object.assign(
  collection('Orvana.RentalsPayments', PaymentsSchema, {
    grows: true,
    indexes: ['company_id,payment_date', 'rental_id', 'user_id'],
  }),
  {
    PAYMENTS_COLLECTION: 'Orvana.RentalsPayments',
    isPaymentPaid: ({ paid }: { paid?: Date | null | undefined }): boolean => !!paid,
  },
)
export type Payment = DocumentOf<typeof Payments>

type Payee = Pick<Rental, '_id' | 'contract_number' | 'lenders' | 'bank_account_number' | 'variable_symbol'>
export type ListedPayment = Payment & {
  rental?: Payee | undefined
  /** A bank was told to pay it, and the lease no longer owes it. */
  isGone?: boolean | undefined
  /** It is due, but nobody who may edit has opened its month yet, so it stands in no list of its lease. */
  isPlanned?: boolean | undefined
  /** Kč that it is more than the instalment costs now. */
  over?: number | undefined
}

/** Rent of which only people know whether it is owed. */
export interface OfferedPayment {
  rental: Payee
  term_id: string
  period: string
  payment_date: Date
  price: number
  doubt: Doubt
  /** Kč that were paid for the same time under other terms. */
  covered: number
  /** Of months that are over: the first that costs more than was paid, and how many they are. */
  since?: Date
  months?: number
}

/** Kč that are still open after a part of an offer was paid. */
export const restOfOffer = ({ price, covered }: OfferedPayment): number =>
  covered && price - covered >= 1 ? Math.round((price - covered) * 100) / 100 : 0

/** The day on which a payment was made, which may be long before somebody wrote it down. */
export const dayPaid = ({ paid, paid_on }: Pick<Payment, 'paid' | 'paid_on'>): Date | null => paid_on ?? paid

/** The day on which payments were probably made: when they were due, or when a bank was told of them after that. */
export function probablyPaid(payments: readonly Pick<Payment, 'payment_date' | 'ordered'>[], today: Day): Day {
  const days = payments.flatMap(({ payment_date, ordered }) => [dayOf(payment_date), dayOf(ordered)])
  const last = days.sort().at(-1)
  return last && last < today ? last : today
}

/** What is missing in some months of rents that were paid in part. Offers reach to this day, also when those are over. */
export const restOfMonths = (offers: readonly OfferedPayment[], { start_date, end_date }: Range): number =>
  offers
    .filter(({ payment_date, doubt }) => doubt === 'covered' && payment_date >= start_date && payment_date <= end_date)
    .reduce((sum, offer) => sum + restOfOffer(offer), 0)

/** What a lease owes next, for whoever makes a payment by hand. */
export interface NextPayment extends Pick<OfferedPayment, 'term_id' | 'period' | 'payment_date' | 'price'> {
  isMade: boolean
  /** It is what is left of rent that was paid in part. */
  isRest?: boolean
}

/** Whether the lease names another account than a bank was told: nobody knows to whom a repeated order should go. */
export const hasNewPayee = ({ ordered, payee, rental }: ListedPayment): boolean =>
  !!ordered && !!payee && !!rental && payee !== plainAccount(rental)

/** Why a payment can't stand in a file for the bank; nothing when it can. */
export function whyNotOrdered(price: number, rental: Payee | undefined): string | undefined {
  if (!(price > 0)) return 'rentals.abo.noPrice'
  if (!rental?.bank_account_number) return 'rentals.abo.noPayee'
  if (!readBankAccount(rental.bank_account_number)) return 'rentals.abo.badPayee'
  return isVariableSymbol(rental.variable_symbol) ? undefined : 'rentals.abo.badSymbol'
}

const Range = record({ start_date: dayOfLease(), end_date: dayOfLease() }).period('start_date', 'end_date')
export type Range = ReturnType<typeof Range.clean>

const One = record({ _id: text() })
/** The day of a payment that was made before somebody writes it down; without one it is this day. */
const PaidOn = { paid_on: dayOfLease().optional() }
const seeing = { may: 'real_estates.view', on: 'server' } as const
/** Each lease is reckoned through from its beginning. */
const reckoning = { ...seeing, on: 'reader' } as const
const editing = { may: 'real_estate.edit', on: 'server' } as const

/** A year or month of a term. */
const Claimed = { term_id: text().max(50), period: text().max(10) }

export const PaymentsApi = {
  PUB: {
    /** The payment and the lease that were changed last, and of them only when: whoever lists payments lists them anew. */
    LATEST: publication('Orvana_Rentals_LatestPayment', { may: 'real_estates.view' }),
  },
  pay: method('Orvana_Rentals_Pay', { args: [One.extend(PaidOn)], ...editing }),
  /** Takes back that a payment was made; false when nobody owes it any more, so that it is gone. */
  unpay: method('Orvana_Rentals_Unpay', { args: [One], ...editing, gives: as<boolean>() }),
  /** Marks those of the payments as made that a bank was told to pay and nobody has marked yet, and names them. */
  payOrdered: method('Orvana_Rentals_PayOrdered', {
    args: [record({ ids: list(text()).max(20_000), ...PaidOn })],
    ...editing,
    gives: as<string[]>(),
  }),
  getPaymentsHistory: method('Orvana_Rentals_GetPaymentsHistory', {
    args: [PaginationSchema.extend({ rentalId: text() })],
    clean: true,
    ...seeing,
    gives: as<{ items: ListedPayment[]; totalItems: number }>(),
  }),
  /** The latest first day comes first. */
  getAllPayments: method('Orvana_Rentals_GetAllPayments', {
    args: [Range],
    ...reckoning,
    gives: as<ListedPayment[]>(),
  }),
  /**
   * What leases may owe up to the end of the range, or to this day if that is later. Of rent that was due long before its
   * lease was entered only what falls into the range.
   */
  getOfferedPayments: method('Orvana_Rentals_GetOfferedPayments', {
    args: [Range],
    ...reckoning,
    gives: as<OfferedPayment[]>(),
  }),
  /** An offer that nobody owes; it doesn't come back. */
  dismissOffer: method('Orvana_Rentals_DismissOffer', {
    args: [record({ rental_id: text(), ...Claimed })],
    ...editing,
  }),
  /** What is left of rents that were paid in part, and what each term of a lease owes next. */
  getNextPayments: method('Orvana_Rentals_GetNextPayments', {
    args: [record({ rental_id: text() })],
    ...reckoning,
    gives: as<NextPayment[]>(),
  }),
  /** What was due before a day and hasn't been paid or ordered, whether or not anybody has made a payment of it. */
  getOverdue: method('Orvana_Rentals_GetOverdue', {
    args: [record({ before: dayOfLease() })],
    ...reckoning,
    gives: as<{ price: number; since: Date } | undefined>(),
  }),
  /**
   * Of a term's year or month, or of whatever it fits. A second one for the same needs `again`, and one that was paid
   * already the day. Gives the day on which rent
   * was or will be due that a typed sum stands for.
   */
  generatePayment: method('Orvana_Rentals_GeneratePayment', {
    args: [
      record({
        price: number().min(0.01).max(1e10),
        payment_date: dayOfLease(),
        rental_id: text(),
        term_id: Claimed.term_id.optional(),
        period: Claimed.period.optional(),
        again: flag().optional(),
        ...PaidOn,
      }),
    ],
    ...editing,
    gives: as<Date | undefined>(),
  }),
  generateAllPayments: method('Orvana_Rentals_GenerateAllPayments', { args: [Range], ...editing }),
  /** The farm's account that the money comes from; nothing while it has no valid one. */
  getPayer: method('Orvana_Rentals_GetPayer', { args: [], ...seeing, gives: as<string | undefined>() }),
  /** Gives the file for the bank, or "" when there is nothing to pay. What was ordered already, by anybody, needs `again`. */
  generateAbo: method('Orvana_Rentals_GenerateAbo', {
    args: [record({ _id: text(), today: dayOfLease(), again: flag().optional() })],
    ...seeing,
    gives: as<string>(),
  }),
  /** The same for all that is due in the range; its payments stay out of the next one. */
  generateAboForAllPayments: method('Orvana_Rentals_GenerateAboForAllPayments', {
    args: [Range.extend({ today: dayOfLease() })],
    ...seeing,
    gives: as<string>(),
  }),
  /** A file that was made before, without what has been paid since or would go to another account now. */
  repeatAbo: method('Orvana_Rentals_RepeatAbo', {
    args: [record({ ordered: dayOfLease(), today: dayOfLease() })],
    ...reckoning,
    gives: as<string>(),
  }),
  deletePayment: method('Orvana_Rentals_DeletePayment', {
    // callers send the payment as it was listed
    args: [free<{ _id: string }>()],
    ...editing,
  }),
}

/** More than a year of payments isn't made at once: whoever picks the wrong year would have to remove them again. */
export const isOverAYear = ({ start_date, end_date }: Range): boolean => {
  const [from, to] = [dayOf(start_date), dayOf(end_date)]
  return to >= `${Number(from.slice(0, 4)) + 1}${from.slice(4)}`
}
