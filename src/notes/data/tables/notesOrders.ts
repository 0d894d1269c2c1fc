import type { Note } from '../notes.ts'

/** What the cards of a list can be put in order by. */
export const notesOrders = ['newest', 'oldest', 'title', 'dueDate'] as const
export type NotesOrder = (typeof notesOrders)[number]

const time = (date: Date | null | undefined) => date?.getTime() ?? Infinity
const compare: Record<NotesOrder, (a: Note, b: Note) => number> = {
  newest: (a, b) => time(b.created) - time(a.created),
  oldest: (a, b) => time(a.created) - time(b.created),
  title: (a, b) => (a.title ?? '').localeCompare(b.title ?? '', 'cs', { numeric: true }),
  // without a date there is no hurry; Infinity less itself would be no number
  dueDate: (a, b) => (time(a.dueDate) === time(b.dueDate) ? 0 : time(a.dueDate) - time(b.dueDate)),
}

export const ordered = (notes: readonly Note[], by: NotesOrder): Note[] => [...notes].sort(compare[by])
