import { date, flag, list, number, record, text } from '../../../platform/data.ts'

export const NoteListsSchema = record({
  _id: text().optional(),
  user_id: text().optional(),
  company_id: text().optional(),
  created: date().optional().label('created at'),
  updated: date().optional().label('last update'),
  title: text().optional().label('title'),
  /** As callers send them: which list a note is in stands in the note. */
  notes: list(text().label('note'))
    .default(() => [])
    .label('notes'),
  position: number().optional().label('position'),
  watched: flag().optional().label('watched'),
  archived: date().optional().label('archived'),
})
