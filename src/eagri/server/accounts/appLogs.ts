import { currentCaller } from '../../../platform/data.ts'
import { answer, publish } from '../../../platform/server.ts'
import { AppLogs, AppLogsApi, AppLogsModel, setPrinter, SHOWN } from '../../data/portal/appLogs.ts'

setPrinter(line => console.log(line))

const me = () => currentCaller().userId
const mine = () => ({ user_id: me() ?? { $in: [] }, archived: null })
const newest = { sort: { created: -1 }, fields: SHOWN } as const

const { PUB } = AppLogsApi
publish(PUB.FILTERED, (start, withArchived, type) => AppLogs.findRun(start, me(), withArchived ?? false, type))
publish(PUB.ALL, () => AppLogs.find(mine(), { ...newest, limit: 1000 }))
publish(PUB.LAST, () => AppLogs.find(mine(), { ...newest, limit: 1 }))
publish(PUB.ALL_LAST_IMPORT, () => AppLogs.findRun(AppLogs.findLastImportFirstMessage(me())?.created, me()))

answer(AppLogsApi.getLastNImports, ({ n, type }) => (n ? AppLogs.findLastNImports(n, me(), false, type).fetch() : []))
answer(AppLogsApi.logCp, (field, action, form) => AppLogsModel.logEagriCopy(field, action, form))
