import { readNumber } from '../../core/data/numbers.ts'
import { Fields, FieldsApi } from '../../fields/data/fields.ts'
import {
  act,
  cancel,
  correct,
  failureText,
  mergeEarlierIntoForm,
  takeAlong,
  userId,
  written,
} from '../../platform/browser.ts'
import { copy, Failure, same, t } from '../../platform/data.ts'
import { feedback } from '../../widgets/offers.ts'
import { ActivitiesApi, type Activity } from '../data/activities.ts'
import { type Divided, dividedOff, NOT_DIVIDED } from '../data/dividedWork.ts'
import type { ActivityEdits } from '../data/saving.ts'
import { editsOf, editsToSend, isEdited, withChanges, withNews } from './edits.ts'
import { type Draft, unlessWithOthers } from './missingWork.ts'
import type { ActivitiesContext } from './mutations.ts'
import { activitiesMutationTypes as type } from './mutationTypes.ts'
import type { ActivitiesState } from './state.ts'
import { holdInForm, nextInForm } from './waitingWorks.ts'
import { formCopy, type HarvestedCrop, type LandAreaRow, toSave, type WorkingCopy } from './workingCopy.ts'

const lengthOf = (typed: LandAreaRow['water_length']): number =>
  typeof typed === 'string' ? (readNumber(typed) ?? NaN) : (typed ?? NaN)

function complain(failure: unknown): void {
  const { error, reason } = failure as Partial<Failure>
  // the form asks whose change is to hold
  if (error === 'common.changedMeanwhile' || error === 'link.cancelled') return
  if (error === undefined) {
    console.error(failure)
    feedback('packages.ui-vue-store.components.activitiesStore.feedbacks.activityNotSaved', 5000)
    return
  }
  if (reason) {
    feedback(failureText(failure), 5000)
    return
  }
  const [before, after] = [
    t('packages.ui-vue-store.components.activitiesStore.feedbacks.activityNotSavedErr1'),
    t('packages.ui-vue-store.components.activitiesStore.feedbacks.activityNotSavedErr2'),
  ]
  feedback(`${before} ${error} ${after}`)
}

/** A save under way, which may wait for a signal for hours. */
interface Save {
  sent: WorkingCopy
  /** What the form held last, once it has been left. */
  left?: WorkingCopy
  call?: Promise<unknown> | undefined
}
/** That of the open form; those of forms that were left go on by themselves. */
let save: Save | undefined

/** Another form begins. What was written in the last one after it was to be saved is saved too. */
export function letGo({ activity }: ActivitiesState): void {
  if (save) save.left = activity
  save = undefined
  holdInForm(undefined)
}

/** Only those that have been typed anew: whoever writes down grazing may not change fields. */
function submitWaterLengths(rows: readonly LandAreaRow[]): Promise<unknown> | undefined {
  const typed = rows.flatMap(({ land_area_id, water_length }) => {
    const metres = lengthOf(water_length)
    const isNew = land_area_id && Number.isFinite(metres) && Fields.findOne(land_area_id)?.water_length !== metres
    return isNew ? [{ land_area_id, water_length: metres }] : []
  })
  return typed.length ? FieldsApi.updateWaterLengths.call(typed) : undefined
}

interface Settling extends Divided {
  /** What a colleague has made of fields that were changed here too. */
  now: Readonly<Record<string, unknown>>
  whose: 'mine' | 'theirs'
}

/** Whoever has only corrected the dose of a product leaves it to the colleague from which store that comes. */
const withTheirStores = ({ inputs }: WorkingCopy, former: WorkingCopy, theirs: WorkingCopy) =>
  (inputs ?? []).map(input => {
    const [before, now] = [former, theirs].map(work => work.inputs?.find(({ id }) => id === input.id))
    const isSame = now?.input_id === input.input_id && now?.input_name === input.input_name
    const isLeft = now && isSame && before?.store_item_id === input.store_item_id
    return isLeft ? { ...input, store_item_id: now.store_item_id } : input
  })

export const savingActions = {
  /**
   * Nothing when it is saved, else what went wrong. Without a connection it waits until there is one, and takes along
   * what is corrected meanwhile.
   */
  async saveActivity({ state, commit }: ActivitiesContext): Promise<Failure | undefined> {
    // a second click would write the work down twice
    if (state.saving) return new Failure('activity.not_saved', 'activities.form.savingAlready')
    commit(type.SET_SAVING, true)
    state.next = undefined
    const mine: Save = (save = { sent: copy(state.activity) })
    const now = () => mine.left ?? state.activity
    const me = userId()
    let from = state.began
    let left = 0
    try {
      do {
        mine.sent = copy(now())
        const edits = (from ? editsToSend(from, mine.sent) : toSave(mine.sent)) as ActivityEdits
        const call = (mine.call = ActivitiesApi.submitActivity.call(edits))
        if (!mine.left) {
          holdInForm(call)
          if (edits.other_crops?.length) state.next = nextInForm()
        }
        // both set out at once: a phone that ends the page between them would keep the first alone
        const lengths = submitWaterLengths(mine.sent.land_areas ?? [])
        let settled = mine.sent
        const stopTaking = takeAlong(now, typed => {
          // what was corrected and then put back isn't to be corrected any more
          if (same(typed, settled)) return
          settled = typed
          const sent = { stored: toSave(mine.sent) as Partial<Activity>, form: mine.sent }
          const rest = isEdited(sent, typed) ? editsOf(sent, typed) : undefined
          if (correct(call, from ? editsToSend(from, typed) : toSave(typed), rest)) mine.sent = typed
        })
        const { next, rest, ...stored } = await call.finally(stopTaking)
        left = rest?.land_areas?.length ?? left
        // a colleague may have divided the same harvest already
        if (edits.other_crops?.length && !mine.left) state.next = next?._id
        await lengths?.catch(complain)
        from = { stored, form: mine.sent }
        if (!isEdited(from, now())) break
        if (!mine.left) {
          const isTyping = !same(settled, now())
          // should the rest fail, the next attempt is no second record
          state.began = from
          commit(type.SET_ACTIVITY, { ...state.activity, _id: stored._id })
          // the device has the rest only once it is on its way
          if (isTyping) await written(now)
        }
      } while (isEdited(from, now()) && userId() === me)
    } catch (failure) {
      complain(failure)
      if ((failure as Partial<Failure>).reason === NOT_DIVIDED && !mine.left) {
        // the next attempt divides it
        const { _id, ...activity } = state.activity
        state.began = undefined
        commit(type.SET_ACTIVITY, { ...activity, known_as: _id })
      }
      return failure as Failure
    } finally {
      if (!mine.left) commit(type.SET_SAVING, false)
    }
    if (!mine.left) {
      void act('activitiesStore/closeActivity')
      void act('activitiesStore/clearActivity')
    }
    void act('activitiesStore/loadStatistics')
    state.stillPlanned = left
    return undefined
  },

  /**
   * The form has shown an earlier save as stored, which was refused together with its own. True once it has all that was typed
   * in both: that is to be saved as one, and the server has not judged it yet.
   */
  mergeEarlierIntoForm({ state }: ActivitiesContext, failure: Failure): boolean {
    // of a work that is gone the list of changes makes a new one, which the form can't
    const isContested = failure.error === 'common.changedMeanwhile'
    const earlier = state.began && isContested && (mergeEarlierIntoForm(failure) as ActivityEdits | undefined)
    if (!earlier) return false
    const { before = {}, opened, other_crops } = earlier
    const { from } = withNews(state.began!, before)
    // the same work goes on in the same form
    Object.assign(state.began!, from, opened && { stored: opened })
    if (other_crops) state.activity.other_crops ??= other_crops as HarvestedCrop[]
    return true
  },

  /** A colleague has done the same: the form has 'begun' a work of its own, which is still to be saved, or he is 'left' his. */
  async writeBeside({ state }: ActivitiesContext): Promise<'begun' | 'left' | undefined> {
    if (!state.began) return undefined
    const edits = editsToSend(state.began, state.activity) as Draft
    const own = await unlessWithOthers(edits)
    if (own === edits) return undefined
    if (!own) return 'left'
    void act('activitiesStore/goOn', { activity: formCopy(own), began: undefined })
    return 'begun'
  },

  /** Whoever leaves the form by "Zrušit" doesn't want what waits to be written down later on. */
  cancelSaving({ commit }: ActivitiesContext): void {
    if (!save) return
    save.left = save.sent
    if (save.call) cancel(save.call)
    save = undefined
    commit(type.SET_SAVING, false)
  },

  /** True while something that was changed here is still to be saved. */
  settleActivity({ state, commit }: ActivitiesContext, { now, whose, divided = [] }: Settling): boolean {
    if (!state.began) return true
    const { stored, form } = state.began
    const { from, news } = withNews(state.began, now)
    state.began = from
    if ('land_areas' in now) {
      const isGone = dividedOff(stored.land_areas, now.land_areas)
      for (const crop of state.activity.other_crops ?? []) crop.rows = crop.rows.filter(row => !isGone(row))
    }
    const beside = 'inputs' in now ? { inputs: withTheirStores(state.activity, form, news) } : {}
    const isMoved = 'from_date' in now || 'to_date' in now
    commit(type.SET_ACTIVITY, {
      ...withChanges(state.activity, copy(whose === 'theirs' ? news : beside)),
      ...(isMoved && whose === 'theirs' && { told: undefined }),
    })
    const { land_areas } = state.activity
    // his own land holds but for what has a record of its own by now
    if (land_areas && whose === 'mine' && divided.length)
      state.activity.land_areas = land_areas.filter(row => !divided.includes(row.land_area_id ?? ''))
    return isEdited(state.began, state.activity)
  },

  async saveWaterLengths(_: ActivitiesContext, rows: readonly LandAreaRow[]): Promise<void> {
    await submitWaterLengths(rows)
  },
}
