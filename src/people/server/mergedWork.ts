import { Activities, type Activity } from '../../activities/data/activities.ts'
import { toMinute } from '../../activities/data/workTime.ts'
import { owned, same } from '../../platform/data.ts'

const peopleOf = ({ driver_id, coworkers }: Readonly<Activity>) =>
  [...new Set([driver_id, ...(coworkers ?? [])])].filter(id => !!id) as string[]

/** What is paid: when, whom, and whether it was work at all. */
function paidFor(times: readonly Readonly<Activity>[], { private_track, ...work }: Readonly<Activity>) {
  const minutes = (of: 'from_date' | 'to_date') => times.map(each => toMinute(each[of]).getTime())
  return {
    from: Math.min(...minutes('from_date')),
    to: Math.max(...minutes('to_date')),
    people: peopleOf(work).sort(),
    isPrivate: !!private_track,
  }
}

/**
 * A merged record lasts from the beginning of its first work to the end of the last, and names the people of one. Each
 * is still paid for what he did himself: the works that it was made of tell, until somebody has changed time or people in
 * the record. Answers who is paid for a work, and for what kind of it; nothing where another record tells.
 */
export function paidWork(isDone: (record: Readonly<Activity>) => boolean) {
  const found = new Map<string, Readonly<Activity> | undefined>()
  function find(id: string | null | undefined): Readonly<Activity> | undefined {
    if (id && !found.has(id)) found.set(id, Activities.find(owned(id)).frozen()[0])
    return found.get(id ?? '')
  }

  const untouched = new Map<string, boolean>()
  function isTold(whole: Readonly<Activity>): boolean {
    if (!whole.merged_from?.length) return false
    let is = untouched.get(whole._id)
    if (is === undefined) {
      const parts = whole.merged_from.flatMap(id => find(id) ?? [])
      const areThere = parts.length === whole.merged_from.length && parts.every(part => part.merged_to === whole._id)
      // the record was begun with the first that somebody had entered or confirmed
      const first = parts.find(part => !part.is_not_confirmed) ?? parts[0]
      is = areThere && !!first && same(paidFor(parts, first), paidFor([whole], whole))
      untouched.set(whole._id, is)
    }
    return is
  }

  /** The live record that a work counts in by itself. */
  function recordOf(work: Readonly<Activity>): Readonly<Activity> | undefined {
    if (!work.archived) return work
    const whole = find(work.merged_to)
    return whole && isTold(whole) ? recordOf(whole) : undefined
  }

  /** Whose work it was; a track that a machine has proposed names nobody, and was driven by those of the whole. */
  function peopleIn(work: Readonly<Activity>): string[] {
    const people = peopleOf(work)
    const whole = people.length ? undefined : find(work.merged_to)
    return whole ? peopleIn(whole) : people
  }

  return (work: Readonly<Activity>): { work: Readonly<Activity>; people: string[] } | undefined => {
    const record = isTold(work) ? undefined : recordOf(work)
    if (!record || !isDone(record)) return undefined
    const { activity_type } = record
    const parts = record.merged_from ?? []
    // somebody has put the kind of the whole right since
    const isCorrected = parts.length > 0 && !parts.some(id => find(id)?.activity_type === activity_type)
    return { people: peopleIn(work), work: work.is_not_confirmed || isCorrected ? { ...work, activity_type } : work }
  }
}
