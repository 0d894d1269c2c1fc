import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { forgetOldTokens, Tokens } from '../../accounts/server/logins.ts'
import { Users } from '../../accounts/users.ts'
import { changerOf, noteChanger } from '../../conflicts/server/changers.ts'
import { setChangerName } from '../../conflicts/unchanged.ts'
import { collection } from '../../documents/collection.ts'
import { closeData as closeDocuments, openData, openDataToRead } from '../../documents/server/engine.ts'
import { seal, setSecretKey, unseal } from '../../documents/server/secrets.ts'
import type { Noted } from '../../documents/server/transactions.ts'
import type { Change } from '../../documents/types.ts'
import { schedule } from '../../jobs/server/jobs.ts'
import { Context, context, setUserReader } from '../../link/server/context.ts'
import { heldUp, tellFor } from '../../link/server/debts.ts'
import { countGrowth, readGrowth } from '../../link/server/growth.ts'
import { announce } from '../../link/server/live.ts'
import { forgetOldAnswers } from '../../link/server/repeatedCalls.ts'
import { performed } from '../../link/server/perform.ts'
import { endReader } from '../../link/server/reader.ts'
import { type Session, sessions } from '../../link/server/session.ts'
import { perform, setRoad } from '../../methods/method.ts'
import { type PlatformUser, setCallerSource } from '../../rights/caller.ts'
import { record, text } from '../../schema/schema.ts'
import { closeSeries, openSeries } from '../../series/server/series.ts'

/** A word that is sealed with the key of this store: with another key all its secrets would be lost one by one. */
const SealedWords = collection('SealedWords', record({ _id: text().optional(), sealed: text() }))
const WORD = 'orvana'

/** Opens documents, measured values, callers and calls. Without a folder all is kept in memory, as tests like it. */
export function openPlatform(folder?: string): void {
  if (folder) mustBeWhole(folder)
  const key = folder ? storedKey(folder) : randomBytes(32)
  openData(folder ? join(folder, 'orvana.db') : ':memory:', {
    committed,
    written(grown) {
      const running = context()
      running?.hasActed()
      if (running) countGrowth(running, grown)
    },
    lost(failure) {
      const running = context()
      if (running) running.failure = failure
      else console.error('A write could not be kept:', failure)
    },
    heldUp,
  })
  openSeries(folder)
  setSecretKey(key)
  knowCallers()
  setChangerName((id, field) => nameOf(changerOf(id, field)))
  if (folder) mustFit(folder)
  readGrowth()
}

/** An empty file would be taken for a new one, and the farms begin from nothing without a word. */
function mustBeWhole(folder: string): void {
  const [documents, series] = ['orvana.db', 'series.db'].map(name =>
    statSync(join(folder, name), { throwIfNoEntry: false }),
  )
  const isLost = (series?.size && !documents?.size) || (documents?.size && series?.size === 0)
  // as the database itself says of a damaged file
  if (isLost) throw Object.assign(new Error(`A database in ${folder} is empty`), { errcode: 11 })
}

function mustFit(folder: string): void {
  const known = SealedWords.findOne(WORD)
  if (!known) return void SealedWords.insert({ _id: WORD, sealed: seal(WORD) })
  try {
    unseal(known.sealed)
  } catch {
    closeData()
    throw new Error(`${join(folder, 'secret.key')} is that of other data. Bring the right one back from a backup.`)
  }
}

/** Opens the documents and measured values of a running server in another thread of it, which only reads. */
export function openToRead(folder: string): void {
  openDataToRead(join(folder, 'orvana.db'))
  openSeries(folder)
  knowCallers()
}

function knowCallers(): void {
  const readUser = (id: string) => Users.findOne(id) as PlatformUser | undefined
  setUserReader(readUser)
  setCallerSource(context, readUser)
  // a method that calls another is one piece of work with it, unless the other has to wait
  setRoad((method, args) =>
    method.run
      ? Promise.resolve().then(() => perform(method, args))
      : performed(context() ?? new Context(() => undefined), method.name, ...args),
  )
}

export function closeData(): void {
  endReader()
  closeSeries()
  closeDocuments()
}

schedule('*/10 * * * *', async () => {
  await forgetOldTokens()
  await forgetOldAnswers()
})

function committed(changes: readonly Noted[]): void {
  tellFor(changes[0]?.by, () => tellAll(changes))
}

function tellAll(changes: readonly Noted[]): void {
  announce(changes, changes[0]?.by)
  for (const change of changes) {
    noteChanger(change, change.by?.userId)
    if (change.collection === Users.name) renewRights(change)
    if (change.collection === Tokens.name && !change.after) endSessions(change.id)
  }
}

function nameOf(userId: string | undefined): string | undefined {
  const user = Users.findOne(userId)
  return (user?.profile as { name?: string } | undefined)?.name ?? user?.emails?.[0]?.address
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
  const file = join(folder, 'secret.key')
  if (!existsSync(file)) {
    // a fresh key would open none of the secrets in there, and what it seals is lost once the right one is back
    if (existsSync(join(folder, 'orvana.db')))
      throw new Error(`${file} is missing. Bring it back from a backup: it opens the stored secrets.`)
    mkdirSync(folder, { recursive: true })
    // a key of which only a part reached the disk would lose every secret that was sealed with the whole one
    const fresh = `${file}.new`
    writeFileSync(fresh, randomBytes(32).toString('base64'), { mode: 0o600, flush: true })
    renameSync(fresh, file)
  }
  const key = Buffer.from(readFileSync(file, 'utf8').trim(), 'base64')
  if (key.length !== 32)
    throw new Error(`${file} is damaged. Bring it back from a backup: it opens the stored secrets.`)
  return key
}
