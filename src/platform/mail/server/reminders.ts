import { newFarmSince } from '../../accounts/server/newFarms.ts'
import { dailyChoice, dailyShare } from '../../accounts/server/throttle.ts'
import { hasProvedAddress, letterBoxOf, type Reminded, reminderAddress } from '../../accounts/users.ts'
import { type Mail, sendMail } from './mail.ts'

/**
 * Mails that reach somebody in a day where he signs in, until he has proved the address to be his: more than a new farm has
 * of frosts and reminders, and few for a stranger with whose address somebody has signed up. They count for that address
 * alone, so nobody else can use them up; those with a plus share one measure, as somebody can sign up with any number of them.
 */
const mayReachOwn = dailyShare(50)
/**
 * The same for an address that somebody has only named, from all farms together: it may be a stranger's. Anybody can found
 * farms, so those who have proved no address of their own share a smaller measure, and take nothing from the others.
 */
const mayReach = { byKnown: dailyShare(30), byUnknown: dailyShare(10) }
/**
 * All such mails of one farm: somebody may sign in with a stranger's address after another. One of somebody unknown counts as
 * ten.
 */
const mayWriteFrom = dailyShare(500)
/** Addresses that nobody has proved, of a farm that nobody knows: each alert could go to another stranger. */
const mayName = dailyChoice(10)

function mayHear(person: Reminded): boolean {
  const address = reminderAddress(person).toLowerCase()
  // whoever has no password yet was only named by his farm: he may be a stranger, and has accepted nothing
  if (!address || person.withoutPassword) return false
  const isKnown = hasProvedAddress(person)
  const isOwn = address === person.emails?.[0]?.address?.toLowerCase()
  if (isOwn && isKnown) return true
  const mayReachIt = isOwn
    ? mayReachOwn(address.replace(/\+[^@]*/, '+'))
    : mayReach[isKnown ? 'byKnown' : 'byUnknown'](letterBoxOf(address))
  const farm = person.companyId ?? ''
  if (!mayReachIt || ((!isKnown || newFarmSince(person)) && !mayName(farm, letterBoxOf(address)))) return false
  return mayWriteFrom(farm, isKnown ? 1 : 10)
}

/** Others may have used up what reaches the address that he has named; he then hears of it where he signs in. */
function addressToday(person: Reminded): string | undefined {
  if (mayHear(person)) return reminderAddress(person)
  const atHome = { ...person, profile: undefined }
  return person.profile?.info_email && mayHear(atHome) ? reminderAddress(atHome) : undefined
}

/** Tells people what they have asked to hear of. False when it reaches nobody today. */
export async function remind(people: readonly Reminded[], mail: Omit<Mail, 'to'>): Promise<boolean> {
  const to = people.flatMap(person => addressToday(person) ?? [])
  if (to.length) await sendMail({ to, ...mail })
  return to.length > 0
}
