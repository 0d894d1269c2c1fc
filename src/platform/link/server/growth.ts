import { callersFarm } from '../../accounts/server/throttle.ts'
import { collections } from '../../documents/collection.ts'
import { farmIn, lengthOf, written } from '../../documents/server/engine.ts'
import type { Document } from '../../documents/types.ts'
import { diskFull, isDiskFull } from '../../files/server/disk.ts'
import { Failure } from '../../methods/failure.ts'
import { settings } from '../../settings/server/settings.ts'
import { type Context, within } from './context.ts'

const MEGABYTE = 1024 * 1024

/** Bytes that the records of each farm have grown by since the month began, or the server started. */
const grown = new Map<string, number>()
let month = ''

/** The same since the disk is full, when each has one megabyte left: to sign in and to delete takes some, too. */
const grownSinceFull = new Map<string, number>()

/** By farm and kind: the room that was left when its records were measured, less what has come since. */
const left = new Map<string, number>()
/** A short record has to be read as well. */
const LEAST = 500

/**
 * One farm could otherwise fill the disk in an hour, and many of them together. To be called at the end of a transaction,
 * which a refusal undoes. What the server does by itself, as updates of registers, is never refused.
 */
export function countGrowth(running: Context, bytes: number): void {
  if (running.address === 'server') return
  const today = new Date().toISOString().slice(0, 'yyyy-mm'.length)
  if (month !== today) [grown, left].forEach(counts => counts.clear())
  month = today
  const farm = within(running, callersFarm)
  countKinds(farm)
  if (!bytes) return
  if (!isDiskFull()) grownSinceFull.clear()
  else if (!grow(grownSinceFull, farm, bytes, 1)) throw diskFull()
  if (!grow(grown, farm, bytes, settings.farmRecordsMegabytes)) throw new Failure(413, 'common.farmRecordsFull')
}

function grow(sums: Map<string, number>, farm: string, bytes: number, megabytes: number): boolean {
  const sum = Math.max(0, (sums.get(farm) ?? 0) + bytes)
  if (bytes > 0 && sum > megabytes * MEGABYTE) return false
  sums.set(farm, sum)
  return true
}

/**
 * All machines or all people of a farm are often read at once, and everybody else waits meanwhile. So a farm has only so much
 * of each kind, but for those that grow with the years.
 */
function countKinds(farm: string): void {
  for (const [name, { length, isNew }] of growthByKind()) {
    if (length <= 0) continue
    const kind = `${farm} ${name}`
    let room = (left.get(kind) ?? 0) - length
    if (room < 0) room = roomFor(name, farm)
    // what is there can still be changed, archived and deleted
    if (room < (isNew ? 0 : -mostOfKind() / 4)) throw kindFull()
    left.set(kind, room)
  }
}

const mostOfKind = () => settings.farmKindMegabytes * MEGABYTE
const roomFor = (name: string, farm: string) => mostOfKind() - lengthOf(collections.get(name)!, farm, LEAST)
const kindFull = () => new Failure(413, 'common.farmKindFull')

/** For whoever adds so many records at once that others would wait while they are written, only to be undone. */
export function mustHaveRoom({ name }: { name: string }, records: number): void {
  if (records * LEAST > Math.max(0, roomFor(name, callersFarm()))) throw kindFull()
}

function growthByKind(): Map<string, { length: number; isNew: boolean }> {
  const kinds = new Map<string, { length: number; isNew: boolean }>()
  for (const { collection: name, before, after } of written()) {
    const of = collections.get(name)!
    if (of.grows || !farmIn(of)) continue
    const { length, isNew } = kinds.get(name) ?? { length: 0, isNew: false }
    kinds.set(name, { length: length + lengthOfOne(after) - lengthOfOne(before), isNew: isNew || !before })
  }
  return kinds
}

const lengthOfOne = (document: Document | undefined) =>
  document ? Math.max(LEAST, JSON.stringify(document).length) : 0
