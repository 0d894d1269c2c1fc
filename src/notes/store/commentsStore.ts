import type { Module } from 'vuex'
import { type Comment, CommentsApi } from '../data/comments.ts'
import { changing } from './changing.ts'

const commentsStore: Module<object, unknown> = {
  actions: {
    createComment: (_, { note_id, content }: Pick<Comment, 'note_id' | 'content'>) =>
      changing(CommentsApi.createComment.call({ note_id, content })),
    updateComment: (_, { _id, content }: Pick<Comment, '_id' | 'content'>) =>
      changing(CommentsApi.updateComment.call({ _id, content })),
    removeComment: (_, { _id }: Pick<Comment, '_id'>) => changing(CommentsApi.removeComment.call({ _id })),
  },
}
export default commentsStore
