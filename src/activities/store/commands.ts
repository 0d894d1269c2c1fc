/*
 * Store actions that fetch lists and sums into the state and send commands for single records.
 * Fetched values are committed only when an answer has come, so a failed request leaves the
 * earlier ones in place. Statistics are sorted by the order kept in the user's view settings, and
 * a row moved by hand writes that order back. Commands for a record run through `done`, which
 * turns a rejected promise into a message and false.
 */
import { RegisterLookUps } from '../../eagri/data/codeLists/lookUps.ts'
import { UsersApi } from '../../accounts/data/usersApi.ts'
import { answered, latest } from '../../platform/browser.ts'
import { type Failure, textTable } from '../../platform/data.ts'
import { feedback } from '../../widgets/offers.ts'
import { ActivitiesApi } from '../data/activities.ts'
import type { ActivityFilter } from '../data/schemas/filters.ts'
import { knownOf } from '../data/selectedActivities.ts'
import { UserActivitiesApi } from '../data/userActivities.ts'
import type { ActivitiesContext } from './mutations.ts'
import { activitiesMutationTypes as type } from './mutationTypes.ts'

interface OneRecord {
  id: string
}

/** True when it is done; a failure is told. */
export async function done(work: Promise<unknown>, complain: (failure: unknown) => unknown): Promise<boolean> {
  try {
    await work
    return true
  } catch (failure) {
    console.error(failure)
    complain(failure)
    return false
  }
}
const complaint = textTable('packages.ui-vue-store.components.activitiesStore.feedbacks.', [
  'activityNotArchived',
  'activityNotDeleted',
])
/**
 * The reason that came with the failure is shown if the record was changed meanwhile or if it
 * starts with `activities.merge.` or `activities.list.`; `activities.other` would give way to the
 * text for `otherwise`. An ordinary Error has neither field and gets that text too.
 */
function whyOf(failure: unknown, otherwise: 'activityNotArchived' | 'activityNotDeleted'): string {
  const { error, reason } = failure as Partial<Failure>
  const isExplained = error === 'common.changedMeanwhile' || /^activities\.(merge|list)\./.test(reason ?? '')
  return isExplained && reason ? reason : complaint(otherwise)
}
const notArchived = (failure: unknown) => feedback(whyOf(failure, 'activityNotArchived'), 6000)
/** A part of a merged record says itself what is to be done first. */
const notDeleted = (failure: unknown) => feedback(whyOf(failure, 'activityNotDeleted'), 6000)
const notChanged = () => feedback('packages.ui-vue-store.components.activitiesStore.feedbacks.activityNotChanged')
export const Complaints = { notArchived, notDeleted }

interface ListViews {
  statisticsOrder?: string[]
}
async function listViews(): Promise<ListViews | undefined> {
  const me = await UsersApi.me.call()
  return (me?.profile?.views as { activities?: ListViews } | undefined)?.activities
}

const statistics = latest()

/** Lists, sums, and what cards offer for a single record. */
export const commandActions = {
  async loadHarmfulOrganismsOptions({ commit }: ActivitiesContext): Promise<void> {
    const found = await answered(RegisterLookUps.getHarmfulOrganismsOptions.call())
    if (found) commit(type.SET_HARMFUL_ORGANISMS, found.answer)
  },
  async fetchUserActivities({ commit }: ActivitiesContext): Promise<void> {
    const found = await answered(UserActivitiesApi.getUserActivities.call())
    if (found) commit(type.SET_USER_ACTIVITIES, found.answer)
  },

  async loadStatistics({ state, commit }: ActivitiesContext): Promise<void> {
    const filters = state.statisticsFilters as ActivityFilter | null
    if (!filters || !Object.keys(filters).length) return
    commit(type.SET_STATISTICS_LOADING, true)
    const asked = Promise.all([listViews(), ActivitiesApi.getStatistics.call(filters)])
    await statistics(asked, ([views, rows]) => {
      const order = views?.statisticsOrder ?? []
      // Rows that the kept order doesn't name share the last place and stay in the order of the
      // answer, as sorting is stable. With the order b, a the rows a, c, b get 1, 2, 0 and become
      // b, a, c.
      const place = (id: string) => (order.includes(id) ? order.indexOf(id) : order.length)
      commit(
        type.SET_STATISTICS,
        order.length ? [...rows].sort((one, other) => place(one._id) - place(other._id)) : rows,
      )
    })
    const { ready, failure } = statistics.state
    if (failure) console.error(failure)
    // With neither an answer nor a failure a request is still awaited, so the loading sign stays
    // on.
    if (ready || failure) commit(type.SET_STATISTICS_LOADING, false)
  },
  async changeStatisticsOrder(
    { state, commit }: ActivitiesContext,
    { newIndex, oldIndex }: { newIndex: number; oldIndex: number },
  ): Promise<void> {
    const rows = [...state.statistics]
    // The inner splice runs first, so `newIndex` counts in the list without the moved row: a, b, c
    // with 0 moved to 2 becomes b, c and then b, c, a.
    rows.splice(newIndex, 0, ...rows.splice(oldIndex, 1))
    commit(type.SET_STATISTICS, rows)
    // The settings are read anew so that the others beside the order are written back unchanged.
    // If they can't be read, nothing is saved, though the rows already show the new order.
    const views = await answered(listViews())
    if (!views) return
    const activities = { ...views.answer, statisticsOrder: rows.map(row => row._id) }
    await answered(UsersApi.saveViewSettings.call({ activities }))
  },

  // This and the three commands below commit nothing; the caller learns from true or false whether
  // it worked.
  archiveActivity: (_: ActivitiesContext, { id }: OneRecord) =>
    done(ActivitiesApi.archiveActivity.call({ id, ...knownOf([id]) }), notArchived),
  deleteActivity: (_: ActivitiesContext, { id }: OneRecord) =>
    done(ActivitiesApi.removeActivity.call({ id, ...knownOf([id]) }), notDeleted),
  changeActivityUserConfirmation: (_: ActivitiesContext, { id }: OneRecord) =>
    done(ActivitiesApi.changeUserConfirmation.call({ ids: id }), notChanged),
  changeActivityPrivateTrack: (_: ActivitiesContext, { id }: OneRecord) =>
    done(ActivitiesApi.changePrivateTrack.call({ _id: id }), notChanged),
}
