/*
 * Offers the active lists of the board and sends each change to them as a command. Nothing is kept
 * here: the getters read the collection. Most actions go through answerOrRefusal, so a caller
 * tells a refusal by undefined. removeNoteList and archiveNotes return the bare call, so their
 * callers must handle a rejection themselves.
 */
import type { Module } from 'vuex'
import { type NoteList, NoteLists } from '../data/noteLists.ts'
import { NoteListsApi } from '../data/noteListsApi.ts'
import type { Beside } from '../data/order.ts'
import { answerOrRefusal } from './sendChange.ts'

type Given = Partial<NoteList> & { before?: Partial<NoteList> }

/** The board's columns. The page follows them; each change is one command, so two who sort at once end with one order. */
const noteListsStore = {
  getters: {
    noteLists: () => NoteLists.active(),
    // Counts through the getter above, so both follow the same choice of lists.
    activeNoteLists: (_, { noteLists }: { noteLists: NoteList[] }) => noteLists.length,
  },
  actions: {
    // No _id is sent, which sets this apart from an update through the same command.
    createNoteList: (_, title: string) =>
      answerOrRefusal(NoteListsApi.createOrUpdateNoteList.call({ title, notes: [], watched: false })),
    updateNoteList: (_, list: Given) => answerOrRefusal(NoteListsApi.createOrUpdateNoteList.call(list)),
    archiveNoteList: (_, { _id }: NoteList) => answerOrRefusal(NoteListsApi.archiveNoteList.call({ _id })),
    unarchiveNoteList: (_, _id: string) => answerOrRefusal(NoteListsApi.unarchiveNoteList.call({ _id })),
    removeNoteList: (_, { _id }: NoteList) => NoteListsApi.removeNoteList.call({ _id }),
    copyNoteList: (_, copy: { _id: string; title: string }) => answerOrRefusal(NoteListsApi.copyNoteList.call(copy)),
    moveNoteList: (_, move: Beside & { _id: string }) => answerOrRefusal(NoteListsApi.moveNoteList.call(move)),
    archiveNotes: (_, { _id }: NoteList) => NoteListsApi.archiveNotes.call({ _id }),
    moveNotes: (_, lists: { from: string; to: string }) => answerOrRefusal(NoteListsApi.moveNotes.call(lists)),
  },
} satisfies Module<object, unknown>
export default noteListsStore
