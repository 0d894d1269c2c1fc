import { Failure, owned } from '../../platform/data.ts'
import { Activities, type Activity } from './activityRecords.ts'
import { all } from './filterQuery.ts'
import { mayWrite, visible } from './rights.ts'
import { gone } from './saving.ts'

// The work of records that were merged stands in the one that came of them. Whatever is archived and restored, in any
// order, each piece of work counts in one live record at most.

const find = (id: string | undefined) => (id ? Activities.findOne(owned(id)) : undefined)
const setAside = (id: string, merged_to?: string) =>
  Activities.update(owned(id), { $set: { archived: new Date(), ...(merged_to && { merged_to }) } })
const bringBack = (id: string) =>
  Activities.update(owned(id), { $set: { archived: null }, $unset: { merged_to: true } })

/** The live record that this one's work counts in since a merge. */
function holderOf({ merged_to }: Activity): Activity | undefined {
  const whole = find(merged_to)
  return whole?.archived ? holderOf(whole) : whole
}

/** Parts a merged record into those that it was made of; the work of one that is no longer there would be lost. */
function undo({ _id, merged_from = [] }: Activity): void {
  if (!merged_from.every(find)) throw new Failure('incorect_parts', 'activities.merge.partGone')
  setAside(_id)
  for (const id of merged_from) if (find(id)?.merged_to === _id) bringBack(id)
}

/** Takes the work of a record's parts back into it, and so into the `live` one that it counts in, wherever it is by now. */
function gather({ _id, merged_from = [] }: Activity, live = _id): void {
  for (const id of merged_from) {
    let part = find(id)
    for (let holder = part && holderOf(part); holder && holder._id !== live; holder = part && holderOf(part)) {
      undo(holder)
      part = find(id)
    }
    if (!part) continue
    if (!part.archived || part.merged_to !== _id) setAside(id, _id)
    gather(part, live)
  }
}

function restore(id: string): void {
  let record = find(id)
  for (let holder = record && holderOf(record); holder; holder = record && holderOf(record)) {
    undo(holder)
    record = find(id)
  }
  if (!record) return
  if (record.archived) bringBack(id)
  gather(record)
}

/** The caller's own of these ids, archived ones too. */
export function writableOrArchived(ids: readonly string[]): Activity[] {
  const found = Activities.find(all(owned(ids), visible())).fetch()
  if (!ids.length || found.length < new Set(ids).size) throw gone()
  if (!found.every(mayWrite)) throw new Failure(601, 'common.unauthorized')
  return found
}

export function archive(ids: readonly string[], back: boolean): void {
  for (const { _id, archived } of writableOrArchived(ids)) {
    if (back) restore(_id)
    else if (!archived) setAside(_id)
  }
}

/** A part goes for good only with the record that it was merged into, or once it has been taken out of that one again. */
export function remove(ids: readonly string[]): void {
  const works = writableOrArchived(ids)
  if (works.some(({ merged_to: whole }) => whole && !ids.includes(whole) && find(whole)))
    throw new Failure('incorect_parts', 'activities.merge.partOfAnother')
  for (const { _id } of works) Activities.remove(_id)
}
