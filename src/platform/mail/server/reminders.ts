import { dailyShare } from '../../accounts/server/throttle.ts'
import { hasProvedAddress, type Reminded, reminderAddress } from '../../accounts/users.ts'
import { type Mail, sendMail } from './mail.ts'

/**
 * Mails that reach somebody in a day, from all farms together, where nobody has proved the address to be his: he may be a
 * stranger. Anybody can found farms, so those who have proved no address of their own share a smaller measure, and take
 * nothing from the others.
 */
const mayReach = { byKnown: dailyShare(30), byUnknown: dailyShare(10) }
/** Such mails of one farm to all whom it names. One of somebody unknown counts as ten. */
const mayWriteFrom = dailyShare(500)

function mayHear(person: Reminded): boolean {
  const address = reminderAddress(person).toLowerCase()
  const isKnown = hasProvedAddress(person)
  const isOwn = address === person.emails?.[0]?.address?.toLowerCase()
  if (!address || (isOwn && isKnown)) return !!address
  // one letter box has as many names of this kind as somebody likes
  const box = address.replace(/\+[^@]*/, '')
  // what others send to an address takes nothing from the one who signs in with it
  const reached = `${isOwn ? 'own' : 'named'} ${box}`
  return mayReach[isKnown ? 'byKnown' : 'byUnknown'](reached) && mayWriteFrom(person.companyId ?? '', isKnown ? 1 : 10)
}

/** Tells people what they have asked to hear of. False when it reaches nobody today. */
export async function remind(people: readonly Reminded[], mail: Omit<Mail, 'to'>): Promise<boolean> {
  const to = people.filter(mayHear).map(reminderAddress)
  if (to.length) await sendMail({ to, ...mail })
  return to.length > 0
}
