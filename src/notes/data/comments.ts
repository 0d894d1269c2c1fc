import {
  collection,
  currentCaller,
  type DocumentOf,
  Failure,
  idTime,
  method,
  newId,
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

/**
 * When the words that a call brings were written, maybe long before there was a signal: "tomorrow" counts from then. A phone's
 * clock may be wrong, so it is never ahead, nor before what they follow.
 */
function writtenAt(callsId: string, follows: Date): Date {
  const told = idTime(callsId).getTime()
  return new Date(Math.min(Date.now(), Math.max(told, follows.getTime() + 1)))
}

// whoever reads the board may have his say, also when he doesn't put it in order
export const CommentsApi = {
  PUB: {
    OF_NOTE: publication('Orvana.NoteComments', { args: [text()], may: 'notes.view' }),
    /** Of all notes, to be read without a signal. */
    LATEST: publication('Orvana.NoteComments.Latest', { may: 'notes.view' }),
  },

  createComment: method('Orvana_Notes_SubmitComment', {
    args: [
      CommentsSchema.pick('note_id', 'content').extend({
        /** The last comment that its author had before him. */
        after: text().optional(),
      }),
    ],
    may: 'notes.view',
    run({ note_id, content, after }): string {
      if (!Notes.findOne(owned(note_id))) throw new Failure(404, 'common.notFound')
      const answered = after ? Comments.findOne({ _id: after, note_id }) : undefined
      const _id = newId()
      // the note may have waited for the same signal
      const created = writtenAt(_id, answered?.created ?? idTime(note_id))
      return Comments.insert({ _id, note_id, content, created, last_update: created })
    },
  }),

  updateComment: method('Orvana_Notes_UpdateComment', {
    // callers send the whole comment
    args: [record({ _id: text(), content: CommentsSchema.fields.content })],
    clean: true,
    may: 'notes.view',
    run({ _id, content }) {
      const comment = Comments.findOne(own(_id))
      if (!comment) throw new Failure(404, 'common.notFound')
      Comments.update(_id, { $set: { content, last_update: writtenAt(newId(), comment.last_update) } })
    },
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

/** Whatever its author has read by now stays above it. */
export function addComment({ note_id, content }: Pick<Comment, 'note_id' | 'content'>): Promise<string> {
  const last = Comments.findOne({ note_id }, { sort: { created: -1 } })
  return CommentsApi.createComment.call({ note_id, content, ...(last && { after: last._id }) })
}

Notes.after.remove.push(({ _id }) => void Comments.remove({ note_id: _id }))
