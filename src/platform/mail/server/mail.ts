import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { randomId } from '../../documents/ids.ts'
import { reachesOut } from '../../link/server/repeatedCalls.ts'
import { service } from '../../services/server/services.ts'
import { settings } from '../../settings/server/settings.ts'

export interface Mail {
  to: string | readonly string[]
  subject: string
  /** Markup is made from the text where none is given. */
  text: string
  html?: string
  from?: string
  replyTo?: string
}

const escaped = (text: string) => text.replace(/[&<>"']/g, sign => `&#${sign.charCodeAt(0)};`)

/** An address in a text; the signs of the sentence around it are none of it. */
const address = /(https?:\/\/[^\s<>"'„“]*[^\s<>"'„“.,;:!?)…])/

/** Plain text as safe markup: line breaks stay, addresses become links. */
export function textAsMarkup(text: string): string {
  const links = (line: string) =>
    line
      .split(address)
      .map((part, i) => (i % 2 ? `<a href="${escaped(part)}">${escaped(part)}</a>` : escaped(part)))
      .join('')
  return text.split('\n').map(links).join('<br>\n')
}

const oneLine = (value: string) => value.replace(/[\r\n]+/g, ' ').trim()

service('mail', {
  title: 'common.services.mail',
  real: () => settings.smtpUrl || undefined,
  lacks: 'common.services.mailOff',
})

/** Sends over SMTP, or lays the mail into the outbox folder, where it can be read. */
export async function sendMail({ to, subject, text, html, from, replyTo }: Mail): Promise<void> {
  reachesOut()
  const mail = {
    from: oneLine(from ?? settings.mailFrom),
    to: [to].flat().map(oneLine),
    subject: oneLine(subject),
    text,
    html: html ?? textAsMarkup(text),
    ...(replyTo && { replyTo: oneLine(replyTo) }),
  }
  // it is a tenth of all that a thread loads, and most of them never send a mail
  const { createTransport } = await import('nodemailer')
  if (settings.smtpUrl) {
    // whoever sends an invitation waits for it
    const patience = { connectionTimeout: 10_000, greetingTimeout: 10_000, socketTimeout: 20_000 }
    await createTransport({ url: settings.smtpUrl, ...patience }).sendMail(mail)
    return
  }
  const outbox = join(settings.dataDir, 'outbox')
  mkdirSync(outbox, { recursive: true })
  const built = (await createTransport({ streamTransport: true, buffer: true, newline: 'unix' }).sendMail(mail)) as {
    message: Buffer
  }
  const name = randomId()
  writeFileSync(join(outbox, `${name}.eml`), built.message)
  // a mail is encoded, which breaks its links in two, so its plain text lies beside it
  for (const file of [name, 'latest'])
    writeFileSync(join(outbox, `${file}.txt`), `To: ${mail.to.join(', ')}\nSubject: ${mail.subject}\n\n${text}\n`)
}
