/*
 * Reads the labels from their collection and sends changes to the server. Creating and updating
 * share one command and differ by the _id. A refused removal rejects to the caller, while the
 * other two show the refusal and give undefined.
 */
import type { Module } from 'vuex'
import { type Label, Labels, LabelsApi } from '../data/labels.ts'
import { answerOrRefusal } from './sendChange.ts'

/** The farm's coloured tags. */
const labelsStore = {
  getters: { labels: () => Labels.all() },
  actions: {
    createLabel: (_, { title, color }: Pick<Label, 'title' | 'color'>) =>
      answerOrRefusal(LabelsApi.createOrUpdateLabel.call({ title, color })),
    updateLabel: (_, { _id, title, color }: Pick<Label, '_id' | 'title' | 'color'>) =>
      answerOrRefusal(LabelsApi.createOrUpdateLabel.call({ _id, title, color })),
    removeLabel: (_, _id: string) => LabelsApi.removeLabel.call({ _id }),
  },
} satisfies Module<object, unknown>
export default labelsStore
