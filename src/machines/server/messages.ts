import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { randomId } from '../../platform/data.ts'
import { settings } from '../../platform/server.ts'

/** Whoever carries text messages to phones. */
export interface MessageGateway {
  send(phone: string, text: string): Promise<void>
}

/** Without a contract with an operator they lie beside the mails, where they can be read. */
const outbox: MessageGateway = {
  async send(phone, text) {
    const folder = join(settings.dataDir, 'outbox')
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, `sms-${randomId()}.txt`), `${phone}\n\n${text}\n`)
  },
}

let gateway = outbox
export function setMessageGateway(chosen: MessageGateway): void {
  gateway = chosen
}

export const SmsApi = {
  /** "603 123 456" is a Czech number. */
  addPrefixIfMissing(phone: string): string {
    const digits = phone.replace(/[^\d+]/g, '').replace(/^00/, '+')
    return digits.startsWith('+') ? digits : `+420${digits}`
  },
  /** Phones of the old kind show letters with marks as question marks. */
  sendMessage: (phone: string, text: string): Promise<void> =>
    gateway.send(phone, text.normalize('NFD').replace(/\p{M}/gu, '')),
}
