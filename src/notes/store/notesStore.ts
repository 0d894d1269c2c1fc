import type { Module } from 'vuex'
import { put } from '../../platform/browser.ts'
import type { NoteList } from '../data/noteLists.ts'
import { type Note, NotesApi } from '../data/notes.ts'
import type { Beside } from '../data/order.ts'
import type { NotesOrder } from '../data/tables/notesOrders.ts'
import { changing } from './changing.ts'
import { SET_CURRENT_NOTE } from './mutationTypes.ts'

const state = () => ({
  /** The one that was asked for last by what it is about. */
  currentNote: undefined as Note | undefined,
})
export type notesState = ReturnType<typeof state>
type Given = Partial<Note> & { before?: Partial<Note> }

const notesStore: Module<notesState, unknown> = {
  state,
  mutations: { [SET_CURRENT_NOTE]: put<notesState, 'currentNote'>('currentNote') },
  actions: {
    /** The field's note; the first who asks makes it. */
    async loadNoteByLandArea({ commit }, { landAreaId }: { landAreaId: string }) {
      const found = await changing(NotesApi.getNoteByLandAreaId.call({ land_area_id: landAreaId }))
      if (found) commit(SET_CURRENT_NOTE, found.answer)
    },
    createNote: (_, { noteList, noteTitle }: { noteList: NoteList; noteTitle: string }) =>
      changing(NotesApi.createOrUpdateNote.call({ title: noteTitle, note_list_id: noteList._id })),
    updateNote: (_, note: Given) => changing(NotesApi.createOrUpdateNote.call(note)),
    archiveNote: (_, { _id }: Pick<Note, '_id'>) => changing(NotesApi.archiveNote.call({ _id })),
    unarchiveNote: (_, { _id }: Pick<Note, '_id'>) => changing(NotesApi.unarchiveNote.call({ _id })),
    removeNote: (_, { _id }: Pick<Note, '_id'>) => NotesApi.removeNote.call({ _id }),
    copyNote: (_, copy: Beside & { _id: string; title: string; note_list_id: string }) =>
      changing(NotesApi.copyNote.call(copy)),
    moveNote: (_, move: Beside & { _id: string; note_list_id: string }) => changing(NotesApi.moveNote.call(move)),
    sortNotesInList: (_, { listId, sortAccordingTo }: { listId: string; sortAccordingTo: NotesOrder }) =>
      changing(NotesApi.sortNotesInList.call({ note_list_id: listId, by: sortAccordingTo })),
  },
}
export default notesStore
