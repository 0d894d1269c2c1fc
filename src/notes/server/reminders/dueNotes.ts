import { type User, Users } from '../../../accounts/data/users.ts'
import { userEmailByUser } from '../../../accounts/data/userNames.ts'
import { addDays, dayOf, endOfDay, startOfDay } from '../../../core/data/dates.ts'
import { formatDate } from '../../../core/data/formatting.ts'
import { collection, ownedWhere, record, t, text, userIsInRoleOrIsCompanyAdmin } from '../../../platform/data.ts'
import { asUser, atStart, schedule, sendMail, settings } from '../../../platform/server.ts'
import { type Note, Notes } from '../../data/notes.ts'

/** The day of the last mail, by the id of whoever got it. */
const NoteMails = collection('Orvana.NoteMails', record({ _id: text(), day: text() }))

const FIRST_HOUR = 6

/** What is due so many days from now, or was so many ago, by what he has asked to be told. */
function dueFor({ _id, profile }: User, now: Date): Note[] {
  const { notifyBeforeNoteDueDate: before, notifyAfterNoteDueDate: after } = profile?.settings ?? {}
  const days = [before, after === null || after === undefined ? after : -after]
  const on = days.flatMap(by => {
    const day = typeof by === 'number' ? addDays(now, by) : undefined
    return day ? [{ dueDate: { $gte: startOfDay(day), $lte: endOfDay(day) } }] : []
  })
  if (!on.length || !userIsInRoleOrIsCompanyAdmin('notes.view')) return []
  const open = { completed: { $ne: true }, archived: null }
  const notes = Notes.find(ownedWhere({ ...open, $and: [{ $or: on }] }), { sort: { dueDate: 1 } }).fetch()
  // a note without members is its author's
  return notes.filter(({ members, user_id }) => (members?.length ? members.includes(_id) : user_id === _id))
}

/** One mail a day to everybody who has asked for it in his account and has something due. */
export async function mailDueNotes(now = new Date()): Promise<void> {
  if (now.getHours() < FIRST_HOUR) return
  const day = dayOf(now)
  const asked = ['Before', 'After'].map(when => ({ [`profile.settings.notify${when}NoteDueDate`]: { $gte: 0 } }))
  for (const person of Users.find({ deleted: null, $or: asked }).fetch()) {
    const { _id } = person
    if (NoteMails.findOne({ _id, day })) continue
    const notes = asUser(_id, () => dueFor(person, now))
    const to = person.profile?.info_email || userEmailByUser(person)
    if (!notes.length || !to) continue
    NoteMails.update({ _id }, { $set: { day } }, { upsert: true })
    const lines = notes.map(
      note => `${formatDate(note.dueDate)}  ${note.title}\n${settings.rootUrl}/poznamky/uprava/${note._id}`,
    )
    await sendMail({
      to,
      subject: t('notes.dueMail.subject', { count: notes.length }),
      text: `${t('notes.dueMail.text')}\n\n${lines.join('\n\n')}`,
    }).catch((error: unknown) => {
      console.error('Notes that are due could not be told:', error)
      NoteMails.remove({ _id, day })
    })
  }
}

atStart(() => mailDueNotes())
schedule('*/15 * * * *', () => mailDueNotes())
