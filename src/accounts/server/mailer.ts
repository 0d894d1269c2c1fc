import { currentCaller, Failure, hasProvedAddress, letterBoxOf, publicSettings } from '../../platform/data.ts'
import {
  callersFarm,
  callersPlace,
  countTry,
  dailyShare,
  type Mail,
  plainName,
  sendMail,
  settings,
  textAsMarkup,
  Throttle,
} from '../../platform/server.ts'
import { getUserName, userEmailByUser } from '../data/userNames.ts'
import { type User, Users } from '../data/users.ts'

interface Message {
  email: string
  subject: string
  message: string
}

interface MailTemplate {
  toName: string
  toEmail: string
  subject: string
  message: string
}

/** Who somebody is in a mail to others. */
export const nameInMail = (user: User | undefined): string => plainName(getUserName(user)) ?? userEmailByUser(user)

const HOUR = 3_600_000
const inDay = (free: number) => new Throttle({ free, longest: HOUR, forget: 24 * HOUR })
/**
 * Mails to others. Somebody may open any number of accounts, and a letter box may have any number of addresses: what those write
 * there who have proved no address of their own is counted together, and keeps no other farm from writing to its people.
 */
const mails = { bySender: inDay(100), fromPlace: inDay(300), toLetterBox: inDay(20), corrections: inDay(5) }
/** A new farm needs a few mails a day, whoever floods strangers many. */
const mayWriteUnproved = dailyShare(10)

/** Refusals tell who has an account. */
const taken = { byFarm: inDay(10), fromPlace: inDay(100) }
/** To be called before a caller gives somebody an address, and what it answers once that was free. */
export function countTaken(): () => void {
  const keys = [
    [taken.byFarm, callersFarm()],
    [taken.fromPlace, callersPlace()],
  ] as const
  countTry(...keys)
  return () => keys.forEach(([times, key]) => times.takeBack(key))
}

/** To be called before a mail that a caller has sent to somebody else. */
export function countMail(to: string): void {
  const userId = currentCaller().userId!
  const isProved = !settings.smtpUrl || hasProvedAddress(Users.findOne(userId))
  const letterBox = `${isProved ? callersFarm() : 'new farms'} ${letterBoxOf(to)}`
  // whoever proves his address is counted apart from the others, so he is told how
  if (!isProved && (mails.toLetterBox.wait(letterBox) || !mayWriteUnproved(callersFarm())))
    throw new Failure(403, 'accounts.people.notProved')
  countTry([mails.bySender, userId], [mails.fromPlace, callersPlace()], [mails.toLetterBox, letterBox])
}

/**
 * To be called before the mail that tells a former address of the caller's new one. He puts a mistyped one right whatever else he
 * has sent that day, and whoever has written there.
 */
export function countCorrection(former: string): void {
  countTry(
    [mails.corrections, currentCaller().userId!],
    [mails.fromPlace, callersPlace()],
    [mails.toLetterBox, `corrected ${letterBoxOf(former)}`],
  )
}

/**
 * For a mail that somebody sends to another: he waits for it, and is told when nothing has left. False where the server has
 * no way to send any, and the mail lies there.
 */
export async function mailed(to: string, sending: () => Promise<void>): Promise<boolean> {
  const caller = currentCaller()
  countMail(to)
  caller.unblock()
  try {
    await sending()
    return !!settings.smtpUrl
  } catch (failure) {
    if (failure instanceof Failure) throw failure
    console.error(`A mail that ${caller.userId} has sent did not leave:`, failure)
    throw new Failure(502, 'accounts.people.notMailed')
  }
}

/** Mails to those who run the service. */
export const MailerApi = {
  /** To customer support, in the name of whoever asks. */
  sendInfo({ name, email, subject, message }: Message & { name?: string | undefined }): Promise<void> {
    const who = name ? `${name} (${email})` : email
    return sendMail({ to: publicSettings.supportEmail, replyTo: email, subject, text: `${message}\n\nOd: ${who}` })
  },

  sendError({ email, subject, message }: Message): Promise<void> {
    return sendMail({ to: settings.developersEmail, subject, text: `${email}\n\n${message}` })
  },
}

const templates = {
  productMoveInfoTemplate: ({ toName, subject, message }: MailTemplate) => `<!doctype html>
<html lang="cs">
<body style="margin:0;padding:24px;font:16px/1.5 sans-serif;color:#23201b;background:#f5f3ee">
<div style="max-width:560px;margin:auto;padding:24px;background:#fff;border-radius:12px">
<p style="margin:0;color:#6b655b">${textAsMarkup(toName)}</p>
<h1 style="margin:0 0 16px;font-size:20px">${textAsMarkup(subject)}</h1>
<p style="margin:0">${textAsMarkup(message)}</p>
</div>
</body>
</html>`,
}

/** Mails to customers about their devices. */
export const HtmlMailer = {
  generateTemplate: (name: keyof typeof templates, values: MailTemplate): string => templates[name](values),

  async sendProductMoveInfo({ name, email, subject, message, bcc }: Message & { name: string; bcc: string }) {
    const html = HtmlMailer.generateTemplate('productMoveInfoTemplate', {
      toName: name,
      toEmail: email,
      subject,
      message,
    })
    const mail: Omit<Mail, 'to'> = { subject, text: message, html }
    await sendMail({ ...mail, to: email })
    // a mail of its own, so that the customer never learns of the copy
    if (bcc) await sendMail({ ...mail, to: bcc })
  },
}
