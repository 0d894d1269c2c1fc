import { FieldCropsApi } from '../../fields/data/fieldCrops.ts'
import { Fields, FieldsApi } from '../../fields/data/fields.ts'
import { act, failureText, latest } from '../../platform/browser.ts'
import { type ChangedMeanwhile, type Failure, t } from '../../platform/data.ts'
import { subsCache } from '../../shell/offers.ts'
import { feedback, feedbackWithUndo } from '../../widgets/offers.ts'
import { Activities, ActivitiesApi } from '../data/activities.ts'
import { CARRIED_OUT } from '../data/carriedOut.ts'
import { isGone } from '../data/saving.ts'
import { getSaid, type Known, knownOf, type Said } from '../data/selectedActivities.ts'
import { labelOf } from '../data/timeOfWork.ts'
import { bringBack } from './bringingBack.ts'
import { changeOf, type Shares } from './bulkChange.ts'
import { Complaints, done } from './commands.ts'
import type { ActivitiesContext } from './mutations.ts'
import { activitiesMutationTypes as type } from './mutationTypes.ts'
import type { ActivitiesState } from './state.ts'
import { askAboutCrops, takeBackSown } from './sownCrops.ts'
import { meant, takenOver, tellSkipped } from './takenOver.ts'

/** What lasts from one attempt of an open form to the next. */
class Attempts {
  /** Taken before anything is changed: a changed record would weigh differently. */
  readonly shares: Shares = {}
  /** What the records said when the form was opened; without those whose later changes he has been told of. */
  readonly said = new Map<string, Said>()
  /** The record that was being changed when somebody had enough; it may wait for a signal. */
  underWay: Promise<unknown> | undefined
  stop: () => void = () => {}
}
let attempts = new Attempts()

const PAUSE = 50
const pause = () => new Promise(resolve => setTimeout(resolve, PAUSE))

export interface BulkSave {
  replaceInputs: boolean
  progressCallback?: (record: number, of: number) => void
}
/** The rest stays selected, to be changed by the next attempt. */
export interface BulkOutcome {
  changed: number
  /** Without those that were archived or deleted meanwhile. */
  of: number
  failure?: string
  /** By records, what a colleague has changed in the same place meanwhile: these are left as he has made them. */
  theirs?: Readonly<Record<string, string>>
}

export type Selection = Pick<ActivitiesState, 'selected' | 'proposals'> & Known

const leave = ({ commit }: ActivitiesContext, ids: readonly string[]) =>
  commit(
    type.DELETE_SELECTED,
    ids.map(id => [id, true]),
  )

/** Who has changed what of a record. */
function toldOf({ details }: Failure): string {
  const { who, fields, what } = details as ChangedMeanwhile & { what?: string }
  const changed = what ?? [...new Set(fields.map(field => t(labelOf(field))))].join(', ')
  return t(who ? 'activities.bulk.changedBy' : 'activities.bulk.changedSince', { who, what: changed })
}

/** What is on the screen is known at once; whoever has selected a whole list has most of it on the server only. */
async function rememberSaid(ids: readonly string[], { said }: Pick<Attempts, 'said'>): Promise<void> {
  for (const work of Activities.find({ _id: { $in: [...ids] } }).frozen()) said.set(work._id, work)
  const others = ids.filter(id => !said.has(id))
  if (others.length) for (const work of await getSaid.call({ ids: others })) said.set(work._id, work)
}

async function saidBy(ids: readonly string[]): Promise<Said[]> {
  const said = new Map<string, Said>()
  await rememberSaid(ids, { said }).catch(console.error)
  return [...said.values()]
}

/** What was sown on another day, or is another crop by now, has its crop put right if somebody wants that. */
async function askAboutChanged(ids: readonly string[], said: Attempts['said']): Promise<void> {
  if (!ids.length) return
  const works = await getSaid.call({ ids: [...ids] })
  await askAboutCrops(works.map(work => [work, said.get(work._id)]))
}

/** One record after the other, until all are changed, one fails, or somebody stops it. */
async function changeAll(
  context: ActivitiesContext,
  { replaceInputs, progressCallback }: BulkSave,
  skipped: string[],
): Promise<BulkOutcome> {
  const { state, commit } = context
  const mine = attempts
  let isStopped = false
  const stopped = new Promise<void>(resolve => {
    mine.stop = () => {
      isStopped = true
      resolve()
    }
  })
  await Promise.race([mine.underWay?.catch(() => {}), stopped])

  const ids = [...state.selected]
  const changed: string[] = []
  const theirs: Record<string, string> = {}
  const isLeft = (one: string) => skipped.includes(one) || one in theirs
  function outcome(failure?: string): BulkOutcome {
    // once he knows of it, his own values are what he wants
    for (const one in theirs) mine.said.delete(one)
    return {
      changed: changed.length,
      of: ids.length - skipped.length,
      ...(failure && { failure }),
      ...(Object.keys(theirs).length && { theirs: { ...theirs } }),
    }
  }
  if (isStopped) return outcome()
  let id: string | undefined
  try {
    const { shares, said } = mine
    const preparing = changeOf(context, { ids, replaceInputs, proposals: [...state.proposals], shares, said })
    await Promise.race([preparing, stopped])
    if (isStopped) return outcome()
    const change = await preparing
    if (!change) return { changed: 0, of: 0 }
    for (id of ids) {
      progressCallback?.(ids.indexOf(id) + 1, ids.length)
      const one = id
      const work = change(one)
      const isDone = work.then(
        () => changed.push(one),
        (failure: unknown) => {
          if ((failure as Partial<Failure>).error === 'common.changedMeanwhile')
            theirs[one] = toldOf(failure as Failure)
          else if (isGone(failure) || (failure as Partial<Failure>).error === CARRIED_OUT) skipped.push(one)
          else throw failure
        },
      )
      await Promise.race([isDone, stopped])
      if (!changed.includes(one) && !isLeft(one)) {
        // what has been sent may be written down already, so it is finished rather than taken back
        mine.underWay = isDone.then(() => one in theirs || leave(context, [one]))
        mine.underWay.catch(console.error)
        break
      }
      if (isStopped) break
      await pause()
    }
  } catch (failure) {
    console.error(failure)
    // the others have their turn before the one that can't be changed
    const others = state.selected.filter(each => each !== id)
    if (id && others.length < state.selected.length) commit(type.SET_ALL_SELECTED, [...others, id])
    return outcome(failureText(failure))
  } finally {
    if (changed.length + skipped.length < ids.length) leave(context, [...changed, ...skipped])
    askAboutChanged(changed, mine.said).catch(console.error)
  }
  return outcome()
}

/** Whoever didn't wait for the answer may have picked others by now, or be writing a work of his own. */
const areStillPicked = ({ state }: ActivitiesContext, ids: readonly string[]) =>
  ids.some(id => state.selected.includes(id))
const endSelection = ({ commit }: ActivitiesContext) => {
  void act('activitiesStore/clearSelected')
  void act('activitiesStore/loadStatistics')
  commit(type.SET_SELECTION, false)
}

const askingCrops = latest()

export const bulkActions = {
  /** What grew on the fields says to which cards a harvest goes; the kind that is chosen says whether it is one. */
  async loadCropsOfSelected({ state, commit }: ActivitiesContext): Promise<void> {
    const { land_areas = [], activity_type } = state.activity
    const fieldIds = land_areas.flatMap(row => row.land_area_id || [])
    const works = Activities.find({ _id: { $in: state.selected } }).frozen()
    const times = works.flatMap(work => [work.from_date.getTime(), work.to_date.getTime()])
    if (!times.length || !fieldIds.length) return
    const [fromDate, toDate] = [new Date(Math.min(...times)), new Date(Math.max(...times))]
    await askingCrops(ActivitiesApi.getCropsOfFields.call({ fieldIds, fromDate, toDate, activity_type }), crops => {
      for (const fieldId of fieldIds) commit(type.SET_FIELD_CROPS, { fieldId, fieldCrop: crops[fieldId] })
    })
  },

  /** The form opens at once; the fields of the selected works come as soon as the server has named them. */
  async openBulkUpdate(context: ActivitiesContext): Promise<boolean> {
    const { state, commit } = context
    const mine = (attempts = new Attempts())
    void act('activitiesStore/clearActivity')
    void act('activitiesStore/subscribeData')
    void act('activitiesStore/loadActivityTypes')
    commit(type.SET_BULK_DEFAULTS)
    commit(type.SHOW_ACTIVITIES_BULK_UPDATE_DIALOG, true)
    rememberSaid(state.selected, mine).catch(console.error)
    const isLeft = () => mine !== attempts || !state.activitiesBulkUpdateForm.showDialog
    let fieldIds: string[]
    try {
      fieldIds = await ActivitiesApi.getDistinctLandAreas.call(state.selected)
    } catch (failure) {
      if (isLeft()) return false
      feedback(failureText(failure), 5000)
      void act('activitiesStore/closeBulkUpdate')
      return false
    }
    if (isLeft()) return false
    const land_areas = fieldIds.map(land_area_id => ({ land_area_id, covered_area: null }))
    commit(type.SET_ACTIVITY, { ...state.activity, land_areas })
    if (fieldIds.some(id => !Fields.findOne(id))) {
      const named = [...new Set([...Activities.getAllLandAreaIds(), ...fieldIds])]
      subsCache.subscribe(FieldsApi.PUB.ALL_LIST.name, named)
      subsCache.subscribe(FieldCropsApi.PUB.FIELDS_ALL_LIST.name, named)
    }
    void act('activitiesStore/loadCropsOfSelected')
    const wlData = await FieldsApi.getWaterLengths.call(fieldIds).catch(() => [])
    if (!isLeft())
      await act('activitiesStore/fillWaterLengths', { land_areas: state.activity.land_areas ?? [], wlData })
    return true
  },

  async bulkSaveActivities(context: ActivitiesContext, given: BulkSave): Promise<BulkOutcome> {
    const skipped: string[] = []
    const outcome = await changeAll(context, given, skipped)
    void tellSkipped(skipped).catch(console.error)
    const { changed, of, failure } = outcome
    if (failure) {
      const told = t('packages.ui-vue-store.components.activitiesStore.feedbacks.activitiesNotChanged')
      feedback(`${told} ${failure}`, 5000)
    }
    if (failure || changed < of) return outcome
    void act('activitiesStore/closeBulkUpdate')
    if (changed || skipped.length) {
      void act('activitiesStore/clearActivity')
      endSelection(context)
    }
    return outcome
  },
  /** After the record that is being changed now; the others stay selected. */
  stopBulkSave: () => attempts.stop(),

  async bulkMerge(context: ActivitiesContext): Promise<boolean> {
    const ids = [...context.state.selected]
    try {
      await ActivitiesApi.mergeActivities.call({ ids, ...meant(context.state.proposals) })
    } catch (failure) {
      if ((failure as Partial<Failure>).error === 'link.cancelled') return false
      feedback(whyNotMerged(failure as Partial<Failure>))
      return false
    } finally {
      if (areStillPicked(context, ids)) void act('activitiesStore/closeBulkMerge')
    }
    if (areStillPicked(context, ids)) endSelection(context)
    // the first part takes all the others out with it
    feedbackWithUndo('activities.merge.done', () => takeBack(ids[0]!))
    return true
  },

  async bulkArchive(context: ActivitiesContext): Promise<boolean> {
    const [id, proposals] = [[...context.state.selected], [...context.state.proposals]]
    const asked = { id, ...meant(proposals), ...knownOf(id) }
    const archiving = takeBackSown(saidBy(id), () => ActivitiesApi.archiveActivity.call(asked))
    const isDone = await done(archiving, Complaints.notArchived)
    if (isDone) {
      end(context)
      const left = takenOver(proposals)
      const undo = async () => takeBack(without(id, await left))
      const count = await archiving
      if (count) feedbackWithUndo('activities.list.archived', undo, { count })
      // the offer to take it back has to come again after that
      void left.then(ids => tellSkipped(ids, 8000)).catch(console.error)
    }
    return isDone
  },
  async bulkRestore(context: ActivitiesContext): Promise<void> {
    if (await takeBack([...context.state.selected])) end(context)
  },
  /** Fails if the server refuses. What was selected when he was asked for his consent is what he has agreed to. */
  async bulkDelete(
    context: ActivitiesContext,
    { selected, proposals, plans, before }: Selection = context.state,
  ): Promise<void> {
    const id = [...selected]
    await takeBackSown(saidBy(id), () =>
      ActivitiesApi.removeActivity.call({
        id,
        ...meant(proposals),
        ...(plans && { plans }),
        ...(before && { before }),
      }),
    )
    if (areStillPicked(context, id)) end(context)
    void takenOver(proposals).then(tellSkipped).catch(console.error)
  },
}

const without = (ids: readonly string[], left: readonly string[]) => ids.filter(id => !left.includes(id))

/** False as well where somebody leaves them in the archive. */
async function takeBack(id: string | string[]): Promise<boolean> {
  try {
    if (!(await bringBack(id))) return false
  } catch (failure) {
    console.error(failure)
    feedback(failureText(failure), 5000)
    return false
  }
  const works = saidBy([id].flat())
  works.then(back => askAboutCrops(back.map(work => [work]))).catch(console.error)
  return true
}

/** Works that don't go together say themselves why. */
function whyNotMerged(failure: Partial<Failure>): string {
  const { error, reason } = failure
  if (isGone(failure)) return 'activities.merge.gone'
  if (error === 'ERR_NOTCLOSED')
    return 'packages.ui-vue-store.components.activitiesStore.feedbacks.activitiesNotMergedClosed'
  return reason && String(error).startsWith('incorect_')
    ? reason
    : 'packages.ui-vue-store.components.activitiesStore.feedbacks.activitiesNotMerged'
}

function end(context: ActivitiesContext): void {
  void act('activitiesStore/closeBulkUpdate')
  void act('activitiesStore/clearActivity')
  endSelection(context)
}
