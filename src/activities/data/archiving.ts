import { Failure, owned } from '../../platform/data.ts'
import { Activities, type Activity } from './activityRecords.ts'
import { all } from './filterQuery.ts'
import { followed, lossesOf } from './rewritten.ts'
import { mayWrite, visible } from './rights.ts'
import { gone, holderOf, isTakenOver } from './saving.ts'

// The work of records that were merged stands in the one that came of them. Whatever is archived and restored, in any
// order, each piece of work counts in one live record at most.

/** Somebody has written into what would go to the archive; the details say what. */
export const REWRITTEN = 'incorect_rewritten'

/** Characters; more would be no answer that a field takes. */
const MOST_TOLD = 15_000

const find = (id: string | undefined) => (id ? Activities.findOne(owned(id)) : undefined)
const setAside = (id: string, merged_to?: string) =>
  Activities.update(owned(id), { $set: { archived: new Date(), ...(merged_to && { merged_to }) } })
function bringBack(work: Activity): void {
  const rewritten = work.merged_to && { rewritten: followed(work) }
  Activities.update(owned(work._id), { $set: { archived: null, ...rewritten }, $unset: { merged_to: true } })
}

/** What would go to the archive with the records that others take the place of. */
export class Losses {
  private readonly records = new Map<string, string[]>()

  /** `since` the record was made that takes its place. */
  add(work: Activity, since?: Date | null): void {
    if (!mayWrite(work)) throw new Failure(601, 'activities.merge.notYours')
    const lines = lossesOf(work, since)
    if (lines.length) this.records.set(work._id, lines)
  }
  /** Whoever has read of them sends back what he was told. */
  mustBeKnown(known: string | undefined): void {
    const told = [...this.records.values()]
      .map(lines => lines.join('\n'))
      .join('\n\n')
      .slice(0, MOST_TOLD)
    if (told && told !== known) throw new Failure(REWRITTEN, 'activities.merge.rewritten', told)
  }
}

/** Parts a merged record into those that it was made of; the work of one that is no longer there would be lost. */
function undo(whole: Activity, losses: Losses): void {
  const { _id, merged_from = [] } = whole
  const parts = merged_from.map(find)
  if (!parts.every(part => !!part)) throw new Failure('incorect_parts', 'activities.merge.partGone')
  if (!parts.every(mayWrite)) throw new Failure(601, 'activities.merge.notYours')
  losses.add(whole)
  setAside(_id)
  for (const part of parts) if (part.merged_to === _id) bringBack(part)
}

/** Takes the work of a record's parts back into it, and so into the `live` one that it counts in, wherever it is by now. */
function gather({ _id, created, merged_from = [] }: Activity, losses: Losses, live = _id): void {
  for (const id of merged_from) {
    let part = find(id)
    for (let holder = part && holderOf(part); holder && holder._id !== live; holder = part && holderOf(part)) {
      undo(holder, losses)
      part = find(id)
    }
    if (!part) continue
    if (!part.archived) losses.add(part, created)
    if (!part.archived || part.merged_to !== _id) setAside(id, _id)
    gather(part, losses, live)
  }
}

export function restore(id: string, losses: Losses): void {
  let record = find(id)
  for (let holder = record && holderOf(record); holder; holder = record && holderOf(record)) {
    undo(holder, losses)
    record = find(id)
  }
  if (!record) return
  if (record.archived) bringBack(record)
  gather(record, losses)
}

/** The caller's own of these ids, archived ones too, without what a colleague has made of the proposals among them. */
export function writableOrArchived(ids: readonly string[], proposals?: readonly string[]): Activity[] {
  const found = Activities.find(all(owned(ids), visible())).fetch()
  if (!ids.length || found.length < new Set(ids).size) throw gone()
  if (!found.every(mayWrite)) throw new Failure(601, 'common.unauthorized')
  return found.filter(work => !isTakenOver(work, proposals))
}

/** Gives how many there were. */
export function archive(ids: readonly string[], back: boolean, known?: string, proposals?: readonly string[]): number {
  const losses = new Losses()
  const works = writableOrArchived(ids, proposals)
  for (const { _id, archived } of works) {
    if (back) restore(_id, losses)
    else if (!archived) setAside(_id)
  }
  losses.mustBeKnown(known)
  return works.length
}

/** A part goes for good only with the record that it was merged into, or once it has been taken out of that one again. */
export function mustGoWithWhole({ merged_to: whole }: Activity, ids: ReadonlySet<string>): void {
  if (whole && !ids.has(whole) && find(whole)) throw new Failure('incorect_parts', 'activities.merge.partOfAnother')
}

export function remove(ids: readonly string[], proposals?: readonly string[]): void {
  const works = writableOrArchived(ids, proposals)
  const all = new Set(ids)
  for (const work of works) mustGoWithWhole(work, all)
  for (const { _id } of works) Activities.remove(_id)
}
