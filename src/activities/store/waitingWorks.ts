import { changeOf, waitingChanges } from '../../platform/browser.ts'
import { currentCaller } from '../../platform/data.ts'
import { Activities, ActivitiesApi, type Activity, type ActivityDraft } from '../data/activities.ts'
import { finishedBy } from '../data/finishing.ts'
import type { ActivityEdits } from '../data/saving.ts'
import { withChanges } from './edits.ts'

/** Works of the last weeks, which the device knows without a signal. */
export const LATEST = 150

type Change = ReturnType<typeof waitingChanges>[number]

const givenOf = ({ params }: Change) => (params[0] ?? {}) as ActivityEdits
const isSave = ({ method }: Change) => method === ActivitiesApi.submitActivity.name
/** The kind that was chosen for a work on its card. */
function kindChosen({ method, params }: Change, work: string): string | undefined {
  const { id, activityType } = (params[0] ?? {}) as { id?: string; activityType?: string }
  return method === ActivitiesApi.changeActivityType.name && id === work ? activityType : undefined
}
/** New works that are to be sent with it: what a divided work leaves is one, whether or not that itself is new. */
const madeBy = (change: Change): readonly string[] =>
  isSave(change) ? (change.written ?? []).filter(id => id !== givenOf(change)._id) : []

/** A new work that waits for a signal: the server has no record of it yet, but the page has what it will be. */
export function unsentWork(id: string): Activity | undefined {
  const work = Activities.findOne(id)
  return work && waitingChanges().some(change => madeBy(change).includes(id)) ? work : undefined
}

/**
 * What was changed here and still waits for a signal is a part of it for whoever goes on with it, and so are the people whom
 * it will be booked with.
 */
export const withWaiting = <T extends object>(id: string, record: T): T =>
  waitingChanges().reduce<T>((work, change) => {
    const { _id, before: _, opened: __, other_crops: ___, ...values } = givenOf(change)
    const activity_type = kindChosen(change, id)
    if (activity_type) return { ...work, activity_type }
    if (!isSave(change) || _id !== id) return work
    return withChanges(work, { ...values, ...finishedBy(currentCaller().userId, work as unknown as Activity, values) })
  }, record)

/** The stored works among what waits, each as it was when its form was opened. */
export const openedWorks = (): Activity[] =>
  waitingChanges().flatMap(change => {
    const { _id, opened } = givenOf(change)
    return isSave(change) && _id && opened ? [{ ...(opened as Activity), _id }] : []
  })

/** The save of the open form: what is asked there is asked about other works. */
let inForm: Promise<unknown> | undefined
export const holdInForm = (save: Promise<unknown> | undefined): void => void (inForm = save)
const ownChange = () => inForm && changeOf(inForm)
/** The server may have stored it already, though its answer has not come. */
export const isInForm = (id: string): boolean => !!ownChange()?.written?.includes(id)

/** The record of what the harvest in the form leaves out, as far as the page could make it. */
export function nextInForm(): string | undefined {
  const own = ownChange()
  return own && madeBy(own).at(-1)
}

/** The new works among what waits, each with what was corrected in it since. */
export function newWorksOf(change: Change): Activity[] {
  const made = madeBy(change).flatMap(id => unsentWork(id) ?? [])
  const { _id: stored, other_crops: _, ...given } = givenOf(change)
  if (made.length || stored || !isSave(change)) return made
  // a page that began without a signal may only know what is to be sent
  const _id = change.written?.[0] ?? change.seed
  return [withWaiting(_id, { ...(given as ActivityDraft & Activity), _id })]
}
/** But for that of the open form. */
export function unsentWorks(): Activity[] {
  const own = ownChange()
  return waitingChanges()
    .filter(change => change !== own)
    .flatMap(newWorksOf)
}
