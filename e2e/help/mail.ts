import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, vi } from 'vitest'
import type { Farm } from './farm.ts'

/** The link in the mail that this address is sent next, or was sent last. */
export const mailedLink = (farm: Farm, address: string): Promise<string> =>
  vi.waitFor(
    () => {
      const mail = readFileSync(join(farm.folder, 'outbox', 'latest.txt'), 'utf8')
      expect(mail).toContain(`To: ${address}\n`)
      return /http\S+/.exec(mail)![0]
    },
    { timeout: 30_000, interval: 100 },
  )
