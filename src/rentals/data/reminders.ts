import { crowns, formatDate } from '../../core/data/formatting.ts'
import type { ReminderEvent } from '../../notes/data/reminders.ts'
import { as, list, method, record, t, text, textTable, whole } from '../../platform/data.ts'
import { type Rental, Rentals } from './rentals.ts'
import { nextDue, priceOn } from './terms.ts'

/** A day of a lease, and how often it comes again. */
export interface DayToKnow {
  date: Date
  repetition: ReminderEvent['repetition']
}
const once = (date: Date | null | undefined): DayToKnow[] => (date ? [{ date, repetition: 'once' }] : [])

/** What people want to know of before it comes. */
interface Occasion {
  /** Under this name reminders are stored. */
  template: string
  title: () => string
  days: (rental: Rental) => DayToKnow[]
  /** What a mail says of it. */
  mail: (rental: Rental) => string
}
/** One that many leases are reminded of at once. */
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

/** What the next payments of a lease come to, each with its day. */
const duePayments = ({ payments }: Rental) =>
  payments
    .filter(({ payment_date, payment_price }) => payment_date && payment_price > 0)
    .map(term => {
      const due = nextDue(term)
      return t('rentals.mail.payment', { date: formatDate(due), price: crowns(priceOn(term, due ?? '')) })
    })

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
    days: ({ payments }) =>
      payments.flatMap(({ payment_date: date, payment_period: period }) =>
        date ? { date, repetition: period === 'monthly' ? 'monthly' : 'yearly' } : [],
      ),
    mail: rental => [t('rentals.mail.due'), ...duePayments(rental)].join('\n'),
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

const days = () => whole().min(0).max(3650).optional()

export const RentalRemindersApi = {
  /**
   * Reminds of leases so many days before they end, are paid, and before a notice runs out, in place of what reminded of
   * these before; without days nothing does any more. Gives how many reminders were set.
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
    gives: as<number>(),
  }),
}
