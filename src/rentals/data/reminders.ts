import { type Day, dayOf, utcMidnight } from '../../core/data/dates.ts'
import { crowns, formatDate } from '../../core/data/formatting.ts'
import type { ReminderEvent } from '../../notes/data/reminders.ts'
import { as, list, method, record, t, text, textTable, whole } from '../../platform/data.ts'
import { duesOf } from './dues.ts'
import { type Rental, Rentals } from './rentals.ts'
import { dueBetween } from './terms.ts'

/** A day of a lease, and how often it comes again. */
export interface DayToKnow {
  date: Date
  repetition: ReminderEvent['repetition']
}
const once = (date: Date | null | undefined): DayToKnow[] => (date ? [{ date, repetition: 'once' }] : [])

/** Kč that are still to be paid on a day. */
export interface OpenRent {
  due: Day
  price: number
}

/** What people want to know of before it comes. */
interface Occasion {
  /** Under this name reminders are stored. */
  template: string
  title: () => string
  /**
   * Days within the lease: no mail goes before it begins. Proposed where many leases get a reminder at once, and followed when they move; a
   * single reminder has its own day.
   */
  days: (rental: Rental) => DayToKnow[]
  /** What a mail says of it; nothing when there is no longer a reason to write. */
  mail: (rental: Rental, open: () => readonly OpenRent[]) => string
}
/** One that many leases are reminded of at once. The text `deleteNotificationInfo` lists them all. */
interface CommonOccasion extends Occasion {
  /** What such a reminder is called, and how its field asks for the days. */
  name: () => string
  label: () => string
}

const title = textTable('packages.ui-rentals.components.RentalForm.templates.', [
  'default',
  'landRegistryBeforeRentalExp',
  'landRegistryRentalExpired',
  'landRegistryBeforeRentalPayment',
  'landRegistryBeforeRentalCancel',
])
const common = textTable('packages.ui-rentals.components.RentalsBulkEditDialog.', [
  'daysBeforeExpirationName',
  'daysBeforePaymentName',
  'daysBeforeCancelName',
  'labels.daysBeforeExpiration',
  'labels.daysBeforePayment',
  'labels.daysBeforeCancel',
])

/** Days on which a lease still owes something this year by instalments that it has no more. */
function daysOfFormer(rental: Rental): DayToKnow[] {
  const today = dayOf(new Date())
  const isNow = (day: Day) => rental.payments.some(term => dueBetween(term, day, day).length)
  const days = duesOf(rental, `${today.slice(0, 4)}-12-31`).map(({ due }) => due)
  return [...new Set(days)].filter(day => day >= today && !isNow(day)).flatMap(day => once(utcMidnight(day)))
}

export const commonOccasions = {
  expiration: {
    template: 'landRegistryBeforeRentalExp',
    title: () => title('landRegistryBeforeRentalExp'),
    days: ({ valid_to }) => once(valid_to),
    mail: ({ valid_to }) => t('rentals.mail.ends', { date: formatDate(valid_to) }),
    name: () => common('daysBeforeExpirationName'),
    label: () => common('labels.daysBeforeExpiration'),
  },
  payment: {
    template: 'landRegistryBeforeRentalPayment',
    title: () => title('landRegistryBeforeRentalPayment'),
    days: rental => [
      ...rental.payments.flatMap(({ payment_date: date, payment_period: period }): DayToKnow[] =>
        date ? [{ date, repetition: period === 'monthly' ? 'monthly' : 'yearly' }] : [],
      ),
      ...daysOfFormer(rental),
    ],
    mail: (_, open) => {
      const payments = open().map(({ due, price }) =>
        t('rentals.mail.payment', { date: formatDate(due), price: crowns(price) }),
      )
      return payments.length ? [t('rentals.mail.due'), ...payments].join('\n') : ''
    },
    name: () => common('daysBeforePaymentName'),
    label: () => common('labels.daysBeforePayment'),
  },
  cancel: {
    template: 'landRegistryBeforeRentalCancel',
    title: () => title('landRegistryBeforeRentalCancel'),
    days: ({ notice_period_end_date }) => once(notice_period_end_date),
    mail: ({ notice_period_end_date: date }) => t('rentals.mail.noticeEnds', { date: formatDate(date) }),
    name: () => common('daysBeforeCancelName'),
    label: () => common('labels.daysBeforeCancel'),
  },
} satisfies Record<string, CommonOccasion>
export type CommonKind = keyof typeof commonOccasions
export const COMMON_KINDS = Object.keys(commonOccasions) as CommonKind[]

const ended: Occasion = {
  template: 'landRegistryRentalExpired',
  title: () => title('landRegistryRentalExpired'),
  days: rental => once(Rentals.getValidTo(rental)),
  mail: rental => t('rentals.mail.ended', { date: formatDate(Rentals.getValidTo(rental)) }),
}
export const occasions: readonly Occasion[] = [...Object.values(commonOccasions), ended]

/** For which occasions a lease has words. */
export const rentalTemplates = () => [
  { value: 'default', text: title('default') },
  ...occasions.map(({ template, title }) => ({ value: template, text: title() })),
]

/** A day that comes sooner than anybody could be reminded of it. */
export interface TooSoon {
  kind: CommonKind
  date: Date
  /** Of whose lease. */
  lenders: string
}

const days = () => whole().min(0).max(3650).optional()

export const RentalRemindersApi = {
  /**
   * Reminds of leases so many days before they end, are paid, and before a notice runs out, in place of what reminded of
   * these before; without days nothing does any more. Gives how many reminders were set, and which days come too soon for
   * one, the next first.
   */
  setReminders: method('Orvana_Rentals_SetReminders', {
    args: [
      record({
        ids: list(text()).max(5000),
        days: record({ expiration: days(), payment: days(), cancel: days() } satisfies Record<
          CommonKind,
          unknown
        >).optional(),
      }),
    ],
    may: 'real_estate.edit',
    on: 'server',
    gives: as<{ count: number; tooSoon: TooSoon[] }>(),
  }),
}
