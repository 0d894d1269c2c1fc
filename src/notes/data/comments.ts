import {
  collection,
  currentCaller,
  type DocumentOf,
  Failure,
  method,
  owned,
  publication,
  record,
  text,
} from '../../platform/data.ts'
import { Notes } from './notes.ts'
import { CommentsSchema } from './schemas/notes.ts'

/** What colleagues write under a note. */
export const Comments = collection('Orvana.NoteComments', CommentsSchema, { indexes: ['note_id', 'company_id'] })
export type Comment = DocumentOf<typeof Comments>

/** Everybody changes and removes his own words only. */
const own = (id: string) => ({ $and: [owned(id), { user_id: currentCaller().userId ?? null }] })

// whoever reads the board may have his say, also when he doesn't put it in order
export const CommentsApi = {
  PUB: {
    OF_NOTE: publication('Orvana.NoteComments', { args: [text()], may: 'notes.view' }),
    /** Of all notes, to be read without a signal. */
    LATEST: publication('Orvana.NoteComments.Latest', { may: 'notes.view' }),
  },

  createComment: method('Orvana_Notes_SubmitComment', {
    args: [CommentsSchema.pick('note_id', 'content')],
    may: 'notes.view',
    run({ note_id, content }): string {
      if (!Notes.findOne(owned(note_id))) throw new Failure(404, 'common.notFound')
      return Comments.insert({ note_id, content })
    },
  }),

  updateComment: method('Orvana_Notes_UpdateComment', {
    // callers send the whole comment
    args: [record({ _id: text(), content: CommentsSchema.fields.content })],
    clean: true,
    may: 'notes.view',
    run: ({ _id, content }) => void Comments.change(own(_id), { $set: { content } }),
  }),

  removeComment: method('Orvana_Notes_RemoveComment', {
    args: [record({ _id: text() })],
    clean: true,
    may: 'notes.view',
    run({ _id }) {
      if (!Comments.remove(own(_id))) throw new Failure(404, 'common.notFound')
    },
  }),
}

Notes.after.remove.push(({ _id }) => void Comments.remove({ note_id: _id }))
