import { dailyShare } from '../../accounts/server/throttle.ts'
import { hasProvedAddress, type Reminded, reminderAddress } from '../../accounts/users.ts'
import { type Mail, sendMail } from './mail.ts'

/**
 * Mails that a farm may send in a day to an address that nobody has proved to be his, and to all of those together: they may
 * be strangers'. Each farm has its own share, so that nobody uses up what another has to tell.
 */
const mayWriteTo = dailyShare(200)
const mayWriteFrom = dailyShare(500)

function mayHear(person: Reminded): boolean {
  const address = reminderAddress(person).toLowerCase()
  const isHis = hasProvedAddress(person) && address === person.emails?.[0]?.address?.toLowerCase()
  const farm = person.companyId ?? ''
  return !!address && (isHis || (mayWriteTo(`${farm} ${address}`) && mayWriteFrom(farm)))
}

/** Tells people what they have asked to hear of. False when it reaches nobody today. */
export async function remind(people: readonly Reminded[], mail: Omit<Mail, 'to'>): Promise<boolean> {
  const to = people.filter(mayHear).map(reminderAddress)
  if (to.length) await sendMail({ to, ...mail })
  return to.length > 0
}
