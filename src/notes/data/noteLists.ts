import { collection, type DocumentOf, ownedWhere, textTable } from '../../platform/data.ts'
import { renumber } from './order.ts'
import { NoteListsSchema } from './schemas/noteLists.ts'

const DEFAULT_LISTS = ['purchase', 'customers', 'orders', 'store', 'authorities'] as const
const title = textTable('packages.notes.defaultLists.', ['purchase', 'customers', 'orders', 'store', 'authorities'])

export const NoteLists = collection('Orvana.NoteLists', NoteListsSchema, {
  indexes: ['company_id', 'user_id'],
  finders: {
    /** The columns of the caller's board, from the left. */
    active() {
      return this.find(ownedWhere({ archived: null }), { sort: { position: 1, created: 1 } }).fetch()
    },
    /** Puts a new one on the right of all others. */
    add(values: { title?: string | null | undefined; watched?: boolean | null | undefined }): string {
      return this.insert({ ...(values as Partial<NoteList>), position: this.active().length + 1 })
    },
    /** The list of this title; it is made when there is none. */
    titled(wanted: string): string {
      return this.active().find(list => list.title === wanted)?._id ?? this.add({ title: wanted, watched: false })
    },
    /** Numbers the columns anew after one was moved, came or went. */
    renumber(order?: readonly NoteList[]): void {
      renumber(order ?? this.active(), (id, position) => this.update(id, { $set: { position } }))
    },
    /** The board of a new farm. */
    createBaseNotesLists(userId: string, companyId: string) {
      DEFAULT_LISTS.forEach((list, i) => {
        this.insert({
          user_id: userId,
          company_id: companyId,
          title: title(list),
          position: i + 1,
          ...(i === 0 && { watched: true }),
        })
      })
    },
  },
})
export type NoteList = DocumentOf<typeof NoteLists>
