import { changeOf, waitingChanges } from '../../platform/browser.ts'
import { Activities, ActivitiesApi, type Activity, type ActivityDraft } from '../data/activities.ts'
import type { ActivityEdits } from '../data/saving.ts'
import { withChanges } from './edits.ts'

type Change = ReturnType<typeof waitingChanges>[number]

const givenOf = ({ params }: Change) => (params[0] ?? {}) as ActivityEdits
const isSave = ({ method }: Change) => method === ActivitiesApi.submitActivity.name
const isNew = (change: Change) => isSave(change) && !givenOf(change)._id

/** A new work that waits for a signal: the server has no record of it yet, but the page has what it will be. */
export function unsentWork(id: string): Activity | undefined {
  const work = Activities.findOne(id)
  return work && waitingChanges().some(change => isNew(change) && change.written?.includes(id)) ? work : undefined
}

/** What was changed here and still waits for a signal is a part of it for whoever goes on with it. */
export const withWaiting = <T extends object>(id: string, record: T): T =>
  waitingChanges().reduce<T>((work, change) => {
    const { _id, before: _, opened: __, ...values } = givenOf(change)
    return isSave(change) && _id === id ? withChanges(work, values) : work
  }, record)

/** The save of the open form: what is asked there is asked about other works. */
let inForm: Promise<unknown> | undefined
export const holdInForm = (save: Promise<unknown> | undefined): void => void (inForm = save)
const ownChange = () => inForm && changeOf(inForm)
/** The server may have stored it already, though its answer has not come. */
export const isInForm = (id: string): boolean => !!ownChange()?.written?.includes(id)

/** New works that wait for a signal, but for that of the open form, each with what was corrected in it since. */
export function unsentWorks(): Activity[] {
  const own = ownChange()
  return waitingChanges()
    .filter(change => isNew(change) && change !== own)
    .map(change => {
      // a page that began without a signal may only know what is to be sent
      const _id = change.written?.[0] ?? change.seed
      return unsentWork(_id) ?? withWaiting(_id, { ...(givenOf(change) as ActivityDraft & Activity), _id })
    })
}
