/*
 * Keeps one page of the events of a single machine, implement or holder, with the filters that
 * pick them. Mutations set the owner, the filters and the page; getRecords then reads them from
 * the state, asks the server and commits the rows with their total. Changing a filter asks for
 * nothing by itself, so getRecords has to be dispatched after it. Archiving an event ends in the
 * same reload.
 */
import type { Module, MutationTree } from 'vuex'
import { latest, type ModuleContext, put } from '../../platform/browser.ts'
import { type TrackersEvent, TrackersEventsApi } from '../data/trackersEvents.ts'
import { machinesMutationTypes as type } from './mutationTypes.ts'
import { nameGetters, pagedState, type Pagination, pagination } from './pagedTable.ts'

type IdField = 'machine_id' | 'implement_id' | 'holder_id'

const state = () => ({
  ...pagedState<TrackersEvent>('date', 5),
  /** Kinds of events; without any, all of them. */
  eventTypesSelect: [] as string[],
  dateFrom: null as Date | null,
  dateTo: null as Date | null,
  /** Whose events these are. */
  id: null as string | null,
  idField: null as IdField | null,
})
export type EventsState = ReturnType<typeof state>

const asking = latest()

/** Other events have a first page of their own. */
const anew =
  <K extends keyof EventsState>(member: K) =>
  (to: EventsState, value: EventsState[K]): void => {
    to[member] = value
    to.page = 1
  }

const mutations = {
  [type.SET_ITEMS]: put('items'),
  [type.SET_TOTAL_ITEMS]: put('totalItems'),
  [type.SET_LOADING]: put('loading'),
  [type.SET_SHOW_ARCHIVED]: anew('showArchived'),
  [type.SET_EVENT_TYPES_SELECT]: anew('eventTypesSelect'),
  [type.SET_DATE_FROM]: anew('dateFrom'),
  [type.SET_DATE_TO]: anew('dateTo'),
  // The asked page goes through the same function that builds the request, so both hold the same
  // members.
  [type.SET_PAGINATION]: (to, asked: Pagination) => void Object.assign(to, pagination(asked)),
  // Setting the same id again keeps the rows and the page.
  [type.SET_ID_FIELD](to, { id, idField }: { id: string; idField: IdField }) {
    // one machine's events are not to stand under another's name while they load
    if (id !== to.id) Object.assign(to, { items: [], totalItems: 0, page: 1 })
    Object.assign(to, { id, idField })
  },
  setFailure: put('failure'),
} satisfies MutationTree<EventsState>
type Context = ModuleContext<EventsState, typeof mutations>

async function getRecords({ commit, state: now }: Context, asked?: Pagination): Promise<void> {
  commit(type.SET_LOADING, true)
  if (asked) commit(type.SET_PAGINATION, asked)
  // Read only after the pagination is committed, since the state is live: taken any earlier, the
  // request would ask for the previous page.
  const { eventTypesSelect: eventTypes, showArchived, dateFrom, dateTo, id, idField } = now
  const request = { eventTypes, showArchived, dateFrom, dateTo, id, idField, ...pagination(now) }
  await asking(TrackersEventsApi.getEvents.call(request), ({ items, totalItems }) => {
    commit(type.SET_ITEMS, items)
    commit(type.SET_TOTAL_ITEMS, totalItems)
  })
  const { ready, failure } = asking.state
  commit('setFailure', failure)
  // With neither an answer nor a failure the question is still open, so the table goes on loading.
  if (ready || failure) commit(type.SET_LOADING, false)
}

const eventsDataTableStore = {
  state,
  getters: { ...nameGetters, pagination },
  mutations,
  actions: {
    getRecords,

    /** Rejects with the server's reason, as its twin does. */
    async archiveEvent(context: Context, _id: string) {
      // A refusal throws here, so the list is reloaded only after a success. The reload is not
      // awaited: the caller hears of the archiving, not of the new rows.
      await TrackersEventsApi.archiveEvent.call({ _id })
      void getRecords(context)
    },
    async unarchiveEvent(context: Context, _id: string) {
      await TrackersEventsApi.unarchiveEvent.call({ _id })
      void getRecords(context)
    },
  },
} satisfies Module<EventsState, unknown>
export default eventsDataTableStore
