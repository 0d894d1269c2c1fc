import { type User, Users } from '../../../accounts/data/users.ts'
import { addDays, dayOf, endOfDay, startOfDay } from '../../../core/data/dates.ts'
import { formatDateTime } from '../../../core/data/formatting.ts'
import {
  collection,
  Failure,
  free,
  ownedWhere,
  record,
  type Selector,
  t,
  text,
  userIsInRoleOrIsCompanyAdmin,
} from '../../../platform/data.ts'
import { asUser, atStart, readInTurns, remind, schedule, settings } from '../../../platform/server.ts'
import { NoteLists } from '../../data/noteLists.ts'
import { type Note, Notes } from '../../data/notes.ts'

/** By the id of whoever got them: the day of his last mail, and what he was told of, each with the date it had then. */
const NoteMails = collection(
  'Orvana.NoteMails',
  record({ _id: text(), day: text(), told: free<Record<string, string>>().optional() }),
)

const FIRST_HOUR = 6
/** For so many days what was missed is still told: the server was off, or somebody asked for it late. */
const LATE_DAYS = 7

type Asked = Pick<Note, '_id' | 'members' | 'user_id'>

/** Its members, as far as they may still read it; a note that nobody else looks after is its author's. */
function belongsTo(reader: string, company: string | null | undefined): (note: Asked) => boolean {
  const known = new Map<string, boolean>()
  function mayRead(id: string): boolean {
    const may =
      known.get(id) ??
      (!!Users.findOne({ _id: id, deleted: null, ...(company && { companyId: company }) }) &&
        asUser(id, () => userIsInRoleOrIsCompanyAdmin('notes.view')))
    known.set(id, may)
    return may
  }
  return ({ members, user_id }) => {
    const able = (members ?? []).filter(mayRead)
    return able.length ? able.includes(reader) : user_id === reader
  }
}

/** The others come with the next mail, but for what is due on that day: later nobody would tell it. */
const MOST_IN_MAIL = 200

interface Due {
  note: Readonly<Note>
  /** Which of the two mails it is, and for which date: a note that was put off is told again. */
  mark: string
}

/** What is due within the days that he has asked for, or was so many ago, and hasn't been told yet. */
async function dueFor({ _id, companyId, profile }: User, told: Record<string, string>, now: Date): Promise<Due[]> {
  if (!userIsInRoleOrIsCompanyAdmin('notes.view')) return []
  const { notifyBeforeNoteDueDate: before, notifyAfterNoteDueDate: after } = profile?.settings ?? {}
  const spans = [
    ['before', typeof before === 'number' ? [now, addDays(now, before)] : undefined],
    ['after', typeof after === 'number' ? [addDays(now, -after - LATE_DAYS), addDays(now, -after)] : undefined],
  ] as const
  const away = NoteLists.find(ownedWhere({ archived: { $ne: null } })).map(list => list._id)
  const isHis = belongsTo(_id, companyId)
  // somebody who asks for both hears of it once
  const due = new Map<string, Due>()
  for (const [when, span] of spans) {
    if (!span) continue
    const last = endOfDay(span[1]!)
    // what is due this afternoon isn't missed yet
    const dueDate = { $gte: startOfDay(span[0]!), $lte: when === 'after' && last > now ? now : last }
    const open = { completed: { $ne: true }, archived: null, note_list_id: { $nin: away } }
    for await (const note of readInTurns(Notes.find(ownedWhere({ ...open, dueDate })))) {
      const mark = `${when} ${dayOf(note.dueDate)}`
      if (told[note._id] !== mark && isHis(note) && !due.has(note._id)) due.set(note._id, { note, mark })
    }
  }
  return [...due.values()]
    .sort((one, other) => +one.note.dueDate! - +other.note.dueDate!)
    .filter(({ note }, i) => i < MOST_IN_MAIL || dayOf(note.dueDate) === dayOf(now))
}

/** Whoever has set in his account when he wants them. */
export const asksForMails = (): Selector => ({
  $or: ['Before', 'After'].map(when => ({ [`profile.settings.notify${when}NoteDueDate`]: { $gte: 0 } })),
})

/** One mail a day to everybody who has asked for it in his account and has something due. */
export async function mailDueNotes(now = new Date()): Promise<void> {
  if (now.getHours() < FIRST_HOUR) return
  for await (const person of readInTurns(Users.find({ deleted: null, ...asksForMails() })))
    // what goes wrong for one holds up nobody else
    await mailTo(person, now).catch((error: unknown) => console.error('Notes that are due could not be told:', error))
}

async function mailTo(person: User, now: Date): Promise<void> {
  const { _id } = person
  const day = dayOf(now)
  const before = NoteMails.findOne(_id)
  if (before?.day === day) return
  const due = await asUser(_id, () => dueFor(person, before?.told ?? {}, now))
  // another run may have begun meanwhile
  if (!due.length || NoteMails.findOne(_id)?.day === day) return
  const told = { ...before?.told, ...Object.fromEntries(due.map(({ note, mark }) => [note._id, mark])) }
  // a mail that is on its way isn't sent again by a run that begins meanwhile
  NoteMails.update({ _id }, { $set: { day, told: lately(told, now) } }, { upsert: true })
  const lines = due.map(({ note }) => {
    const title = note.title || t('notes.untitled')
    return `${formatDateTime(note.dueDate)}  ${title}\n${settings.rootUrl}/poznamky/uprava/${note._id}`
  })
  try {
    const isTold = await remind([person], {
      subject: t('notes.dueMail.subject', { count: due.length }),
      text: `${t('notes.dueMail.text')}\n\n${lines.join('\n\n')}`,
    })
    if (!isTold) throw new Failure(429, 'common.tooManyTries')
  } catch (error) {
    if (before) NoteMails.update(_id, { $set: { day: before.day, told: before.told } })
    else NoteMails.remove(_id)
    throw error
  }
}

/** Of what was due long ago nobody is told any more, so it needn't be remembered. */
function lately(told: Record<string, string>, now: Date): Record<string, string> {
  const oldest = dayOf(addDays(now, -400))
  return Object.fromEntries(Object.entries(told).filter(([, mark]) => mark.split(' ')[1]! >= oldest))
}

atStart(() => mailDueNotes())
schedule('*/15 * * * *', () => mailDueNotes())
