import {
  as,
  flag,
  list,
  collection,
  currentCaller,
  type Doc,
  type DocumentOf,
  edited,
  Failure,
  FileCollection,
  free,
  method,
  owned,
  ownedAlive,
  ownedWhere,
  publication,
  record,
  t,
  text,
} from '../../platform/data.ts'
import { findColleague } from '../../accounts/data/colleagues.ts'
import { type Field, Fields } from '../../fields/data/fieldRecords.ts'
import { FieldsGroups } from '../../fields/data/fieldsGroups.ts'
import { NoteLists } from './noteLists.ts'
import { Beside, placed, renumber } from './order.ts'
import { One, refusedAs } from './refusals.ts'
import { NotesSchema } from './schemas/notes.ts'
import { notesOrders, ordered } from './tables/notesOrders.ts'

/** Nobody puts so much there by hand; sorting, moving and copying take all of it at once. */
const MOST_IN_LIST = { cards: 1000, signs: 1_000_000 }
type Values = Partial<Doc<typeof NotesSchema>>

export const Notes = collection('Orvana.Notes', NotesSchema, {
  indexes: ['company_id', 'user_id', 'note_list_id', 'land_area_id', 'land_areas_group_id'],
  finders: {
    /** The cards of a list, from the top. */
    inList(listId: string | undefined) {
      return this.find(cardsOf(listId), { sort: { position: 1, created: 1 } }).fetch()
    },
    /** The note of a field, wherever it has been moved to. */
    ofField(land_area_id: string) {
      return this.findOne(ownedWhere({ land_area_id }))
    },
    /** The place below the last card of a list, which must have room for these as they are now. */
    endOf(listId: string | null | undefined, these: readonly Values[]): number {
      const ids = new Set(these.map(({ _id }) => _id))
      const others = this.find(cardsOf(listId))
        .frozen()
        .filter(({ _id }) => !ids.has(_id))
      const { cards, signs } = MOST_IN_LIST
      if (others.length + these.length > cards) throw new Failure(422, t('notes.listFull', { most: cards }))
      if (signsIn(others) + signsIn(these) > signs) throw new Failure(422, 'notes.listTooLong')
      return others.length + 1
    },
    /** Puts a new one at the end of its list. */
    add(values: Parameters<typeof this.insert>[0]): string {
      return this.insert({ ...values, position: this.endOf(values.note_list_id, [values]) })
    },
    /** Numbers the cards of a list anew after one was moved, came or went. */
    renumber(listId: string | undefined, order?: readonly Note[]): void {
      renumber(order ?? this.inList(listId), (id, position) => this.update(id, { $set: { position } }))
    },
    /** Takes a note into a list, or to another place in its own. */
    place(id: string, listId: string, beside: Beside): void {
      const note = this.findOne(ownedAlive(id))
      if (!note) throw new Failure(404, 'notes.gone')
      mustBeList(listId)
      const from = note.note_list_id
      if (from !== listId) {
        note.position = this.endOf(listId, [note])
        this.update(id, { $set: { note_list_id: listId, position: note.position } })
      }
      const others = this.inList(listId).filter(({ _id }) => _id !== id)
      this.renumber(listId, placed(others, note, beside))
      if (from !== listId) this.renumber(from)
    },
  },
})
export type Note = DocumentOf<typeof Notes>
const signsIn = (notes: readonly Values[]) => notes.reduce((sum, note) => sum + JSON.stringify(note).length, 0)
const cardsOf = (listId: string | null | undefined) => ownedWhere({ note_list_id: listId ?? null, archived: null })

/** What the note of a field is called at first. */
export function titleAbout({ name, land_area }: Pick<Field, 'name' | 'land_area'>): string {
  const { CTVEREC, ZKOD } = land_area ?? {}
  const block = CTVEREC || ZKOD ? `${CTVEREC ?? ''} ${ZKOD ?? ''}` : ''
  return [`${t('packages.notes.parcel')}:`, name, block].filter(Boolean).join(' ')
}

/** Photographs and papers that hang on a note: `meta.context_id` names it. */
export const NoteAttachments = new FileCollection('Orvana.FS.NoteAttachments', '/note-attachments', {
  see: 'notes.view',
  change: 'notes.edit',
  record: id => Notes.findOne(owned(id)),
})

/** A list may go while somebody still writes into it. */
function mustBeList(id: string | null | undefined): void {
  if (!NoteLists.findOne(ownedAlive(id ?? ''))) throw new Failure(404, 'notes.listGone')
}
/** Whoever was a member before may have left since, and stays one. */
function mustBeOurs({ land_area_id: field, land_areas_group_id: group, members }: Partial<Note>, stored?: Note): void {
  const isOurs = (!field || Fields.findOne(owned(field))) && (!group || FieldsGroups.findOne(owned(group)))
  if (!isOurs) throw new Failure(404, 'packages.notes.fieldNotExists')
  const { isSimulation, userId } = currentCaller()
  // the page doesn't know the farm's people
  if (isSimulation) return
  const known = new Set([userId, ...(stored?.members ?? [])])
  if (members?.some(id => !known.has(id) && !findColleague(id))) throw new Failure(404, 'accounts.people.notFound')
}

const Sent = NotesSchema.omit('_id', 'user_id', 'company_id', 'created', 'updated').partial()

export const NotesApi = {
  PUB: { ALL: publication('Orvana.Notes', { may: 'notes.view' }) },

  /** Changes what it is sent of a note and leaves the rest; without an id it is a new one. Gives its id. */
  createOrUpdateNote: method('Orvana_Notes_SubmitNote', {
    args: [
      Sent.extend({
        _id: text().optional(),
        user_id: text().optional(),
        pictures: text().optional(),
        /** What the fields were when somebody began to change them. */
        before: free<Partial<Note>>().optional(),
      }),
    ],
    may: 'notes.edit',
    refused: refusedAs('notes.edit.unauthorized'),
    run({ _id, user_id: _user, pictures: _pictures, before, ...values }): string {
      const stored = _id ? Notes.findOne(owned(_id)) : undefined
      if (_id && !stored) throw new Failure(404, 'notes.gone')
      mustBeOurs(values, stored)
      if (!stored || values.note_list_id) mustBeList(values.note_list_id)
      if (!stored) return Notes.add(values)
      const change = edited(stored, values, before ?? undefined)
      const list = change.note_list_id
      if (list && list !== stored.note_list_id && !stored.archived) Notes.place(stored._id, list, {})
      const now = { ...stored, ...change }
      const isMore = stored.archived ?? signsIn([now]) > signsIn([stored])
      if (isMore && !now.archived) Notes.endOf(now.note_list_id, [now])
      Notes.update(stored._id, { $set: change })
      return stored._id
    },
  }),

  removeNote: method('Orvana_Notes_RemoveNote', {
    args: [One.extend({ user_id: text().optional() })],
    may: 'notes.edit',
    refused: refusedAs('notes.delete.unauthorized'),
    run({ _id }) {
      const note = Notes.findOne(owned(_id ?? ''))
      if (!note) throw new Failure(404, 'common.notFound')
      Notes.remove(note._id)
      NoteAttachments.documents.remove(ownedWhere({ 'meta.context_id': note._id }))
      Notes.renumber(note.note_list_id)
    },
  }),

  getNotes: method('Orvana_Notes_GetNotes', {
    // callers name an order; it is always that of the board
    args: [record({ sortDesc: list(flag()), sortBy: list(text()) })],
    may: 'notes.view',
    on: 'server',
    gives: as<Note[]>(),
  }),

  getNote: method('Orvana_Notes_GetNote', {
    args: [One],
    may: 'notes.view',
    run: ({ _id }) => Notes.findOne(ownedAlive(_id ?? '')),
  }),

  /** The farm's people who can't see notes: what they are given there never reaches them. */
  whoCannotSee: method('Orvana_Notes_WhoCannotSee', {
    args: [],
    may: 'notes.view',
    on: 'server',
    gives: as<string[]>(),
  }),

  /** Those who have asked for mails about notes that are due. */
  whoIsReminded: method('Orvana_Notes_WhoIsReminded', {
    args: [],
    may: 'notes.view',
    on: 'server',
    gives: as<string[]>(),
  }),

  archiveNote: method('Orvana_Notes_ArchiveNote', {
    args: [One],
    may: 'notes.edit',
    run({ _id }) {
      const note = Notes.findOne(owned(_id ?? ''))
      Notes.change(owned(_id ?? ''), { $set: { archived: new Date() } })
      Notes.renumber(note?.note_list_id)
    },
  }),

  /** Brings a note back to the end of its list, or of the first one when its own is no longer on the board. */
  unarchiveNote: method('Orvana_Notes_UnarchiveNote', {
    args: [One],
    may: 'notes.edit',
    run({ _id }) {
      const note = Notes.findOne(owned(_id ?? ''))
      if (!note) throw new Failure(404, 'common.notFound')
      const lists = NoteLists.active()
      const list = lists.find(({ _id }) => _id === note.note_list_id) ?? lists[0]
      const note_list_id = list?._id ?? NoteLists.titled(t('packages.notes.parcels'))
      Notes.update(note._id, {
        $set: { archived: null, note_list_id, position: Notes.endOf(note_list_id, [note]) },
      })
    },
  }),

  /** Puts a card beside the one next to which it was dropped. */
  moveNote: method('Orvana_Notes_MoveNote', {
    args: [Beside.extend({ _id: text(), note_list_id: text() })],
    may: 'notes.edit',
    run: ({ _id, note_list_id, ...beside }) => Notes.place(_id, note_list_id, beside),
  }),

  sortNotesInList: method('Orvana_Notes_SortNotes', {
    args: [record({ note_list_id: text(), by: text().allowed(notesOrders) })],
    may: 'notes.edit',
    run: ({ note_list_id, by }) => Notes.renumber(note_list_id, ordered(Notes.inList(note_list_id), by)),
  }),

  copyNote: method('Orvana_Notes_CopyNote', {
    args: [Beside.extend({ _id: text(), title: text().max(500), note_list_id: text() })],
    may: 'notes.edit',
    run({ _id, title, note_list_id, ...beside }): string {
      const note = Notes.findOne(owned(_id))
      if (!note) throw new Failure(404, 'common.notFound')
      const copy = Notes.add({ ...copied(note), title, note_list_id })
      Notes.place(copy, note_list_id, beside)
      return copy
    },
  }),

  /** The note of a field, wherever it has been moved to; the first who asks makes it. */
  getNoteByLandAreaId: method('Orvana_Notes_GetNoteByLandAreaId', {
    args: [record({ land_area_id: text() })],
    may: 'notes.view',
    on: 'server',
    gives: as<Note>(),
  }),

  /** One more note about a field or a group of fields, in the list that holds such notes. Gives its id. */
  addAbout: method('Orvana_Notes_AddAbout', {
    args: [Sent],
    may: 'notes.edit',
    run(about): string {
      mustBeOurs(about)
      const list = about.land_areas_group_id
        ? t('packages.ui-vue-components.components.NoteDialogGlobal.fieldGroups')
        : t('packages.notes.parcels')
      return Notes.add({ ...about, note_list_id: NoteLists.titled(list) })
    },
  }),
}

/** What a copy takes over: neither its place nor whose it is. */
export function copied({ description, dueDate, completed, lat, lng, zoom, labels, members, links, ...note }: Note) {
  const { land_area_id, land_areas_group_id, watched } = note
  return {
    description,
    dueDate,
    completed,
    lat,
    lng,
    zoom,
    labels,
    members,
    links,
    land_area_id,
    land_areas_group_id,
    watched,
  }
}
