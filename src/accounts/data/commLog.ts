import {
  collection,
  date,
  free,
  list,
  method,
  Patterns,
  publication,
  record,
  text,
  userIsInGroup,
} from '../../platform/data.ts'

/** A mail of the customer communication, and what became of it. */
export const CommLogSchema = record({
  _id: text().optional(),
  user_id: text().optional(),
  processed_at: date().optional(),
  /** The step of the communication that sent the mail. */
  step_id: text(),
  /** The mail's id at the mail service, by which later events are told. */
  mail_id: text().optional(),
  recipient_mail: text().optional(),
  subject: text().optional(),
  body: text().optional(),
  badges: free().optional(),
  events: list(free()).optional(),
})

export const CommLog = Object.assign(
  collection('Orvana.Users.CommLog', CommLogSchema, {
    indexes: ['mail_id', 'user_id'],
  }),
  { PUB: { ADMIN_ALL: publication('Orvana_SupportAgent_CommLogAll', { may: () => userIsInGroup('admins') }) } },
)

export const MessengerApi = {
  /** Mails an error report to the developers. What fails for an ordinary user is mailed by the server itself. */
  sendError: method('Orvana_Messenger_SendError', {
    args: [record({ email: text().pattern(Patterns.email), subject: text(), message: text() })],
    may: () => userIsInGroup('admins', 'devs'),
    on: 'server',
  }),
}
