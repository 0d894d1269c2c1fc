import { userId } from '../../platform/browser.ts'
import { t } from '../../platform/data.ts'
import { $dialog } from '../../shell/offers.ts'
import { ActivitiesApi, type Activity, type ActivityDraft } from '../data/activities.ts'
import { fieldsIn, shareDone } from '../data/dividedPlan.ts'
import { finishedBy } from '../data/finishing.ts'
import type { ActivityEdits } from '../data/saving.ts'
import { mayWrite } from '../data/rights.ts'
import { withChanges } from './edits.ts'
import { unsentWork } from './waitingWorks.ts'
import type { WorkingCopy } from './workingCopy.ts'

/** Of a stored work it has what was changed, what had stood there `before`, and the whole record as it was opened. */
export type Draft = WorkingCopy & { before?: Readonly<Record<string, unknown>>; opened?: Partial<Activity> }

/** Without its page: to whoever writes down his own work alone that of others is as good as gone. */
export async function isMissing(id: string): Promise<boolean> {
  try {
    if (unsentWork(id)) return false
    const work = await ActivitiesApi.getById.call(id)
    return !work || !mayWrite(work)
  } catch {
    // without a signal nobody knows
    return false
  }
}
/** The whole work as its form meant it, to be stored as a new one by whoever did it. */
export function writtenAnew({ _id, user_confirmed: _, ...opened }: Partial<Activity>, typed: WorkingCopy): WorkingCopy {
  const doer = finishedBy(userId(), opened as Activity, typed as ActivityDraft)
  const seen = { ...opened, ...shareDone(opened, typed as ActivityEdits) }
  const work = { ...withChanges(seen as WorkingCopy, typed as Record<string, unknown>), ...doer, known_as: _id }
  return work as WorkingCopy
}

/** `isPartly`: he has done other land beside. */
const wantsItTwice = (isPartly: boolean) =>
  new Promise<boolean>(answer =>
    $dialog.ConfirmationDialog({
      props: {
        title: t('activities.withOthers.title'),
        message: t('activities.withOthers.twice'),
        // either answer decides what becomes of typed hours
        persistent: true,
        buttonCancelText: t(isPartly ? 'activities.withOthers.rest' : 'activities.withOthers.leave'),
        // a second record is the exception
        buttonCancelColor: 'primary',
        buttonConfirmationColor: '',
        buttonConfirmationText: t('activities.withOthers.write'),
      },
      on: { 'on-confirm': () => answer(true), 'close-dialog': () => answer(false) },
    }),
  )

/** What he did on other fields than `theirs`, with its share of what he has used for all of them. */
function onOtherLand(work: WorkingCopy, theirs: readonly string[]): WorkingCopy | undefined {
  const land_areas = work.land_areas?.filter(({ land_area_id: field }) => field && !theirs.includes(field))
  if (!land_areas?.length) return undefined
  const shared = shareDone({ ...work, done: false } as Activity, { done: true, land_areas } as ActivityEdits)
  return { ...work, ...(shared as Partial<WorkingCopy>), land_areas }
}

/** What he wants to be written down of a work that colleagues have on some of its fields. */
async function besideTheirs(work: WorkingCopy, theirs: readonly string[]): Promise<WorkingCopy | undefined> {
  const rest = onOtherLand(work, theirs)
  return (await wantsItTwice(!!rest)) ? work : rest
}

const crewOf = ({ driver_id, coworkers }: Pick<WorkingCopy, 'driver_id' | 'coworkers'>) =>
  [driver_id, ...(coworkers ?? [])].filter(id => !!id)

/** The work of those who have finished a plan of which somebody says that he has carried it out himself; none if he was with them. */
async function finishedMeanwhile({ _id, before, opened, ...typed }: Draft): Promise<Activity | undefined> {
  const isFinished = opened?.done === false && before && 'done' in before && typed.done !== false
  // whoever ticks it off for a colleague means the same work
  if (!isFinished || !crewOf(writtenAnew(opened, typed)).includes(userId())) return undefined
  const work = await ActivitiesApi.getById.call(_id!).catch(() => undefined)
  if (!work || work.done === false || !crewOf(work).length || crewOf(work).includes(userId())) return undefined
  const [fields, theirs] = [typed.land_areas ?? opened.land_areas, work.land_areas].map(fieldsIn)
  return !fields!.length || fields!.some(field => theirs!.includes(field)) ? work : undefined
}

/** The draft as it can be opened; nothing where its work is a colleague's by now, and is left to him. */
export async function unlessWithOthers(draft: Draft): Promise<Draft | undefined> {
  const { _id, before: _, opened, ...typed } = draft
  if (!_id || !opened) return draft
  if (!(await isMissing(_id))) {
    const theirs = await finishedMeanwhile(draft)
    if (!theirs) return draft
    const { driver_id, coworkers } = opened
    const isElsewhere = (id: string | null | undefined) => crewOf(theirs).includes(id)
    // their hours stand in their own record
    const own = {
      driver_id: isElsewhere(driver_id) ? undefined : driver_id,
      coworkers: coworkers?.filter(id => !isElsewhere(id)),
    }
    const work = await besideTheirs(writtenAnew({ ...opened, ...own }, typed), fieldsIn(theirs.land_areas))
    return work && { ...work, beside: true }
  }
  const fields = fieldsIn(typed.land_areas ?? opened.land_areas)
  if (!(await ActivitiesApi.isDoneByOthers.call(_id, fields))) return draft
  // its record is there, and goes on beside this one
  const areTheirs = await Promise.all(fields.map(field => ActivitiesApi.isDoneByOthers.call(_id, [field])))
  return besideTheirs(
    writtenAnew(opened, typed),
    fields.filter((_, i) => areTheirs[i]),
  )
}
