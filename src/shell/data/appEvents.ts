import { collection, date, free, method, record, smallerThan, text } from '../../platform/data.ts'

/** What people do with the program, and on which devices: one record an event. */
export const AppEvents = collection(
  'Orvana.AppEvents',
  record({ _id: text().optional(), user_id: text(), created: date(), name: text(), details: free().optional() }),
  { indexes: ['created'] },
)

export const AppEventsApi = {
  logAppEvent: method('Orvana_User_LogAppEvent', {
    args: [text().max(100), free().check(smallerThan(20_000, 'common.badArguments')).optional()],
    may: 'signedIn',
    on: 'server',
  }),
}
