/*
 * Passes each change to a comment on to the server and holds no state of its own. Each action
 * picks out just the fields its command needs, and answerOrRefusal turns a refusal into a message
 * and undefined.
 */
import type { Module } from 'vuex'
import { addComment, type Comment, CommentsApi } from '../data/comments.ts'
import { answerOrRefusal } from './sendChange.ts'

const commentsStore = {
  actions: {
    createComment: (_, { note_id, content }: Pick<Comment, 'note_id' | 'content'>) =>
      answerOrRefusal(addComment({ note_id, content })),
    updateComment: (_, { _id, content }: Pick<Comment, '_id' | 'content'>) =>
      answerOrRefusal(CommentsApi.updateComment.call({ _id, content })),
    removeComment: (_, { _id }: Pick<Comment, '_id'>) => answerOrRefusal(CommentsApi.removeComment.call({ _id })),
  },
} satisfies Module<object, unknown>
export default commentsStore
