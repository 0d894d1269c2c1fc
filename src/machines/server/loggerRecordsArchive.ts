/*
 * Asks an outside archive for older logger records over HTTP and turns the dates in its answer
 * back into Date objects. getDataFromArchive first lets asked() decide whether a request makes
 * sense, then sends it through post(). A refusal, a failed request or an unreadable body ends as
 * an object without records and not as an exception, so callers must allow for records being
 * absent.
 */
import { download, settings } from '../../platform/server.ts'
import type { LoggerRecord } from '../data/loggerRecords.ts'

const { archive } = settings

type Answer = { records?: LoggerRecord[] } & Record<string, unknown>

/** Older records, which an outside service keeps. Whoever asks goes on with what there is should it not answer. */
export const LoggerRecordsArchive = {
  isSet: (): boolean => !!archive.apiUrl && !!archive.key,

  async getDataFromArchive(
    ids: readonly string[],
    from: Date | undefined,
    to = new Date(),
    filters: object = {},
    options: object = {},
  ): Promise<Answer> {
    const units = asked(ids, from)
    // asked() has already refused a missing start; the second check is there for the type of from
    // below.
    if (!units || !from) return {}
    const times = { from: from.toISOString(), to: to.toISOString() }
    const response = await post('/archive/getData', { logger_ids: units, ...times, filters, options })
    // A body that is not JSON is logged, and as console.error returns undefined, it becomes the
    // empty object.
    const answer = ((await response?.json().catch(console.error)) ?? {}) as Answer
    if (!Array.isArray(answer.records)) return answer
    console.log('The archive gave', answer.records.length, 'records')
    // JSON has no dates and brings them as strings.
    const date = (value: Date | string) => (typeof value === 'string' ? new Date(value) : value)
    return {
      ...answer,
      records: answer.records.map(record => ({
        ...record,
        logger_date: date(record.logger_date),
        local_date: date(record.local_date),
      })),
    }
  },
}

/** The units to ask for; nothing when there is nothing to ask, or nobody. */
export function asked(ids: readonly string[], from: Date | undefined): string[] | undefined {
  const units = ids.filter(Boolean)
  // Without a start it ends silently, while the other refusals are logged.
  if (!from) return undefined
  if (!units.length) console.log('The archive is asked for no units')
  else if (!archive.apiUrl || !archive.key) console.error('The archive of GPS records is not set')
  else if (settings.environment !== 'production') console.log('The archive is asked in production alone')
  else return units
  return undefined
}

export async function post(
  path: string,
  body: { logger_ids: string[]; [other: string]: unknown },
): Promise<Response | undefined> {
  console.log('The archive is asked for', JSON.stringify(body.logger_ids))
  try {
    const response = await download(archive.apiUrl + path, {
      method: 'POST',
      headers: { Authorization: `Bearer ${archive.key}`, 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
      patience: 60_000,
    })
    // Thrown into the catch below, so that an error status and a broken connection look alike to
    // the caller.
    if (!response.ok) throw new Error(`HTTP ${response.status}`)
    return response
  } catch (error) {
    console.error('The archive did not answer:', error)
    return undefined
  }
}
