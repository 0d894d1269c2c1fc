// Nothing in this program calls what stands here: callers outside it do, by these names, and load this file for them. So
// neither the names nor what they are given and answer may change.
import { writeDate } from '../../core/data/dates.ts'
import { asked, LoggerRecordsArchive as theLoggerRecordsArchive, post } from './loggerRecordsArchive.ts'

export const LoggerRecordsArchive = Object.assign(theLoggerRecordsArchive, {
  /** Has the service load the records of these units; false if it could not. */
  async loadFromArchive(ids: readonly string[], from: Date | undefined, to = new Date()): Promise<boolean> {
    const time = (date: Date) => writeDate(date, 'yyyy-MM-dd HH:mm:ss')
    const units = asked(ids, from)
    if (!units || !from) return true
    return !!(await post('/archive/loadData', { logger_ids: units, from: time(from), to: time(to) }))
  },
})
