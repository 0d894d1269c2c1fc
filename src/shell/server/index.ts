import { currentCaller } from '../../platform/data.ts'
import { answer, pagesMayLoad, removeInTurns, schedule, settings } from '../../platform/server.ts'
import { AppEvents, AppEventsApi } from '../data/appEvents.ts'
import { PushApi, PushTokens } from '../data/pushTokens.ts'

for (const address of Object.values(settings.public.scripts).filter(Boolean)) {
  const { origin } = new URL(address, settings.rootUrl)
  for (const kind of ['script-src', 'connect-src', 'img-src'] as const) pagesMayLoad(kind, origin)
}

answer(AppEventsApi.logAppEvent, (name, details) => {
  AppEvents.insert({ user_id: currentCaller().userId!, created: new Date(), name, details })
})

/** What people did last winter helps nobody, and there is a line for each of their steps. */
const KEPT_DAYS = 90
schedule('40 2 * * *', () =>
  removeInTurns(AppEvents.find({ created: { $lt: new Date(Date.now() - KEPT_DAYS * 86_400_000) } })),
)

answer(PushApi.update, ({ appName, token }) => {
  const device = { appName, token, user_id: currentCaller().userId!, updated: new Date() }
  const known = PushTokens.findOne({ token })
  if (known) PushTokens.update(known._id, { $set: device })
  else PushTokens.insert(device)
})
