import { Users } from '../../../accounts/data/users.ts'
import { currentCaller, userIsInRoleOrIsCompanyAdmin } from '../../../platform/data.ts'
import { answer, publish } from '../../../platform/server.ts'
import { AppLogs, AppLogsApi, AppLogsModel, setPrinter, SHOWN } from '../../data/portal/appLogs.ts'

// a line break in what somebody has sent would begin a line that looks like one of the server's own
setPrinter(line => console.log(line.replace(/[\p{Cc}\p{Zl}\p{Zp}]+/gu, ' ')))

const me = () => currentCaller().userId
const mine = () => ({ user_id: me() ?? { $in: [] }, archived: null })
const newest = { sort: { created: -1 }, fields: SHOWN } as const

/** Whoever loads land follows what his colleagues have loaded: it is the same land. */
function loaders(type?: string | null): string[] {
  const { userId, user } = currentCaller()
  if (!userId) return []
  const isShared = type !== AppLogsModel.TYPE.EAGRI_IMPORT_EPH && userIsInRoleOrIsCompanyAdmin('fields.edit')
  if (!isShared || !user?.companyId) return [userId]
  return Users.find({ companyId: user.companyId }, { fields: { _id: 1 } }).map(({ _id }) => _id)
}

const { PUB } = AppLogsApi
publish(
  PUB.FILTERED,
  (start, withArchived, type) => AppLogs.findRun(start, loaders(type), withArchived ?? false, type),
  'as asked',
)
publish(PUB.ALL, () => AppLogs.find(mine(), { ...newest, limit: 1000 }))
publish(PUB.LAST, () => AppLogs.find(mine(), { ...newest, limit: 1 }))
publish(
  PUB.ALL_LAST_IMPORT,
  () => AppLogs.findRun(AppLogs.findLastImportFirstMessage(loaders())?.created, loaders()),
  'as asked',
)

answer(AppLogsApi.getLastNImports, ({ n, type }) =>
  n ? AppLogs.findLastNImports(n, loaders(type), false, type).fetch() : [],
)
answer(AppLogsApi.logCp, (field, action, form) => AppLogsModel.logEagriCopy(field, action, form))
