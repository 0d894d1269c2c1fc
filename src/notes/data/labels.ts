/*
 * Keeps the labels that notes can carry and offers the methods to make, change, remove and read
 * them. Reading needs the right to view notes, changing the right to edit them. Lookups by id go
 * through owned and the list through ownedWhere, so a new method should select its labels in the
 * same way.
 */
import {
  flag,
  list,
  collection,
  type DocumentOf,
  Failure,
  method,
  owned,
  ownedWhere,
  publication,
  record,
  text,
} from '../../platform/data.ts'
import { One, refusedAs } from './refusals.ts'
import { LabelsSchema } from './schemas/notes.ts'

export const Labels = collection('Orvana.Labels', LabelsSchema, {
  indexes: ['company_id', 'user_id'],
  finders: {
    /** All of the farm, the oldest first. */
    all() {
      return this.find(ownedWhere(), { sort: { created: 1 } }).fetch()
    },
  },
})
export type Label = DocumentOf<typeof Labels>

export const LabelsApi = {
  PUB: { ALL: publication('Orvana.Labels', { may: 'notes.view' }) },

  createOrUpdateLabel: method('Orvana_Labels_SubmitLabel', {
    args: [LabelsSchema.pick('title', 'color').extend({ _id: text().optional(), user_id: text().optional() })],
    may: 'notes.edit',
    refused: refusedAs('labels.edit.unauthorized'),
    // The user_id that callers send is taken out here, so it never reaches the stored values.
    run({ _id, user_id: _user, ...values }): string {
      // A missing or empty id makes a new label; otherwise the title and color are set on the one
      // that is there, and its own id is given back.
      if (!_id) return Labels.insert(values)
      Labels.change(owned(_id), { $set: values })
      return _id
    },
  }),

  /** Notes that carry it show it no more. */
  removeLabel: method('Orvana_Labels_RemoveLabel', {
    args: [One.extend({ user_id: text().optional() })],
    may: 'notes.edit',
    refused: refusedAs('labels.delete.unauthorized'),
    run({ _id }) {
      // Nothing removed means that no label matched, and the caller is told so instead of seeing a
      // success.
      if (!Labels.remove(owned(_id ?? ''))) throw new Failure(404, 'common.notFound')
    },
  }),

  getLabels: method('Orvana_Labels_GetLabels', {
    args: [record({ sortDesc: list(flag()).optional(), sortBy: list(text()).optional() })],
    may: 'notes.view',
    // Callers may name an order, but the answer is always the oldest first.
    run: () => Labels.all(),
  }),

  getLabel: method('Orvana_Labels_GetLabel', {
    args: [One],
    may: 'notes.view',
    run: ({ _id }) => Labels.findOne(owned(_id ?? '')),
  }),
}
