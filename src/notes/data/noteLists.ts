import { collection, textTable } from '../../platform/data.ts'
import { NoteListsSchema } from './schemas/noteLists.ts'

const title = textTable('packages.notes.defaultLists.', ['purchase', 'customers', 'orders', 'store', 'authorities'])
const DEFAULT_LISTS = ['purchase', 'customers', 'orders', 'store', 'authorities'] as const

export const NoteLists = collection('Orvana.NoteLists', NoteListsSchema, {
  indexes: ['company_id', 'user_id'],
  finders: {
    /** The board of a new farm. */
    createBaseNotesLists(userId: string, companyId: string) {
      const now = new Date()
      DEFAULT_LISTS.forEach((list, i) => {
        this.insert({
          user_id: userId,
          company_id: companyId,
          title: title(list),
          position: i + 1,
          ...(i === 0 && { watched: true }),
          created: now,
          updated: now,
        })
      })
    },
  },
})
