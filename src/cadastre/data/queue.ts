import { endOfDay, startOfDay } from '../../core/data/dates.ts'
import { PaginationSchema } from '../../core/data/schemas/defs.ts'
import {
  as,
  collection,
  companyWiseIdQuery,
  type DocumentOf,
  list,
  method,
  number,
  publication,
  record,
  securityQueryWrapper,
  text,
} from '../../platform/data.ts'
import type { Extract } from './extracts.ts'
import { QueueSchema } from './schemas/queue.ts'
import { QueueState } from './tables/queueStates.ts'

/** What the office hands over for a request: one of the three, as its service names them. */
export interface Delivered {
  VypisZKatastruNemovitosti?: Extract
  InformaceOParcelach?: { KATASTRY: Extract[] }
  PrehledVlastnictvi?: Extract
}

type User = { _id: string }
export type State = (typeof QueueState)[keyof typeof QueueState]

/** Requests for extracts that cost money. Only the server writes them; `updateState` and what asks for none knows no owner. */
export const Queue = collection('Orvana.Cuzk.Queue', QueueSchema, {
  grows: true,
  indexes: ['company_id,last_update', 'user_id', 'state'],
  finders: {
    QUEUE_COLLECTION: 'Orvana.Cuzk.Queue',

    /** Whether such an extract was asked for on that day already. */
    findOneByTypeAndIdAndDateAndCheckChanges(
      type: string,
      typeId: string,
      date: Date,
      checkChanges: boolean,
      user: User,
    ) {
      const made = { created: { $gte: startOfDay(date), $lte: endOfDay(date) }, check_changes: checkChanges }
      const about = { 'data.orv_type': type, 'data.orv_type_id': typeId }
      return this.findOne(securityQueryWrapper({ ...about, ...made }, user._id))
    },
    findById(id: string, user: User) {
      return this.findOne(companyWiseIdQuery(id, user._id))
    },
    findAllForAutomaticApprovement() {
      return this.find({ state: QueueState.WAITING_FOR_APPROVED, automatic_approvement: true })
    },

    approveItem(id: string | undefined): void {
      if (id) this.updateState([{ _id: id }], QueueState.APPROVED)
    },
    setErrorItem(id: string | undefined): void {
      if (id) this.updateState([{ _id: id }], QueueState.ERROR)
    },
    cancelItem(id: string | undefined): void {
      if (id) this.updateState([{ _id: id }], QueueState.CANCEL)
    },
    updateState(items: readonly { _id: string }[], state: State): void {
      const ids = items.map(({ _id }) => _id)
      this.update({ _id: { $in: ids } }, { $set: { state, last_update: new Date() } }, { multi: true })
    },
  },
})
export type QueuedItem = DocumentOf<typeof Queue>

const seeing = { may: 'real_estates.view', clean: true } as const
const paying = { may: 'real_estate.edit', clean: true, on: 'server' } as const

/** Of a request that comes back from a list only its id counts. */
const One = record({ _id: text() })
const ids = () => list(text()).optional()

export const QueueApi = {
  PUB: {
    /** A page of the farm's requests, or of those that are named. */
    ALL: publication('Orvana_Cuzk_QueueAll', { args: [PaginationSchema, ids()], ...seeing }),
  },
  getTotalCount: method('Cuzk_Queue_GetTotalCountOfItems', {
    args: [record({ ids: ids() })],
    ...seeing,
    on: 'server',
    gives: as<number>(),
  }),
  /** Agrees to the price that the caller has seen: the extract is bought, unless it has become dearer. */
  approve: method('Orvana_Cuzk_ApproveQueuedItem', { args: [One.extend({ price: number().optional() })], ...paying }),
  cancel: method('Orvana_Cuzk_CancelQueuedItem', { args: [One], ...paying }),
  /** What a request has brought. */
  getData: method('Cuzk_Data_GetData', { args: [One], ...seeing, on: 'server', gives: as<{ data?: Delivered }>() }),
  /** What the codes of rights in an overview of property mean. */
  getOperationTypes: method('Cuzk_Data_GetOperationTypes', {
    args: [],
    may: 'real_estates.view',
    on: 'server',
    gives: as<{ code: string; name: string }[]>(),
  }),
}
