import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { date, flag, free, list, record, text, whole } from '../../../platform/data.ts'
import { QueueState } from '../tables/queueStates.ts'

/** What a request is about; resolvers may add to it. */
export interface QueuedData {
  /** Which extract is wanted, and the id of what it is about. */
  orv_type?: string
  orv_type_id?: string
  nazev?: string
  /** Area and number of a sheet, which may have been asked for by its id alone. */
  sheet_number?: string
  /** Kč; known once the office has prepared the extract. */
  cena?: number
}
export interface QueueMessage {
  /** One of `CuzkMessageLevel`. */
  level: string
  message: string
}

const { archived: _archived, updated: _updated, ...base } = SchemaDefs.base()

/** An extract that is paid for at the cadastral office. */
export const QueueSchema = record({
  ...base,
  /** The office's own number of the prepared extract; whoever approves the price copies it. */
  report_id: text().max(100).default('').label('cuzk.queue.reportId'),
  data: free<QueuedData>()
    .default(() => ({}))
    .label('cuzk.queue.data'),
  state: whole().default(QueueState.READY).label('cuzk.queue.state'),
  resolver: text().max(100).default('').label('cuzk.queue.resolver'),
  resolver_settings: free().optional().label('cuzk.queue.resolverSettings'),
  last_update: date().optional().label('cuzk.queue.lastUpdate'),
  created: base.created.label('cuzk.queue.created'),
  approved_by: text().default('').label('cuzk.queue.approvedBy'),
  approved_by_id: text().default('').label('cuzk.queue.approvedById'),
  /** Whose account at the office it was prepared with. */
  prepared_by: text().optional(),
  /** That account's name. The office shows a report to no other. */
  prepared_with: text().optional(),
  /** Name of the account that was asked to pay; from then on the report may be charged. */
  charged_to: text().optional(),
  /** Made by the periodic check of a parcel. */
  check_changes: flag().default(false).label('cuzk.queue.checkChanges'),
  /** The price was agreed to beforehand. */
  automatic_approvement: flag().default(false).label('cuzk.queue.automaticApprovement'),
  /** When the farm had last bought the same, on the day on which this one was prepared. */
  same_bought: date().optional(),
  messages: list(free<QueueMessage>().label('cuzk.queue.message'))
    .max(10_000)
    .default(() => [])
    .label('cuzk.queue.messages'),
})
