import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { flag, list, number, record, text } from '../../../platform/data.ts'

/** A column of the board. */
export const NoteListsSchema = record({
  ...SchemaDefs.base(),
  title: text().max(200).optional().label('title'),
  /** As callers send them: which list a note is in stands in the note. */
  notes: list(text().label('note'))
    .max(10_000)
    .default(() => [])
    .label('notes'),
  /** Its place on the board, from 1 at the left. */
  position: number().optional().label('position'),
  watched: flag().optional().label('watched'),
})
