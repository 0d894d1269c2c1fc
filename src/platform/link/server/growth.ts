import { callersFarm } from '../../accounts/server/throttle.ts'
import { type AnyCollection, collection, collections } from '../../documents/collection.ts'
import { farmIn, lengthOf, written } from '../../documents/server/engine.ts'
import type { Document } from '../../documents/types.ts'
import type { Noted } from '../../documents/server/transactions.ts'
import { diskFull, isDiskFull } from '../../files/server/disk.ts'
import { Failure } from '../../methods/failure.ts'
import { record, text, whole } from '../../schema/schema.ts'
import { weightOf } from '../../schema/sizes.ts'
import { settings } from '../../settings/server/settings.ts'
import { type Context, within } from './context.ts'

const MEGABYTE = 1024 * 1024

/** Bytes that the records of each farm have grown by since the month began. */
const grown = new Map<string, number>()
const thisMonth = () => new Date().toISOString().slice(0, 'yyyy-mm'.length)
let month = ''

/** The same as it outlasts the server, by farm. It is written anew after each hundredth of what a farm may have. */
const Growths = collection('Growths', record({ _id: text().optional(), month: text(), bytes: whole() }))
const kept = new Map<string, number>()

/** A restart would otherwise give each farm its month anew. */
export function readGrowth(): void {
  month = thisMonth()
  for (const counts of [grown, kept]) {
    counts.clear()
    for (const { _id, bytes } of Growths.find({ month }).frozen()) counts.set(_id, bytes)
  }
}

function keepGrowth(farm: string): void {
  const bytes = grown.get(farm)!
  if (Math.abs(bytes - (kept.get(farm) ?? 0)) < (settings.farmRecordsMegabytes * MEGABYTE) / 100) return
  kept.set(farm, bytes)
  Growths.update(farm, { $set: { month, bytes } }, { upsert: true })
}

/** The same since the disk is full, when each has one megabyte left: to sign in and to delete takes some, too. */
const grownSinceFull = new Map<string, number>()

/** By farm and kind: the room that was left when its records were measured, less what has come since. */
const left = new Map<string, number>()

/** How the weight of one record counts against the room for its kind. */
interface Weighing {
  /** Characters that don't count. */
  free: number
  /** A short record has to be read as well. */
  least: number
  /** How many times `FARM_KIND_MB` a farm may have. */
  room: number
}
const READ_WHOLE: Weighing = { free: 0, least: 500, room: 1 }
/**
 * Of what grows with the years some hundred are read at once. Most work weighs less than two thousand characters, and 100,000 if
 * it is on all fields of a large farm: of those there is room for 500.
 */
const READ_IN_PORTIONS: Weighing = { free: 10_000, least: 0, room: 10 }
const weighingOf = (of: AnyCollection) => (of.grows ? READ_IN_PORTIONS : READ_WHOLE)

/**
 * One farm could otherwise fill the disk in an hour, and many of them together. To be called at the end of a transaction,
 * which a refusal undoes. What the server does by itself, as updates of registers, is never refused.
 */
export function countGrowth(running: Context, bytes: number): void {
  if (running.address === 'server') return
  if (month !== thisMonth()) [grown, kept, left].forEach(counts => counts.clear())
  month = thisMonth()
  const farm = within(running, callersFarm)
  countKinds(farm)
  if (!bytes) return
  if (!isDiskFull()) grownSinceFull.clear()
  else if (!grow(grownSinceFull, farm, bytes, 1)) throw diskFull()
  if (!grow(grown, farm, bytes, settings.farmRecordsMegabytes)) throw new Failure(413, 'common.farmRecordsFull')
  keepGrowth(farm)
}

function grow(sums: Map<string, number>, farm: string, bytes: number, megabytes: number): boolean {
  const sum = Math.max(0, (sums.get(farm) ?? 0) + bytes)
  if (bytes > 0 && sum > megabytes * MEGABYTE) return false
  sums.set(farm, sum)
  return true
}

/**
 * All machines or all people of a farm are often read at once, and everybody else waits meanwhile. So a farm has only so much
 * of each kind, and of those that grow with the years only so many long ones.
 */
function countKinds(farm: string): void {
  for (const [name, { length, isNew }] of growthByKind()) {
    if (length <= 0) continue
    const kind = `${farm} ${name}`
    let room = (left.get(kind) ?? 0) - length
    if (room < 0) room = roomFor(name, farm)
    // what is there can still be changed, archived and deleted
    if (room < (isNew ? 0 : -mostOf(name) / 4)) throw kindFull()
    left.set(kind, room)
  }
}

const mostOf = (kind: string) => weighingOf(collections.get(kind)!).room * settings.farmKindMegabytes * MEGABYTE
function roomFor(kind: string, farm: string): number {
  const of = collections.get(kind)!
  return mostOf(kind) - lengthOf(of, farm, weighingOf(of))
}
const kindFull = () => new Failure(413, 'common.farmKindFull')

/** For whoever adds so many records at once that others would wait while they are written, only to be undone. */
export function mustHaveRoom({ name }: { name: string }, records: number): void {
  if (records * READ_WHOLE.least > Math.max(0, roomFor(name, callersFarm()))) throw kindFull()
}

function growthByKind(): Map<string, { length: number; isNew: boolean }> {
  // of what was written again and again only the beginning and the end count
  const changed = new Map<string, Pick<Noted, 'collection' | 'before' | 'after'>>()
  for (const { collection: name, id, before, after } of written()) {
    const key = `${name} ${id}`
    changed.set(key, { collection: name, before: changed.has(key) ? changed.get(key)!.before : before, after })
  }
  const kinds = new Map<string, { length: number; isNew: boolean }>()
  for (const { collection: name, before, after } of changed.values()) {
    const of = collections.get(name)!
    if (!farmIn(of)) continue
    const weighing = weighingOf(of)
    const { length, isNew } = kinds.get(name) ?? { length: 0, isNew: false }
    const more = weight(after, weighing) - weight(before, weighing)
    kinds.set(name, { length: length + more, isNew: isNew || !before })
  }
  return kinds
}

const weight = (document: Document | undefined, { free, least }: Weighing) =>
  document ? Math.max(least, weightOf(JSON.stringify(document)) - free) : 0
