/*
 * Sends changes to notes to the server and keeps one note, the one last asked for by its field.
 * Only loadNoteByLandArea touches that state; the other actions hand their input to a command and
 * return its outcome. They do so through answerOrRefusal, which shows a refusal and gives
 * undefined, except removeNote, whose rejection reaches the caller.
 */
import type { Module, MutationTree } from 'vuex'
import { type ModuleContext, put } from '../../platform/browser.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import type { NoteList } from '../data/noteLists.ts'
import { type Note, Notes, NotesApi, titleAbout } from '../data/notes.ts'
import type { Beside } from '../data/order.ts'
import type { NotesOrder } from '../data/tables/notesOrders.ts'
import { answerOrRefusal } from './sendChange.ts'
import { SET_CURRENT_NOTE } from './mutationTypes.ts'

/**
 * A function, so that each store made from this module gets a state of its own.
 */
const state = () => ({
  /** The one that was asked for last by what it is about. */
  currentNote: undefined as Partial<Note> | undefined,
})
type NotesState = ReturnType<typeof state>
type Given = Partial<Note> & { before?: Partial<Note> }

const mutations = { [SET_CURRENT_NOTE]: put('currentNote') } satisfies MutationTree<NotesState>
type Context = ModuleContext<NotesState, typeof mutations>

const notesStore = {
  state,
  mutations,
  actions: {
    /** The field's note, or what a new one begins with: it isn't there before somebody saves it. */
    loadNoteByLandArea({ commit }: Context, { landAreaId }: { landAreaId: string }) {
      const field = Fields.findOne(landAreaId)
      // This draft has no _id, which tells it from a saved note. For an unknown field it is
      // undefined.
      const begun = field && { title: titleAbout(field), land_area_id: landAreaId }
      // A saved note wins over the draft. With neither, currentNote becomes undefined, so the note
      // of the field before does not linger.
      commit(SET_CURRENT_NOTE, Notes.ofField(landAreaId) ?? begun)
    },
    // Takes the whole list but sends only its _id.
    createNote: (_, { noteList, noteTitle }: { noteList: NoteList; noteTitle: string }) =>
      answerOrRefusal(NotesApi.createOrUpdateNote.call({ title: noteTitle, note_list_id: noteList._id })),
    updateNote: (_, note: Given) => answerOrRefusal(NotesApi.createOrUpdateNote.call(note)),
    archiveNote: (_, { _id }: Pick<Note, '_id'>) => answerOrRefusal(NotesApi.archiveNote.call({ _id })),
    unarchiveNote: (_, { _id }: Pick<Note, '_id'>) => answerOrRefusal(NotesApi.unarchiveNote.call({ _id })),
    removeNote: (_, { _id }: Pick<Note, '_id'>) => NotesApi.removeNote.call({ _id }),
    copyNote: (_, copy: Beside & { _id: string; title: string; note_list_id: string }) =>
      answerOrRefusal(NotesApi.copyNote.call(copy)),
    moveNote: (_, move: Beside & { _id: string; note_list_id: string }) =>
      answerOrRefusal(NotesApi.moveNote.call(move)),
    // The command knows the two values by other names: listId goes as note_list_id,
    // sortAccordingTo as by.
    sortNotesInList: (_, { listId, sortAccordingTo }: { listId: string; sortAccordingTo: NotesOrder }) =>
      answerOrRefusal(NotesApi.sortNotesInList.call({ note_list_id: listId, by: sortAccordingTo })),
  },
} satisfies Module<NotesState, unknown>
export default notesStore
