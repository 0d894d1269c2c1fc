import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { randomId } from '../../platform/data.ts'
import { settings } from '../../platform/server.ts'

type Gateway = (phone: string, text: string) => Promise<void>

/** Until a gateway is connected they lie beside the mails that nobody sends. */
const outbox: Gateway = async (phone, text) => {
  const folder = join(settings.dataDir, 'outbox')
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, `${randomId()}.sms.txt`), `${phone}\n\n${text}\n`)
}

let gateway = outbox
/** Another gateway takes the place of this one. */
export const useTextMessages = (connection: Gateway): void => void (gateway = connection)
export const sendText: Gateway = (phone, text) => gateway(phone, text)
