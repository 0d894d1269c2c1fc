import type { ActionContext } from 'vuex'
import { readNumber } from '../../core/data/numbers.ts'
import { Fields, FieldsApi } from '../../fields/data/fields.ts'
import { copy, Failure, t } from '../../platform/data.ts'
import { feedback } from '../../widgets/offers.ts'
import { ActivitiesApi } from '../data/activities.ts'
import type { ActivityEdits } from '../data/saving.ts'
import { began, editsOf } from './edits.ts'
import { activitiesMutationTypes as type } from './mutationTypes.ts'
import type { ActivitiesState } from './state.ts'
import { type LandAreaRow, toSave } from './workingCopy.ts'

type Context = ActionContext<ActivitiesState, unknown>

const lengthOf = (typed: LandAreaRow['water_length']): number =>
  typeof typed === 'string' ? (readNumber(typed) ?? NaN) : (typed ?? NaN)

function complain(failure: unknown): void {
  const { error } = failure as Partial<Failure>
  // the form asks whose change is to hold
  if (error === 'common.changedMeanwhile') return
  if (error === undefined) {
    console.error(failure)
    feedback('packages.ui-vue-store.components.activitiesStore.feedbacks.activityNotSaved', 5000)
    return
  }
  const [before, after] = [
    t('packages.ui-vue-store.components.activitiesStore.feedbacks.activityNotSavedErr1'),
    t('packages.ui-vue-store.components.activitiesStore.feedbacks.activityNotSavedErr2'),
  ]
  feedback(`${before} ${error} ${after}`)
}

interface Settling {
  /** What a colleague has made of fields that were changed here too. */
  now: Readonly<Record<string, unknown>>
  whose: 'mine' | 'theirs'
}

export const savingActions = {
  /** Nothing when it is saved, else what went wrong. Without a connection it waits until there is one. */
  async saveActivity({ state, commit, dispatch }: Context): Promise<unknown> {
    // a second click would write the work down twice
    if (state.saving) return new Failure('activity.not_saved', 'activities.form.savingAlready')
    commit(type.SET_SAVING, true)
    try {
      const { activity, began } = state
      await dispatch('saveWaterLengths', activity.land_areas ?? [])
      await ActivitiesApi.submitActivity.call((began ? editsOf(began, activity) : toSave(activity)) as ActivityEdits)
    } catch (failure) {
      complain(failure)
      return failure
    } finally {
      commit(type.SET_SAVING, false)
    }
    void dispatch('closeActivity')
    void dispatch('clearActivity')
    void dispatch('loadStatistics')
    return undefined
  },

  /** True while something that was changed here is still to be saved. */
  settleActivity({ state, commit }: Context, { now, whose }: Settling): boolean {
    if (!state.began) return true
    const { stored, form } = state.began
    const news = began({ ...stored, ...now })
    const theirs = Object.fromEntries(Object.keys(now).map(field => [field, news.form[field as keyof typeof form]]))
    state.began = { stored: news.stored, form: { ...form, ...theirs } }
    if (whose === 'theirs') commit(type.SET_ACTIVITY, { ...state.activity, ...copy(theirs) })
    return Object.keys(editsOf(state.began, state.activity).before).length > 0
  },

  /** Only those that have been typed anew: whoever writes down grazing may not change fields. */
  async saveWaterLengths(_: Context, rows: readonly LandAreaRow[]): Promise<void> {
    const typed = rows.flatMap(({ land_area_id, water_length }) => {
      const metres = lengthOf(water_length)
      const isNew = land_area_id && Number.isFinite(metres) && Fields.findOne(land_area_id)?.water_length !== metres
      return isNew ? [{ land_area_id, water_length: metres }] : []
    })
    if (typed.length) await FieldsApi.updateWaterLengths.call(typed)
  },
}
