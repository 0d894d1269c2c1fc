import { collection, date, method, record, text } from '../../platform/data.ts'

/** Phones that take notices, each with the user who signed in on it last. */
export const PushTokens = collection(
  'Orvana.PushTokens',
  record({ _id: text().optional(), token: text(), appName: text(), user_id: text(), updated: date() }),
  { indexes: ['token', 'user_id'] },
)

export const PushApi = {
  /** The user is taken from the connection, whoever is named. */
  update: method('raix:push-update', {
    args: [record({ appName: text().max(50), token: text().max(4096), userId: text().optional() })],
    may: 'signedIn',
    on: 'server',
  }),
}
