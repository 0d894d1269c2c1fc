import { addDays } from '../../core/data/dates.ts'
import { crowns, formatDate } from '../../core/data/formatting.ts'
import { remindsOf } from '../../notes/data/reminderContexts.ts'
import { type ReminderEvent, Reminders } from '../../notes/data/reminders.ts'
import { nextSending } from '../../notes/data/sendingDates.ts'
import { owned, ownedWhere, t } from '../../platform/data.ts'
import { answer, settings, transact } from '../../platform/server.ts'
import { type Contract, Contracts } from '../data/contracts.ts'
import { RentalRemindersApi, reminderName, TEMPLATES } from '../data/reminders.ts'
import { alive, lendersText, type Rental, Rentals } from '../data/rentals.ts'
import { nextDue } from '../data/terms.ts'

type Reminder = Partial<ReminderEvent>
const lines = (...said: (string | false | null | undefined)[]) => said.filter(Boolean).join('\n')

/** What the next payments of a lease come to, each with its day. */
const duePayments = ({ payments }: Rental) =>
  payments
    .filter(({ payment_date, payment_price }) => payment_date && payment_price > 0)
    .map(term => t('rentals.mail.payment', { date: formatDate(nextDue(term)), price: crowns(term.payment_price) }))

const occasions: Partial<Record<string, (rental: Rental) => string>> = {
  [TEMPLATES.BEFORE_END]: ({ valid_to }) => t('rentals.mail.ends', { date: formatDate(valid_to) }),
  [TEMPLATES.ENDED]: rental => t('rentals.mail.ended', { date: formatDate(Rentals.getValidTo(rental)) }),
  [TEMPLATES.BEFORE_CANCEL]: ({ notice_period_end_date: date }) =>
    t('rentals.mail.noticeEnds', { date: formatDate(date) }),
  [TEMPLATES.BEFORE_PAYMENT]: rental => lines(t('rentals.mail.due'), ...duePayments(rental)),
}

remindsOf<Rental>('rental', {
  ...{ see: 'real_estates.view', change: 'real_estate.edit' },
  find: id => Rentals.findOne({ $and: [owned(id), { ...alive }] }),
  mail: ({ name, description, template }: Reminder, rental) => ({
    subject: name || t('rentals.mail.subject', { number: rental.contract_number ?? '' }),
    text: lines(
      occasions[template ?? '']?.(rental),
      description,
      '',
      t('rentals.mail.rental', { number: rental.contract_number || '-', lenders: lendersText(rental) || '-' }),
      `${settings.rootUrl}/pachtovni-smlouvy/editace/${rental._id}`,
    ),
  }),
})

remindsOf<Contract>('contract', {
  ...{ see: 'contracts.view', change: 'contracts.edit' },
  find: id => Contracts.findOne(owned(id)),
  mail: ({ name, description }: Reminder, contract) => ({
    subject: name || contract.name,
    text: lines(
      description,
      '',
      t('contracts.mail.contract', { name: contract.name, number: contract.number || '-' }),
      contract.valid_to && t('contracts.mail.validTo', { date: formatDate(contract.valid_to) }),
      `${settings.rootUrl}/smlouva/${contract._id}`,
    ),
  }),
})

// nobody is reminded of what is gone
Contracts.after.remove.push(({ _id }) => void Reminders.remove({ context: 'contract', context_id: _id }))
Rentals.after.update.push(
  ({ _id, deleted }, before) =>
    void (deleted && !before.deleted && Reminders.remove({ context: 'rental', context_id: _id })),
)

const replaced = [TEMPLATES.BEFORE_END, TEMPLATES.BEFORE_PAYMENT, TEMPLATES.BEFORE_CANCEL] as const

answer(RentalRemindersApi.setReminders, ({ ids, days }) =>
  transact(() => {
    let count = 0
    for (const rental of Rentals.find({ $and: [owned(ids), { ...alive }] }).fetch()) {
      const about = { context: 'rental', context_id: rental._id }
      Reminders.remove(ownedWhere({ ...about, template: { $in: [...replaced] } }))
      const remind = (
        template: (typeof replaced)[number],
        date: Date | null | undefined,
        before: number | null | undefined,
        repetition: 'once' | 'monthly' | 'yearly',
      ) => {
        if (!date || typeof before !== 'number') return
        const validity = {
          active_from: rental.valid_from ?? new Date(),
          active_to: Rentals.getValidTo(rental) ?? undefined,
        }
        const planned = { first_send_date: addDays(date, -before), repetition, ...validity }
        const next_send_date = nextSending({ ...planned } as ReminderEvent, new Date())
        // its day has passed
        if (!next_send_date) return
        Reminders.insert({ ...about, ...planned, template, name: reminderName[template](), next_send_date })
        count++
      }
      if (!days) continue
      remind(TEMPLATES.BEFORE_END, rental.valid_to, days.expiration, 'once')
      for (const { payment_date, payment_period } of rental.payments)
        remind(
          TEMPLATES.BEFORE_PAYMENT,
          payment_date,
          days.payment,
          payment_period === 'monthly' ? 'monthly' : 'yearly',
        )
      remind(TEMPLATES.BEFORE_CANCEL, rental.notice_period_end_date, days.cancel, 'once')
    }
    return count
  }),
)
