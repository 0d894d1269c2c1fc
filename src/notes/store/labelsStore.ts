import type { Module } from 'vuex'
import { type Label, Labels, LabelsApi } from '../data/labels.ts'
import { changing } from './changing.ts'

/** The farm's coloured tags. */
const labelsStore: Module<object, unknown> = {
  getters: { labels: () => Labels.all() },
  actions: {
    createLabel: (_, { title, color }: Pick<Label, 'title' | 'color'>) =>
      changing(LabelsApi.createOrUpdateLabel.call({ title, color })),
    updateLabel: (_, { _id, title, color }: Pick<Label, '_id' | 'title' | 'color'>) =>
      changing(LabelsApi.createOrUpdateLabel.call({ _id, title, color })),
    removeLabel: (_, _id: string) => LabelsApi.removeLabel.call({ _id }),
  },
}
export default labelsStore
