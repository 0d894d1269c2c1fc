import { as, collection, date, method, Patterns, record, text } from '../../platform/data.ts'

export const CustomerMessagesSchema = record({
  _id: text().optional(),
  email: text().max(254).pattern(Patterns.email).label('Email'),
  name: text().max(200).optional().label('Jméno'),
  created: date()
    .default(() => new Date())
    .label('')
    .hint({ hidden: true }),
  phone: text().max(50).optional().label('Telefon'),
  message: text().max(10_000).optional().label('S čím vám můžeme pomoci?').hint({ rows: 3 }),
  user_id: text().optional(),
  company_id: text().optional().hint({ hidden: true }),
})

const COLLECTION_NAME = 'Kelmora.CustomerMessages'

/** What people have asked customer support. */
export const CustomerMessages = Object.assign(collection(COLLECTION_NAME, CustomerMessagesSchema), { COLLECTION_NAME })

export const SupportRequestSchema = CustomerMessagesSchema.pick('name', 'email', 'phone', 'message')

export const SupportApi = {
  /** Also for visitors: who can't sign in needs help most. */
  submitRequest: method('Orv_SupportApi_SubmitRequest', {
    args: [SupportRequestSchema],
    may: 'everyone',
    on: 'server',
    /** False where the server has no way to send mails. */
    gives: as<boolean>(),
  }),
}
