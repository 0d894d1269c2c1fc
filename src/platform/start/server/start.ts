import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { Tokens } from '../../accounts/server/logins.ts'
import { Users } from '../../accounts/users.ts'
import { openData } from '../../documents/server/engine.ts'
import { setSecretKey } from '../../documents/server/secrets.ts'
import type { Change } from '../../documents/types.ts'
import { context, setUserReader } from '../../link/server/context.ts'
import { announce } from '../../link/server/live.ts'
import { performed } from '../../link/server/perform.ts'
import { type Session, sessions } from '../../link/server/session.ts'
import { perform, setRoad } from '../../methods/method.ts'
import { type PlatformUser, setCallerSource } from '../../rights/caller.ts'

/** Opens documents, callers and calls. Without a folder all is kept in memory, as tests like it. */
export function openPlatform(folder?: string): void {
  setSecretKey(folder ? storedKey(folder) : randomBytes(32))
  openData(folder ? join(folder, 'orvana.db') : ':memory:', told, failure => {
    const running = context()
    if (running) running.failure = failure
    else console.error('A write could not be kept:', failure)
  })
  const readUser = (id: string) => Users.findOne(id) as PlatformUser | undefined
  setUserReader(readUser)
  setCallerSource(context, readUser)
  // a method that calls another is one piece of work with it, unless the other has to wait
  setRoad((method, args) =>
    method.run ? Promise.resolve().then(() => perform(method, args)) : performed(context()!, method.name, ...args),
  )
}

function told(change: Change): void {
  announce(change)
  if (change.collection === Users.name) renewRights(change)
  if (change.collection === Tokens.name && !change.after) endSessions(change.id)
}

/** Pages that stand on a login which has ended. */
function endSessions(token: string): void {
  for (const session of sessions) if (session.token === token) turnOut(session)
}

/** The page connects anew, and learns by it that somebody must sign in. */
function turnOut(session: Session): void {
  session.becomes(undefined)
  session.close()
}

/** Who has other rights than before sees at once what they give him, and no more. */
function renewRights({ id, before, after }: Change): void {
  const rights = (user: Change['after']) => JSON.stringify([user?.companyId, user?.roles, user?.deleted])
  if (rights(before) === rights(after)) return
  for (const session of sessions) {
    if (session.userId !== id) continue
    if (!after || after.deleted) turnOut(session)
    else session.renew()
  }
}

/** The key of stored secrets lies beside the store, so a copy of the store alone gives none away. */
function storedKey(folder: string): Buffer {
  mkdirSync(folder, { recursive: true })
  const file = join(folder, 'secret.key')
  if (!existsSync(file)) writeFileSync(file, randomBytes(32).toString('base64'), { mode: 0o600 })
  return Buffer.from(readFileSync(file, 'utf8').trim(), 'base64')
}
