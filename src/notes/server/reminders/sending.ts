import { type User, Users } from '../../../accounts/data/users.ts'
import { addDays, endOfDay } from '../../../core/data/dates.ts'
import { OTHER, reminderAddress, userIsInRoleByUser } from '../../../platform/data.ts'
import { asUser, atStart, inTurns, remind, schedule, transact } from '../../../platform/server.ts'
import { type ReminderEvent, Reminders } from '../../data/reminders.ts'
import { contextOf } from '../../data/reminderContexts.ts'
import { nextSending } from '../../data/sendingDates.ts'
import { mailOf } from './reminders.ts'

const HOUR = 3_600_000

/**
 * Whoever has asked for it. Once he has left, may no longer see its record or has got another address and no password yet, so
 * that no mail reaches him, those who run the farm.
 */
function readers({ user_id, company_id, context }: ReminderEvent): User[] {
  const people = Users.find({ companyId: company_id ?? null, deleted: null }).fetch()
  const holds = ({ _id }: User, role: string) => userIsInRoleByUser(_id, company_id!, role)
  const admins = people.filter(person => holds(person, OTHER.COMPANY_ADMIN))
  const see = contextOf(context)?.see
  const author = people.find(({ _id }) => _id === user_id)
  const maySee = author && (admins.includes(author) || (see && holds(author, see)))
  return maySee && !author.withoutPassword ? [author] : admins
}

/**
 * Sends what is due, each once: the next date is written first, so that neither a restart nor a second run sends it
 * again, and dates that were missed together are one mail.
 */
export async function sendReminders(now = new Date()): Promise<void> {
  const dueNow = Reminders.find({ next_send_date: { $lte: now } }, { fields: { _id: 1 } }).frozen()
  // whose readers have heard too much today: thousands may be due of one farm, and no more mails are worked out for them
  const heardTooMuch = new Set<string>()
  for await (const { _id } of inTurns(dueNow)) {
    const due = transact(() => {
      const reminder = Reminders.findOne({ _id, next_send_date: { $lte: now } })
      if (reminder) Reminders.update(_id, { $set: { sent: now, next_send_date: nextSending(reminder, now) ?? null } })
      return reminder
    })
    if (!due) continue
    // unless somebody has changed its dates meanwhile
    const putOff = (date: typeof due.next_send_date) =>
      Reminders.update(
        { _id, next_send_date: nextSending(due, now) ?? null },
        { $set: { sent: due.sent ?? null, next_send_date: date } },
      )
    try {
      const whose = [due.company_id, due.user_id, due.context].join()
      if (!heardTooMuch.has(whose) && (await send(due, now))) continue
      heardTooMuch.add(whose)
      putOff(addDays(now, 1))
    } catch (error) {
      console.error('A reminder could not be sent:', _id, error)
      putOff(due.next_send_date)
    }
  }
}

/** False when its readers have heard too much today. */
async function send(reminder: ReminderEvent, now: Date): Promise<boolean> {
  // missed while the server was off, and its record has ended meanwhile; what was due in its last minutes still goes
  if (reminder.active_to && endOfDay(reminder.active_to).getTime() + HOUR < now.getTime()) return true
  const people = readers(reminder).filter(reminderAddress)
  const [first] = people
  if (!first) return true
  const mail = asUser(first._id, () => mailOf(reminder, () => contextOf(reminder.context)?.find(reminder.context_id)))
  return !mail || remind(people, mail)
}

atStart(() => sendReminders())
schedule('*/5 * * * *', () => sendReminders())
