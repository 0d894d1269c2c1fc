import { callersFarm } from '../../accounts/server/throttle.ts'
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

/**
 * One farm could otherwise fill the disk in an hour, and many of them together. To be called at the end of a transaction,
 * which a refusal undoes. What the server does by itself, as updates of registers, is never refused.
 */
export function countGrowth(running: Context, bytes: number): void {
  if (!bytes || running.address === 'server') return
  const today = new Date().toISOString().slice(0, 'yyyy-mm'.length)
  if (month !== today) grown.clear()
  month = today
  const farm = within(running, callersFarm)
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
