/*
 * Ties reminders to leases and contracts: it registers how each kind is found and worded as a
 * mail, keeps stored reminders in step with later edits, and sets common reminders for many leases
 * at once. The update hooks compare a record with its state before. A change of validity
 * reschedules reminders with dates of their own, while those bound to a day of the lease are
 * replaced through movedReminders. The bulk call clears the common reminders of a lease first and
 * then inserts new ones, so calling it again doesn't double them.
 */
import { type Day, dayOf } from '../../core/data/dates.ts'
import { formatDate } from '../../core/data/formatting.ts'
import { remindsOf } from '../../notes/data/reminderContexts.ts'
import { type ReminderEvent, Reminders } from '../../notes/data/reminders.ts'
import { nextSending } from '../../notes/data/sendingDates.ts'
import { owned, ownedWhere, same, type Selector, t } from '../../platform/data.ts'
import { answer, inPortions, settings, transact } from '../../platform/server.ts'
import { type Contract, contractEnd, Contracts } from '../data/contracts.ts'
import { movedReminders, sendingPlan } from '../data/movedReminders.ts'
import {
  COMMON_KINDS,
  type CommonKind,
  commonOccasions,
  occasions,
  type OpenRent,
  RentalRemindersApi,
  type TooSoon,
} from '../data/reminders.ts'
import { alive, lendersText, type Rental, Rentals } from '../data/rentals.ts'
import { inDays } from '../data/terms.ts'
import { earlierLeases } from './earlierLeases.ts'

type Reminder = Partial<ReminderEvent>
const lines = (...said: (string | false | null | undefined)[]) => said.filter(Boolean).join('\n')

remindsOf<Rental>('rental', {
  see: 'real_estates.view',
  change: 'real_estate.edit',
  find: id => Rentals.findOne({ $and: [owned(id), { ...alive }] }),
  mail({ name, description, template }: Reminder, rental) {
    // A reminder whose template is no occasion is mailed with its description alone.
    const occasion = occasions.find(each => each.template === template)
    // The open rent is passed as a function, so earlier leases are read only for an occasion that
    // asks for it.
    const said = occasion?.mail(rental, () => openRent(rental))
    // An occasion with nothing to say gives no mail, unless the reminder has a description of its
    // own.
    if (occasion && !said && !description) return undefined
    return {
      subject: name || t('rentals.mail.subject', { number: rental.contract_number ?? '' }),
      text: lines(
        said,
        description,
        '',
        t('rentals.mail.rental', { number: rental.contract_number || '-', lenders: lendersText(rental) || '-' }),
        `${settings.rootUrl}/pachtovni-smlouvy/editace/${rental._id}`,
      ),
    }
  },
})

/** What each instalment of a lease owes next within a year, by days. What was typed is still to be paid. */
function openRent(rental: Rental): OpenRent[] {
  const today = dayOf(new Date())
  const known = new Set<string>()
  const open = new Map<Day, number>()
  for (const { term, agreed, due, doubt, payment, rest } of earlierLeases().claimsOf(rental, inDays(today, 364))) {
    // A claim in doubt counts only if the doubt is 'covered'. One whose payment was deleted is
    // left out too.
    if (due < today || (doubt && doubt !== 'covered') || payment?.deleted) continue
    // A payment entered by hand, neither paid nor ordered, adds its price to the rest: with a rest
    // of 0 and a typed 500, 500 is still open.
    const typed = payment?.by_hand && !payment.paid && !payment.ordered ? payment.price : 0
    const instalment = `${term.id} ${dayOf(agreed.payment_date)}`
    // Claims with nothing open are passed over before the instalment is marked as known, so that a
    // settled one doesn't hide the next that is owed.
    if (!(rest + typed) || known.has(instalment)) continue
    known.add(instalment)
    // Instalments that fall due on one day are told as one sum: 500 and 300 make 800.
    open.set(due, (open.get(due) ?? 0) + rest + typed)
  }
  return [...open].map(([due, price]) => ({ due, price }))
}

remindsOf<Contract>('contract', {
  see: 'contracts.view',
  change: 'contracts.edit',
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

/** Reminders with dates of their own go on to a new end, and stop at an earlier one. */
function followValidity(about: Selector, from: Date | null | undefined, to: Date | null | undefined): void {
  // The search for the next sending begins now, or a millisecond before the stored date if that
  // has just passed. So a sending due at 8:00:00 is still found at 8:00:05.
  for (const reminder of Reminders.find(about).fetch()) {
    // what is due at this moment isn't skipped
    const after = new Date(Math.min(Date.now(), (reminder.next_send_date?.getTime() ?? Infinity) - 1))
    const plan = { ...reminder, active_from: from ?? undefined, active_to: to ?? undefined }
    // Null means that no sending is left within the validity. The reminder itself stays, and a
    // later end can give it a date again.
    const next_send_date = nextSending(plan, after) ?? null
    Reminders.update(reminder._id, { $set: { active_from: from ?? null, active_to: to ?? null, next_send_date } })
  }
}

Contracts.after.update.push((contract, before) => {
  // The end comes from contractEnd, not straight from valid_to. Edits that leave both ends alone
  // don't touch the reminders.
  const [was, now] = [before, contract].map(each => [each.valid_from ?? null, contractEnd(each)] as const)
  if (!same(was, now)) followValidity({ context: 'contract', context_id: contract._id }, ...now!)
})

// nobody is reminded of what is gone
Contracts.after.remove.push(({ _id }) => void Reminders.remove({ context: 'contract', context_id: _id }))
Rentals.after.update.push((rental, before) => {
  // Leases are marked as deleted, not removed, so their reminders go at the update that first sets
  // the mark.
  if (!rental.deleted) followDays(rental, before)
  else if (!before.deleted) Reminders.remove({ context: 'rental', context_id: rental._id })
})

/** Reminders go on with the lease and with the days that they remind of. */
function followDays(rental: Rental, before: Rental): void {
  const about = { context: 'rental', context_id: rental._id }
  const [was, validity] = [before, rental].map(each => [Rentals.getValidFrom(each), Rentals.getValidTo(each)] as const)
  const hasMoved = !same(was, validity)
  if (hasMoved)
    followValidity({ ...about, template: { $nin: occasions.map(({ template }) => template) } }, ...validity!)
  // Templates of occasions were kept out of followValidity above because they are handled here. A
  // moved validity calls for this even where the days themselves are the same.
  for (const { template, days } of occasions) {
    const [formerDays, newDays] = [days(before), days(rental)]
    if (!hasMoved && same(formerDays, newDays)) continue
    const reminders = Reminders.find({ ...about, template }, { sort: { created: 1 } }).fetch()
    const { removed, added } = movedReminders(reminders, formerDays, newDays, rental)
    for (const { _id } of removed) Reminders.remove(_id)
    for (const reminder of added) Reminders.insert(reminder)
  }
}

const templates = COMMON_KINDS.map(kind => commonOccasions[kind].template)

/** In place of what reminded of the lease before. */
function remindOf(rental: Rental, daysBefore: Partial<Record<CommonKind, number | null | undefined>>) {
  const about = { context: 'rental', context_id: rental._id }
  // This happens even when no days are given, so a call without them just clears the common kinds.
  // Reminders with other templates stay.
  Reminders.remove(ownedWhere({ ...about, template: { $in: templates } }))
  const tooSoon: TooSoon[] = []
  let count = 0
  for (const kind of COMMON_KINDS) {
    // Null and undefined both mean that this kind isn't wanted, whereas 0 asks for a reminder on
    // the day itself.
    const [{ template, name, days: daysOf }, before] = [commonOccasions[kind], daysBefore[kind] ?? undefined]
    if (before === undefined) continue
    for (const day of daysOf(rental)) {
      const plan = sendingPlan(rental, day, before)
      // Zero days before gives the sending for the day itself, as a measure. If the day is 10 days
      // off and 30 were asked for, that sending is still ahead but the wanted one has passed, so
      // the lease is reported as too soon.
      const date = sendingPlan(rental, day, 0).next_send_date
      if (date && !(plan.next_send_date && plan.next_send_date <= date))
        tooSoon.push({ kind, date, lenders: lendersText(rental) || rental.contract_number || '' })
      // A plan that has a date is stored even if it was reported above, since its sending may
      // merely come after the day.
      if (!plan.next_send_date) continue
      Reminders.insert({ ...about, ...plan, template, name: name() })
      count++
    }
  }
  return { count, tooSoon }
}

/** So many leases are reminded of in one transaction. Whoever selects all that a large farm has selects thousands. */
const PORTION = 50

// Each portion is a transaction of its own, so a failure in a later one leaves the earlier ones
// done.
answer(RentalRemindersApi.setReminders, async ({ ids, days }) => {
  const tooSoon: TooSoon[] = []
  let count = 0
  for await (const portion of inPortions(ids, { items: PORTION }))
    transact(() => {
      // Ids of deleted leases, or of those the caller doesn't own, drop out here without an error.
      const rentals = Rentals.find({ $and: [owned([...portion]), { ...alive }] }).fetch()
      for (const set of rentals.map(rental => remindOf(rental, days ?? {}))) {
        count += set.count
        tooSoon.push(...set.tooSoon)
      }
    })
  return { count, tooSoon: tooSoon.sort((one, other) => +one.date - +other.date) }
})
