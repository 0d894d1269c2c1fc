import {
  as,
  collection,
  currentCaller,
  date,
  type DocumentOf,
  flag,
  free,
  method,
  publication,
  record,
  t,
  text,
  whole,
} from '../../../platform/data.ts'
import { formatHectares } from '../../../core/data/formatting.ts'
import { getUserEmail } from '../../../accounts/data/userNames.ts'

export const AppLogsSchema = record({
  _id: text().optional(),
  user_id: text().optional(),
  created: date(),
  archived: date().optional().default(null),
  /** The line as people read it. */
  message: text(),
  type: text(),
  /** `error` marks a line that tells of a failure. */
  content: free().optional(),
})

/** The newest start of a run; null where there is none. */
type Since = Date | null | undefined

const EPH = 'eagriImportEPH'
/** The line that begins a run. Runs are told apart by it, so it must never be written in other words. */
const marker = (type?: string | null) =>
  type === EPH ? t('packages.applogs.AppLogs.importEPHtoPF') : t('packages.applogs.AppLogs.importFromPF')

/** One person, or several whose runs are read together. */
type Whose = string | readonly string[] | undefined
const by = (whose: Whose) => (typeof whose === 'string' ? whose : { $in: [...(whose ?? [])] })

const runs = (whose: Whose, withArchived: boolean, type?: string | null) => ({
  user_id: by(whose),
  message: marker(type),
  ...(!withArchived && { archived: null }),
})

/** Where in the program something failed is for its developers. */
export const SHOWN = { 'content.stack': 0 } as const

/** What the server did for a user in its longer works, line by line. Nobody but the server writes here. */
export const AppLogs = collection('Orvana.AppLogs', AppLogsSchema, {
  indexes: ['user_id,created'],
  finders: {
    findLastImportFirstMessage(whose: Whose, withArchived = false, type?: string | null) {
      return this.findOne(runs(whose, withArchived, type), { sort: { created: -1 } })
    },
    findNextImportFirstMessage(after: Date, whose: Whose, withArchived = false, type?: string | null) {
      const later = { ...runs(whose, withArchived, type), created: { $gt: after } }
      return this.findOne(later, { sort: { created: 1 } }) ?? null
    },
    findLastNImports(n: number, whose: Whose, withArchived = false, type?: string | null) {
      return this.find(runs(whose, withArchived, type), { sort: { created: -1 }, limit: n })
    },
    /** The lines of the run that began then. What somebody loads by hand after its end is none of it. */
    findRun(start: Since, whose: Whose, withArchived = false, type?: string | null) {
      if (!start) return this.find({ _id: { $in: [] } })
      const next = this.findNextImportFirstMessage(start, whose, withArchived, type)
      const lines = {
        user_id: by(whose),
        type: type === EPH ? EPH : 'import',
        created: { $gte: start, ...(next && { $lt: next.created }) },
        ...(!withArchived && { archived: null }),
      }
      const ending = { ...lines, $or: [{ 'content.land': { $ne: null } }, { 'content.stopped': true }] }
      const end = this.findOne(ending, { sort: { created: 1 } })
      return this.find({ ...lines, ...(end && { created: { $gte: start, $lte: end.created } }) }, { fields: SHOWN })
    },
  },
})

export type AppLog = DocumentOf<typeof AppLogs>

export const AppLogsApi = {
  PUB: {
    FILTERED: publication('Orvana_AppLogs_Filtered', {
      args: [date().optional(), flag().optional(), text().optional()],
      may: 'signedIn',
    }),
    ALL: publication('Orvana_AppLogs_All', { may: 'signedIn' }),
    LAST: publication('Orvana_AppLogs_Last', { may: 'signedIn' }),
    ALL_LAST_IMPORT: publication('Orvana_AppLogs_LastImport', { may: 'signedIn' }),
  },

  getLastNImports: method('AppLogs_AppLogs_GetLastNImports', {
    args: [record({ n: whole().min(0).max(1000).default(10), type: text().optional() })],
    clean: true,
    may: 'signedIn',
    on: 'server',
    gives: as<AppLog[]>(),
  }),

  /** Notes that something was pasted into a field of the portal's account, never what it was. */
  logCp: method('Orvana_AppLogs_LogCp', {
    args: [text().allowed(['username', 'password', 'subjectId']), text().max(50), text().max(100)],
    may: 'signedIn',
    on: 'server',
  }),
}

/** A land block as far as its line in the log names it. */
export interface LoggedBlock {
  VYMERA?: string | number | null
  ZKOD?: string | null
  CTVEREC?: string | null
  STAV?: string | null
  IDDPB?: string | null
}

type Content = Record<string, unknown>
const TYPE = {
  GENERAL: 'general',
  SYSTEM: 'system',
  USER: 'user',
  IMPORT: 'import',
  EAGRI_IMPORT_EPH: EPH,
  EAGRI_CREDENTIALS_ACTION: 'eagriCredentialsAction',
  ENUMERATION_VALUES_IMPORT: 'enumerationValuesImport',
} as const

function failure(error: unknown): Content {
  if (typeof error === 'string') return { error: true, message: error }
  const { message, reason, stack } = error as { message?: string; reason?: string; stack?: string }
  return { error: true, message, ...(reason && { reason }), stack }
}

/** The import log page finds the block by the sign # and the closing bracket. */
function blockLine({ VYMERA, ZKOD, CTVEREC, STAV, IDDPB }: LoggedBlock): string {
  const state =
    STAV === 'UCINNY' ? t('packages.applogs.AppLogsModel.effective') : t('packages.applogs.AppLogsModel.historic')
  return `${formatHectares(VYMERA)} ha ${ZKOD} ${CTVEREC} (${state}, #${IDDPB}) - `
}

/** The server has a log of its own besides. */
let print: (line: string) => void = () => {}
export function setPrinter(printer: typeof print): void {
  print = printer
}

let latest = 0
/** Lines are read by their times, and many are written within one millisecond. */
const nextTime = () => new Date((latest = Math.max(Date.now(), latest + 1)))

/** Writes the log; for the server's works and methods. */
export const AppLogsModel = {
  TYPE,

  log(message: string, type: string = TYPE.GENERAL, content?: Content, error?: unknown, userId?: string | null): void {
    const details = error ? { content, ...failure(error) } : content
    AppLogs.insert({
      user_id: userId ?? currentCaller().userId,
      created: nextTime(),
      message,
      type,
      ...(details && { content: details }),
    })
  },

  logImport(message: string, block?: LoggedBlock | null, content?: Content): void {
    print((block ? blockLine(block) : '') + message)
    AppLogsModel.noteImport(message, block, content)
  },
  /** Without the server's own log, where a line for each block of each farm would bury all else. */
  noteImport(message: string, block?: LoggedBlock | null, content?: Content): void {
    AppLogsModel.log((block ? blockLine(block) : '') + message, TYPE.IMPORT, content)
  },
  logImportError(message: string, block: LoggedBlock | null | undefined, content: Content | undefined, error: unknown) {
    AppLogsModel.logImport(message, block, { ...content, ...failure(error) })
  },
  /** The first line of a run of updates from the land registry. */
  noteImportStart: (): void => AppLogsModel.noteImport(marker()),
  /** The first line of a report to the portal. */
  noteExportStart: (): void => AppLogsModel.log(marker(EPH), EPH),

  logEagriCopy(field: string, actionType: string, sourceForm: string): void {
    print(`EAGRI credentials ${field} ${actionType} action by ${getUserEmail(currentCaller().userId)}`)
    AppLogsModel.log(field, TYPE.EAGRI_CREDENTIALS_ACTION, { sourceForm, actionType })
  },
}
