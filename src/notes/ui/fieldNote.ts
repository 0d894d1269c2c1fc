import { call } from '../../platform/data.ts'

/** What a note is about: one of the two. */
export type NoteContext = { land_area_id: string } | { land_areas_group_id: string }

export interface Note {
  _id: string
  note_list_id?: string
  created?: Date
  land_area_id?: string
  land_areas_group_id?: string
}
export interface NoteList {
  _id: string
  title?: string
}
export interface CreatedNote {
  noteId: string
  list: NoteList
}

const active = <T>(method: string, sortBy: string) =>
  call(method, { sortDesc: [true], sortBy: [sortBy] }) as Promise<T[]>
const noteLists = () => active<NoteList>('Orvana_NoteLists_GetNoteLists', 'position')
const notes = () => active<Note>('Orvana_Notes_GetNotes', 'created')

async function listTitled(title: string): Promise<NoteList> {
  const lists = await noteLists()
  const titled = (list: NoteList) => list.title === title
  const found = lists.find(titled)
  if (found) return found
  await call('Orvana_NoteLists_SubmitNoteList', { title, position: lists.length + 1, watched: false })
  return (await noteLists()).find(titled)!
}

/**
 * A new note at the end of the list with the given title, which is made when there is none. The server says nothing
 * about the note it made, so it is looked up: what is new in the list, about the same field, and latest. A colleague's
 * note of the same moment is not mistaken for it.
 */
async function create(context: NoteContext, listTitle: string, title: string): Promise<CreatedNote> {
  const list = await listTitled(listTitle)
  const inList = (note: Note) => note.note_list_id === list._id
  const before = (await notes()).filter(inList)
  await call('Orvana_Notes_SubmitNote', { title, note_list_id: list._id, position: before.length + 1, ...context })

  const known = new Set(before.map(({ _id }) => _id))
  const [[field, id]] = Object.entries(context) as [[keyof Note, string]]
  const [made] = (await notes())
    .filter(note => inList(note) && !known.has(note._id) && note[field] === id)
    .sort((a, b) => Number(b.created) - Number(a.created))
  if (!made) throw new Error('The new note was not found')
  return { noteId: made._id, list }
}

const underway = new Map<string, Promise<CreatedNote>>()

/** A dialog that is set up twice in a row still makes one note. */
export function createFieldNote(context: NoteContext, listTitle: string, title: string): Promise<CreatedNote> {
  const key = Object.values(context).join()
  const running = underway.get(key) ?? create(context, listTitle, title).finally(() => underway.delete(key))
  underway.set(key, running)
  return running
}
