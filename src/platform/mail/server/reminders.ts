import { dailyShare } from '../../accounts/server/throttle.ts'
import { hasProvedAddress, type Reminded, reminderAddress } from '../../accounts/users.ts'
import { type Mail, sendMail } from './mail.ts'

/** Mails in a day to an address that nobody has proved to be his: it may be a stranger's. */
const MOST_TO_STRANGERS = 200
const mayWriteTo = dailyShare(MOST_TO_STRANGERS)

function mayHear(person: Reminded): boolean {
  const address = reminderAddress(person)
  const isHis = hasProvedAddress(person) && address === person.emails?.[0]?.address
  return !!address && (isHis || mayWriteTo(address))
}

/** Tells people what they have asked to hear of. False when it reaches nobody today. */
export async function remind(people: readonly Reminded[], mail: Omit<Mail, 'to'>): Promise<boolean> {
  const to = people.filter(mayHear).map(reminderAddress)
  if (to.length) await sendMail({ to, ...mail })
  return to.length > 0
}
