/*
 * Once a day this goes through the users that belong to a company and mails those who have the
 * reminder role what falls due on one day. That day is counted from now by the user's own number
 * of days. Roles decide twice: whether he is told at all, and which machines and implements come
 * into his list. An empty list sends no mail.
 */
import { getUserName } from '../../accounts/data/userNames.ts'
import { getImplementsFromRoles, getMachinesFromRoles, type User, Users } from '../../accounts/data/users.ts'
import { addDays } from '../../core/data/dates.ts'
import { formatDateShort } from '../../core/data/formatting.ts'
import { t } from '../../platform/data.ts'
import { readInTurns, remind, schedule, settings } from '../../platform/server.ts'
import { MImplements } from '../data/implementRecords.ts'
import { daysAhead } from '../data/inspectionMails.ts'
import { Machines } from '../data/machineRecords.ts'
import { SEE_MACHINES } from '../data/permissions.ts'
import { isTold } from './guard.ts'

/** Tells people of the inspections that fall due as many days ahead as they have asked for. */
export async function sendInspectionInfo(now = new Date()): Promise<void> {
  for await (const user of readInTurns(Users.find({ deleted: null, companyId: { $ne: null } }))) {
    try {
      if (isTold(user, 'machines_inspection_notification.view')) await inform(user, addDays(now, daysAhead(user)))
    } catch (error) {
      // Caught for one user at a time, so that a failed mail does not stop the round for those
      // after him.
      console.error('Nobody was told of inspections:', user._id, error)
    }
  }
}

/** Without any named, all of them are his. */
const among =
  (named: readonly (string | null)[]) =>
  ({ _id }: { _id: string }) =>
    !named.length || named.includes(_id)

/** Everybody may ask for reminders, and is told of the machines and implements that he may see. */
function dueFor(user: User, day: Date) {
  if (!SEE_MACHINES.some(permission => isTold(user, permission))) return []
  const fields = { name: 1, registration: 1 } as const
  const machines = Machines.findByInspectionDueDate(day, user, { fields }).fetch()
  const drawn = MImplements.findByInspectionDueDate(day, user, { fields }).fetch()
  // The two kinds are narrowed apart: roles that name one machine and no implement leave him that
  // machine and every implement found.
  return [...machines.filter(among(getMachinesFromRoles(user))), ...drawn.filter(among(getImplementsFromRoles(user)))]
}

async function inform(user: User, day: Date): Promise<void> {
  const due = dueFor(user, day)
  if (!due.length) return
  const list = due.map(({ name, registration }) => `– ${name}${registration ? ` (${registration})` : ''}`).join('\n')
  const date = formatDateShort(day)
  await remind([user], {
    subject: t('machines.inspection.subject', { date }),
    text: t('machines.inspection.text', {
      person: getUserName(user),
      date,
      list,
      address: `${settings.rootUrl}/stroje/`,
    }),
  })
}

// One run a day matters: the search is for a single day, and nothing here notes what was already
// sent.
schedule('0 6 * * *', () => sendInspectionInfo())
