import { same } from '../../platform/data.ts'
import type { Activity } from './activityRecords.ts'
import type { ActivityEdits } from './saving.ts'

type Note = string | null | undefined

const linesOf = (note: Note) => note?.split('\n').filter(line => line.trim()) ?? []

/** The note of whoever has done a work, and below it what the office has added to the one that both had `seen`. */
export function bothNotes(his: Note, office: Note, seen: Note): string {
  const known = [...linesOf(his), ...linesOf(seen)]
  return [...(his ? [his] : []), ...linesOf(office).filter(line => !known.includes(line))].join('\n')
}

/**
 * Whoever has done a plan writes down how it went, and the office what it wants: neither says anything against the other, so nobody
 * is asked which note holds.
 */
export function withBothNotes(edits: ActivityEdits, stored: Activity | undefined): ActivityEdits {
  const { before, note, done = stored?.done } = edits
  const isOfWork = !!stored?.planned && done !== false
  if (!isOfWork || !before || !('note' in before) || same(before.note || null, stored.note || null)) return edits
  return {
    ...edits,
    note: bothNotes(note, stored.note, before.note as Note),
    before: { ...before, note: stored.note },
  }
}
