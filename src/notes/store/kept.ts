import { ColleaguesApi } from '../../accounts/data/colleagues.ts'
import type { Kept, Question } from '../../platform/browser.ts'
import { CommentsApi } from '../data/comments.ts'
import { LabelsApi } from '../data/labels.ts'
import { NoteListsApi } from '../data/noteListsApi.ts'
import { NotesApi } from '../data/notes.ts'

/** The board, which is read where there is no signal: what is to be bought stands there. */
export default {
  subscriptions: () =>
    [LabelsApi.PUB.ALL, NoteListsApi.PUB.ALL, NotesApi.PUB.ALL, CommentsApi.PUB.LATEST].map(({ name }): Question => [
      name,
    ]),
  // who has written what
  answers: () => [[ColleaguesApi.inCompany.name, true]],
  deletes: {
    [NotesApi.removeNote.name]: () => true,
    [NotesApi.archiveNote.name]: () => true,
    [NotesApi.unarchiveNote.name]: () => false,
    [CommentsApi.removeComment.name]: () => true,
  },
} satisfies Kept
