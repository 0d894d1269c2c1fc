/*
 * Loads the reminders of a record and holds them for the page, by context and then by record id.
 * loadEvents asks the server and commits the answer, which the getter then finds under the same
 * two keys. deleteEvent sends only the removal and leaves the held list alone, so loadEvents has
 * to run again to refresh it.
 */
import type { Module, MutationTree } from 'vuex'
import { type ModuleContext, put } from '../../platform/browser.ts'
import { feedback } from '../../widgets/offers.ts'
import { type ReminderEvent, RemindersApi } from '../data/reminders.ts'
import { SET_ITEMS_BY_CONTEXT_AND_CONTEXT_ID, SET_LOADING } from './mutationTypes.ts'

const state = () => ({
  loading: false,
  /** By kinds of records, and by the record that is open. */
  itemsByContext: {} as Record<string, Record<string, ReminderEvent[]>>,
})
type EventsState = ReturnType<typeof state>
interface Loaded {
  events: ReminderEvent[]
  context: string
  contextId: string
}

const mutations = {
  [SET_LOADING]: put('loading'),
  [SET_ITEMS_BY_CONTEXT_AND_CONTEXT_ID](now, { events, context, contextId }: Loaded) {
    // Other contexts stay, but within this one the new record replaces the former: after 'a',
    // loading 'b' leaves only 'b'.
    now.itemsByContext = { ...now.itemsByContext, [context]: { [contextId]: events } }
  },
} satisfies MutationTree<EventsState>
type Context = ModuleContext<EventsState, typeof mutations>

/** The reminders of the records that are open. */
const eventsStore = {
  state,
  getters: {
    // An empty list can mean no reminders or none loaded yet.
    getEventsByContextAndContextId:
      ({ itemsByContext }) =>
      (context: string, contextId: string): ReminderEvent[] =>
        itemsByContext[context]?.[contextId] ?? [],
  },
  mutations,
  actions: {
    async loadEvents({ commit }: Context, { context, contextId }: Omit<Loaded, 'events'>) {
      // Without both keys nothing is asked and the loading flag is not touched.
      if (!context || !contextId) return
      commit(SET_LOADING, true)
      try {
        const events = await RemindersApi.getByContext.call({ context, context_id: contextId })
        commit(SET_ITEMS_BY_CONTEXT_AND_CONTEXT_ID, { events, context, contextId })
      } catch (failure) {
        // A failure ends here: the caller sees no error, and what was held before stays.
        console.warn(failure)
        feedback('packages.ui.events.components.VOrvEventDialog.notLoaded', 5000)
      } finally {
        commit(SET_LOADING, false)
      }
    },
    /** Fails if the server refuses. */
    deleteEvent: (_, { _id }: Pick<ReminderEvent, '_id'>) => RemindersApi.remove.call({ _id }),
  },
} satisfies Module<EventsState, unknown>
export default eventsStore
