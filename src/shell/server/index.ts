import { currentCaller } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { AppEvents, AppEventsApi } from '../data/appEvents.ts'
import { PushApi, PushTokens } from '../data/pushTokens.ts'

answer(AppEventsApi.logAppEvent, (name, details) => {
  AppEvents.insert({ user_id: currentCaller().userId!, created: new Date(), name, details })
})

answer(PushApi.update, ({ appName, token }) => {
  const device = { appName, token, user_id: currentCaller().userId!, updated: new Date() }
  const known = PushTokens.findOne({ token })
  if (known) PushTokens.update(known._id, { $set: device })
  else PushTokens.insert(device)
})
