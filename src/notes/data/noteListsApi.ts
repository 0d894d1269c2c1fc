/*
 * Changes the columns of the notes board and moves, copies or archives the cards in them. Active
 * columns are kept numbered from the left, so what takes a column away or moves it ends with
 * NoteLists.renumber, while a new or returning one goes to the right end. Archiving writes a date
 * into archived, and null there means active. Methods that touch cards go through Notes as well,
 * as cards know their list by note_list_id.
 */
import {
  flag,
  list,
  edited,
  Failure,
  free,
  method,
  owned,
  ownedAlive,
  ownedWhere,
  publication,
  record,
  text,
} from '../../platform/data.ts'
import { type NoteList, NoteLists } from './noteLists.ts'
import { copied, Notes } from './notes.ts'
import { Beside, placed } from './order.ts'
import { One, refusedAs } from './refusals.ts'
import { NoteListsSchema } from './schemas/noteLists.ts'

/**
 * All of these are optional, so a caller can send just the fields that it changes.
 */
const Sent = NoteListsSchema.pick('title', 'notes', 'position', 'watched', 'archived').partial()

export const NoteListsApi = {
  PUB: { ALL: publication('Orvana.NoteLists', { may: 'notes.view' }) },

  /** Changes what it is sent of a list and leaves the rest; without an id it is a new one. Gives its id. */
  createOrUpdateNoteList: method('Orvana_NoteLists_SubmitNoteList', {
    args: [
      Sent.extend({
        _id: text().optional(),
        user_id: text().optional(),
        before: free<Partial<NoteList>>().optional(),
      }),
    ],
    may: 'notes.edit',
    refused: refusedAs('notelists.edit.unauthorized'),
    run({ _id, user_id: _user, before, ...values }): string {
      // A position sent with a new list has no effect: add puts its own after the values, one more
      // than the number of active columns.
      if (!_id) return NoteLists.add(values)
      const stored = NoteLists.findOne(owned(_id))
      // edited gets the stored list, the new values and what the caller had before; a null before
      // is passed on as undefined. When no list is found, the values go on as they came.
      NoteLists.change(owned(_id), { $set: stored ? edited(stored, values, before ?? undefined) : values })
      return _id
    },
  }),

  /** Its notes lie in the archive from then on. */
  removeNoteList: method('Orvana_NoteLists_RemoveNoteList', {
    args: [One.extend({ user_id: text().optional() })],
    may: 'notes.edit',
    refused: refusedAs('notelists.delete.unauthorized'),
    run({ _id = '' }) {
      // This comes before the notes are touched, so an id that matches no list leaves all notes as
      // they are.
      if (!NoteLists.remove(owned(_id ?? ''))) throw new Failure(404, 'common.notFound')
      // Notes already in the archive are left out and keep the date on which they went there.
      const left = ownedWhere({ note_list_id: _id, archived: null })
      Notes.update(left, { $set: { archived: new Date() } }, { multi: true })
      // add counts the active columns to find the next position. If 1, 3 and 4 were left as they
      // are, the next would be a second 4.
      NoteLists.renumber()
    },
  }),

  getNoteLists: method('Orvana_NoteLists_GetNoteLists', {
    // callers name an order; it is always that of the board
    args: [record({ sortDesc: list(flag()).optional(), sortBy: list(text()).optional() })],
    may: 'notes.view',
    run: () => NoteLists.active(),
  }),

  getNoteList: method('Orvana_NoteLists_GetNoteList', {
    args: [One],
    may: 'notes.view',
    run: ({ _id }) => NoteLists.findOne(ownedAlive(_id ?? '')),
  }),

  archiveNoteList: method('Orvana_NoteLists_ArchiveNoteList', {
    args: [One],
    may: 'notes.edit',
    run({ _id }) {
      NoteLists.change(owned(_id ?? ''), { $set: { archived: new Date() } })
      // This must follow the change, as renumber reads the active columns and the archived one
      // should no longer be among them.
      NoteLists.renumber()
    },
  }),

  unarchiveNoteList: method('Orvana_NoteLists_UnarchiveNoteList', {
    args: [One],
    may: 'notes.edit',
    run({ _id }) {
      // An archived list isn't counted among the active ones, so with three columns on the board
      // it comes back as the fourth.
      NoteLists.change(owned(_id ?? ''), { $set: { archived: null, position: NoteLists.active().length + 1 } })
    },
  }),

  /** Puts a column beside the one next to which it was dropped. */
  moveNoteList: method('Orvana_NoteLists_MoveNoteList', {
    args: [Beside.extend({ _id: text() })],
    may: 'notes.edit',
    run({ _id, ...beside }) {
      const list = NoteLists.findOne(ownedAlive(_id))
      if (!list) throw new Failure(404, 'common.notFound')
      // The moved list is taken out of the row before placed puts it in at its new place;
      // otherwise it would be there twice.
      const others = NoteLists.active().filter(other => other._id !== _id)
      NoteLists.renumber(placed(others, list, beside))
    },
  }),

  /** A new list with copies of the cards. Gives its id. */
  copyNoteList: method('Orvana_NoteLists_CopyNoteList', {
    args: [record({ _id: text(), title: text().max(200) })],
    may: 'notes.edit',
    run({ _id, title }): string {
      const list = NoteLists.findOne(ownedAlive(_id))
      if (!list) throw new Failure(404, 'common.notFound')
      const copy = NoteLists.add({ title, watched: list.watched })
      const notes = Notes.inList(_id)
      // The first position is asked for once, before any copy is inserted; the copies then count
      // up from it and keep their order. If it is 1, three cards get 1, 2 and 3.
      const first = Notes.endOf(copy, notes.map(copied))
      notes.forEach((note, i) => {
        // The title stands after the copied fields, so the copy bears exactly the title of its
        // original.
        Notes.insert({ ...copied(note), title: note.title, note_list_id: copy, position: first + i })
      })
      return copy
    },
  }),

  /** Takes all cards of a list to the end of another. */
  moveNotes: method('Orvana_NoteLists_MoveNotes', {
    args: [record({ from: text(), to: text() })],
    may: 'notes.edit',
    run({ from, to }) {
      // The target is looked up before any card is moved, so when it is gone the cards stay where
      // they were.
      if (!NoteLists.findOne(ownedAlive(to))) throw new Failure(404, 'notes.listGone')
      const notes = Notes.inList(from)
      const first = Notes.endOf(to, notes)
      notes.forEach(({ _id }, i) => {
        // Counting up from the first position keeps the cards in the order they had in the old
        // list. An empty list moves nothing and is no failure.
        Notes.update(_id, { $set: { note_list_id: to, position: first + i } })
      })
    },
  }),

  archiveNotes: method('Orvana_NoteLists_ArchiveNotes', {
    args: [record({ _id: text() })],
    may: 'notes.edit',
    run({ _id }) {
      // The list itself stays on the board; only its active cards get the date, so earlier archive
      // dates are kept.
      const cards = ownedWhere({ note_list_id: _id, archived: null })
      Notes.update(cards, { $set: { archived: new Date() } }, { multi: true })
    },
  }),
}
