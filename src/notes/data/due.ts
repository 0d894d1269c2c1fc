import { latinise } from '../../platform/data.ts'
import type { Note } from './notes.ts'

const DAY = 86_400_000

export type DueState = 'done' | 'late' | 'soon' | 'later'

/** How a note stands to its date: done, missed, due within a day, or not yet. */
export function dueState({ dueDate, completed }: Pick<Note, 'dueDate' | 'completed'>, now = Date.now()): DueState {
  if (completed) return 'done'
  const left = Number(dueDate) - now
  return left < 0 ? 'late' : left <= DAY ? 'soon' : 'later'
}

const within = (days: number) => (left: number) => left > 0 && left <= days * DAY
const is = {
  'due-in-1-day': within(1),
  'due-in-7-days': within(7),
  'due-in-31-days': within(31),
  'due-date-expired': (left: number, { completed }: Note) => left < 0 && !completed,
  'no-due-date': (_: number, { dueDate }: Note) => !dueDate,
  'due-date-completed': (_: number, { completed }: Note) => !!completed,
  'due-date-uncompleted': (_: number, { dueDate, completed }: Note) => !!dueDate && !completed,
}
export type DueFilter = keyof typeof is
export const dueFilters = Object.keys(is) as DueFilter[]

export interface NotesFilter {
  titleFilter: string
  labelFilter: readonly string[]
  dueDateFilter: DueFilter | ''
}
export const noFilter = (): NotesFilter => ({ titleFilter: '', labelFilter: [], dueDateFilter: '' })

/** Whether a note is shown: its title has the text, it carries one of the labels, and its date is as asked. */
export function passes(
  note: Note,
  { titleFilter, labelFilter, dueDateFilter }: NotesFilter,
  now = Date.now(),
): boolean {
  const named = latinise(note.title ?? '').includes(latinise(titleFilter.trim()))
  const labelled = !labelFilter.length || note.labels.some(label => labelFilter.includes(label))
  // without a date no comparison holds
  const left = note.dueDate ? note.dueDate.getTime() - now : NaN
  return named && labelled && (!dueDateFilter || is[dueDateFilter](left, note))
}
