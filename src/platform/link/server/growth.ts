import { callersFarm } from '../../accounts/server/throttle.ts'
import { Failure } from '../../methods/failure.ts'
import { settings } from '../../settings/server/settings.ts'
import { type Context, within } from './context.ts'

const MEGABYTE = 1024 * 1024

/** Bytes that the records of each farm have grown by since the month began, or the server started. */
const grown = new Map<string, number>()
let month = ''

/**
 * One farm could otherwise fill the disk in an hour. To be called at the end of a transaction, which a refusal undoes. What the
 * server does by itself, as updates of registers, is never refused.
 */
export function countGrowth(running: Context, bytes: number): void {
  if (!bytes || running.address === 'server') return
  const today = new Date().toISOString().slice(0, 'yyyy-mm'.length)
  if (month !== today) grown.clear()
  month = today
  const farm = within(running, callersFarm)
  const sum = Math.max(0, (grown.get(farm) ?? 0) + bytes)
  if (bytes > 0 && sum > settings.farmRecordsMegabytes * MEGABYTE) throw new Failure(413, 'common.farmRecordsFull')
  grown.set(farm, sum)
}
