import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { date, flag, list, number, record, text } from '../../../platform/data.ts'

/** An address that a note keeps, and what it is shown as. */
const LinkSchema = record({
  link: text().max(2000).optional().label('link'),
  title: text().max(200).optional().label('title'),
})

const ids = () =>
  list(text().max(50))
    .max(200)
    .default(() => [])

/** A card on the farm's board. */
export const NotesSchema = record({
  ...SchemaDefs.base(),
  note_list_id: text().optional(),
  title: text().max(500).optional().label('title'),
  description: text().max(20_000).default('').label('description'),
  /** Its place in the list, from 1 at the top. */
  position: number().optional().label('position'),
  watched: flag().optional().label('watched'),
  dueDate: date().optional().label('due date'),
  /** What was due is done. */
  completed: flag().optional().label('completed'),
  lat: number().min(-90).max(90).optional(),
  lng: number().min(-180).max(180).optional(),
  zoom: number().optional(),
  /** What it is about: a field, or a group of fields. */
  land_area_id: text().optional().label('field'),
  land_areas_group_id: text().optional().label('land area'),
  labels: ids().label('labels'),
  members: ids().label('members'),
  links: list(LinkSchema)
    .max(100)
    .default(() => [])
    .label('links'),
})

/** One of the farm's coloured tags. Some have no text and say all by their colour. */
export const LabelsSchema = record({
  ...SchemaDefs.base(),
  title: text().max(100).optional().label('title'),
  color: text().max(30).optional().label('color'),
})

export const CommentsSchema = record({
  ...SchemaDefs.base(),
  note_id: text(),
  last_update: date().onInsert(() => new Date()),
  content: text().max(5000).label('content'),
})
