import type { Module } from 'vuex'
import { type NoteList, NoteLists } from '../data/noteLists.ts'
import { NoteListsApi } from '../data/noteListsApi.ts'
import type { Beside } from '../data/order.ts'
import { changing } from './changing.ts'

type Given = Partial<NoteList> & { before?: Partial<NoteList> }

/** The board's columns. The page follows them; each change is one command, so two who sort at once end with one order. */
const noteListsStore: Module<object, unknown> = {
  getters: {
    noteLists: () => NoteLists.active(),
    activeNoteLists: (_, { noteLists }: { noteLists: NoteList[] }) => noteLists.length,
  },
  actions: {
    createNoteList: (_, title: string) =>
      changing(NoteListsApi.createOrUpdateNoteList.call({ title, notes: [], watched: false })),
    updateNoteList: (_, list: Given) => changing(NoteListsApi.createOrUpdateNoteList.call(list)),
    archiveNoteList: (_, { _id }: NoteList) => changing(NoteListsApi.archiveNoteList.call({ _id })),
    unarchiveNoteList: (_, _id: string) => changing(NoteListsApi.unarchiveNoteList.call({ _id })),
    removeNoteList: (_, { _id }: NoteList) => NoteListsApi.removeNoteList.call({ _id }),
    copyNoteList: (_, copy: { _id: string; title: string }) => changing(NoteListsApi.copyNoteList.call(copy)),
    moveNoteList: (_, move: Beside & { _id: string }) => changing(NoteListsApi.moveNoteList.call(move)),
    archiveNotes: (_, { _id }: NoteList) => changing(NoteListsApi.archiveNotes.call({ _id })),
    moveNotes: (_, lists: { from: string; to: string }) => changing(NoteListsApi.moveNotes.call(lists)),
  },
}
export default noteListsStore
