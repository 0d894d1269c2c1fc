import { AppLogsModel } from '../../data/portal/appLogs.ts'
import { BADGE, setBadge } from '../../data/portal/badges.ts'
import type { CompanyItem } from '../../data/portal/companiesApi.ts'
import { type LandNow, type LeftOut, moreLand, toldOf } from '../../data/portal/leftOut.ts'
import { companyOf, isEagriFilledIn } from '../../data/portal/portalAccounts.ts'
import { Activities } from '../../../activities/data/activities.ts'
import { confirmed } from '../../../activities/data/finderQueries.ts'
import { ownerOfFarm } from '../../../accounts/data/farmOwner.ts'
import { Users } from '../../../accounts/data/users.ts'
import { currentCaller, Failure, ownedWhere, t } from '../../../platform/data.ts'
import { atStart, inTurns, job, transact, unseal } from '../../../platform/server.ts'
import { FieldCrops } from '../../../fields/data/fieldCrops.ts'
import { fieldsWithoutOutline } from '../../../fields/data/countedTwice.ts'
import { Fields } from '../../../fields/data/fields.ts'
import { currentLand } from '../../../fields/data/validity.ts'
import { Machines } from '../../../machines/data/machines.ts'
import { EagriLandAreas } from '../../data/landBlocks.ts'
import { markAccount } from '../accounts/markAccount.ts'
import { keepBoundaries } from '../landBlocks/boundaries.ts'
import { thePortal } from './connection.ts'
import type { Portal, PortalAccount } from './portal.ts'
import { afterLastBlock, type Choices, writeBlock, type WrittenLand } from './writing.ts'
import { followNewId, shortly } from './writing/blockRecord.ts'

const me = () => currentCaller().userId

export const accountOf = (eagri: CompanyItem['eagri']): PortalAccount => ({
  username: eagri?.username ?? '',
  key: eagri?.password ? unseal(eagri.password) : '',
  subjectId: eagri?.subjectId ?? '',
})

/** The farm's firm of this id, or the main one, with its account, which serves all who work there. */
export function companyToAskFor(id: string | undefined): CompanyItem {
  const found = companyOf(ownerOfFarm(), id)
  if (!found || !isEagriFilledIn(found.eagri)) throw new Failure(404, 'eagri.update.noAccount')
  return found
}

interface UpdateReached extends Partial<WrittenLand> {
  ids: string[]
  /** How many of them are done. */
  done: number
}

interface Steps {
  reached?: UpdateReached | undefined
  reach(now: UpdateReached): void
  stopped(): boolean
}
const atOnce: Steps = { reach() {}, stopped: () => false }

/** Counts on the user's document, where every page of his sees it. */
const count = (counters: Record<string, unknown>) =>
  Users.update(me(), {
    $set: Object.fromEntries(Object.entries(counters).map(([name, value]) => [`profile.counters.${name}`, value])),
  })

/** Brings the land of the caller to what the registry says of it, block by block. */
export async function updateLand(
  portal: Portal,
  account: PortalAccount,
  choices: Choices,
  steps: Steps = atOnce,
): Promise<LeftOut> {
  const {
    ids,
    done,
    began = Date.now(),
    leftOut = { blocks: 0, hectares: 0, missing: 0 },
  } = steps.reached ?? {
    ids: [...(await portal.blockIds(account))],
    done: 0,
  }
  if (steps.stopped()) return leftOut
  const title = t('eagri.update.title')
  const now = new Date()
  count({ title, landAreasToUpdate: ids.length, landAreasUpdated: done, resetDate: now, lastIncDate: now })
  const registered = new Set(ids)
  const written = await fieldsWithoutOutline(inTurns)
  for (let i = done; i < ids.length; i++) {
    const block = await portal.block(account, ids[i]!).catch((error: unknown) => ({ error }))
    if (steps.stopped()) return leftOut
    if ('error' in block && isRefusal(block.error)) throw block.error
    // a block and the mark that it is done stand or fall together
    transact(() => {
      try {
        if ('error' in block) throw block.error as Error
        const { mayBeFreed, kept, isAdded, more } = transact(() => writeBlock(block, { ...choices, registered }))
        if (more.length) leftOut.more = [...(leftOut.more ?? []), ...more]
        if (kept) (leftOut.kept ??= []).push(kept)
        if (isAdded && written.length) leftOut.written = written
        // once more, after the block that gives the land away
        if (mayBeFreed && ids.indexOf(ids[i]!) === i) ids.push(ids[i]!)
      } catch (error) {
        if ('record' in block) followNewId(block)
        const before = EagriLandAreas.findEagriLandAreaByIDDPB(ids[i]!)?.land_area
        const known = 'record' in block ? block.record : before
        const message = t('eagri.update.log.failed', { reason: reasonOf(error) })
        AppLogsModel.logImportError(message, known, { iddpb: ids[i] }, error)
        if (before) {
          leftOut.blocks++
          leftOut.hectares += Number(before.VYMERA) || 0
        } else if ('record' in block) (leftOut.unbounded ??= []).push(shortly(block))
        else leftOut.missing = (leftOut.missing ?? 0) + 1
      }
      count({ landAreasToUpdate: ids.length, landAreasUpdated: i + 1, lastIncDate: new Date() })
      steps.reach({ ids, done: i + 1, began, leftOut })
    })
  }
  function* lastSteps(): Generator<() => void> {
    yield* afterLastBlock({ ids, began, leftOut }, choices)
    yield markSteps
  }
  // each by itself, as everybody waits for a transaction
  for await (const step of inTurns(lastSteps())) {
    if (steps.stopped()) return leftOut
    try {
      transact(step)
    } catch (error) {
      // a field with more than can be changed at once stays as it is, and the others go on
      if (!(error instanceof Failure && error.error === 413)) throw error
      AppLogsModel.logImportError(t('eagri.update.log.failed', { reason: reasonOf(error) }), null, {}, error)
    }
  }
  await keepBoundaries()
  return leftOut
}

/** The last line of an update; who watches it is told the same, and how much land the farm has now. */
function noteEnd({ more, ...leftOut }: LeftOut): void {
  const faults = toldOf(leftOut)
  const message = [t('eagri.update.log.done'), ...moreLand({ more }), ...faults].join(' ')
  const own = { $and: [currentLand(), { 'land_area.customer': { $ne: 1 } }] }
  const sizes = Fields.find(own, { fields: { size: 1 } }).map(({ size = 0 }) => size)
  const land: LandNow = { fields: sizes.length, hectares: sizes.reduce((sum, size) => sum + size, 0), more }
  AppLogsModel.noteImport(message, null, { land, ...(faults.length > 0 && { leftOut }) })
}

/** The portal as a whole said no, so asking for the next block is of no use. */
const isRefusal = (error: unknown): error is Failure =>
  error instanceof Failure && String(error.error).startsWith('error.')

const reasonOf = (error: unknown) => {
  const { reason, message } = error as Partial<Failure>
  return t(reason || message || 'common.serverError')
}

/** A step that the farm has taken counts for each of its people, whoever took it and however. */
export function markSteps(): void {
  const firstOf = [
    [BADGE.FIRST_EAGRI_LAND_AREA_IMPORTED, EagriLandAreas],
    [BADGE.FIRST_FIELD_IMPORTED, Fields],
    [BADGE.FIRST_CROP, FieldCrops],
    [BADGE.FIRST_ACTIVITY, Activities],
    [BADGE.FIRST_MACHINE, Machines],
  ] as const
  const badges = Users.findOne(me())?.profile?.badges
  for (const [badge, records] of firstOf) {
    // what a GPS unit proposes nobody has written down yet
    const written = badge === BADGE.FIRST_ACTIVITY ? confirmed : {}
    // in this order an index of a large farm's works leads to the first at once
    const order = badge === BADGE.FIRST_ACTIVITY ? { sort: { from_date: -1 } as const } : undefined
    if (!badges?.[badge] && records.findOne(ownedWhere(written), order)) setBadge(me(), badge)
  }
}

interface Order {
  userId: string
  company: string | undefined
  choices: Choices
}

const updates = job<Order & object, UpdateReached & object>(
  'land registry update',
  async ({ company, choices }, running) => {
    try {
      const account = accountOf(companyToAskFor(company).eagri)
      const leftOut = await updateLand(thePortal(), account, choices, running)
      if (running.stopped()) return // by its user, who has the counters already, or by a restart, after which it goes on
      noteEnd(leftOut)
      markAccount(BADGE.EAGRI_CREDENTIALS_ERROR, false)
    } catch (error) {
      if (running.stopped()) return
      AppLogsModel.logImportError(
        t('eagri.update.log.broken', { reason: reasonOf(error) }),
        null,
        { stopped: true },
        error,
      )
      if (isRefusal(error) && error.error !== 'error.general')
        markAccount(BADGE.EAGRI_CREDENTIALS_ERROR, reasonOf(error))
    }
    clearCounters(me())
  },
)

/** For the sample farm, which is there when the server starts. */
export async function updateBeforeStart(portal: Portal): Promise<void> {
  AppLogsModel.noteImportStart()
  noteEnd(await updateLand(portal, accountOf(companyOf(Users.findOne(me()), undefined)?.eagri), {}))
  clearCounters(me())
}

const clearCounters = (userId: string | undefined) => Users.update(userId, { $unset: { 'profile.counters': 1 } })

export const runningUpdates = (userId: string | undefined) =>
  updates.unfinished().filter(({ given }) => given.userId === userId)

/** Two at once would write the same land. */
function updatesOfFarm() {
  const companyId = Users.findOne(me())?.companyId
  return updates
    .unfinished()
    .filter(({ given: { userId } }) => userId === me() || (companyId && Users.findOne(userId)?.companyId === companyId))
}

export function startUpdate(company: string | undefined, choices: Choices): void {
  transact(() => {
    const userId = me()!
    if (updatesOfFarm().length) throw new Failure(409, 'eagri.update.runsAlready')
    const now = new Date()
    Users.update(userId, { $set: { 'profile.counters': { title: null, resetDate: now, lastIncDate: now } } })
    AppLogsModel.noteImportStart()
    updates.start({ userId, company, choices })
  })
}

/** Also one that a colleague has started: while it hangs, nobody can load land. */
export function stopUpdate(): void {
  const running = updatesOfFarm()
  for (const { id } of running) updates.stop(id)
  for (const userId of new Set([me(), ...running.map(({ given }) => given.userId)])) {
    if (!Users.findOne(userId)?.profile?.counters) continue
    const line = t('eagri.update.log.stopped')
    AppLogsModel.log(line, AppLogsModel.TYPE.IMPORT, { stopped: true }, undefined, userId)
    clearCounters(userId)
  }
}

/** An update that has been given up leaves its counters behind, and they would lock the user's companies for good. */
atStart(() => {
  const alive = new Set(updates.unfinished().map(({ given }) => given.userId))
  for (const { _id } of Users.find({ 'profile.counters': { $exists: true } }, { fields: { _id: 1 } }).fetch())
    if (!alive.has(_id)) clearCounters(_id)
})
