// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { startMirror } from '../../../platform/browser.ts'
import { setRoad } from '../../../platform/methods/method.ts'
import { freshStores } from '../../../platform/testing/browser/freshStores.ts'
import { kit } from '../../../widgets/testing.ts'
import activitiesStore from '../../store/activitiesStore.ts'
import { editedActivity } from '../editedActivity.ts'
import InputEditor from './InputEditor.vue'

test('an organism with a comma in its name is offered as one', async () => {
  startMirror()
  freshStores({ activitiesStore })
  // The second name holds a comma itself, so the product lists two organisms although a split at
  // commas would find three.
  const uses = ['mšice', 'slimáčci, plzáci'].map(SO => ({ SO }))
  const product = { _id: 'p', OJP: 'Granule', ROZHODNUTI: { POUZITI: uses } }
  setRoad(async ({ name }) => (name === 'Orvana_Eagri_GetPlantsProtection' ? product : undefined))
  // The reason joins both names with the same comma and space that stand inside the second one. It
  // can be taken apart properly only by the names that the product lists.
  const protection = { reason: 'mšice, slimáčci, plzáci' }
  editedActivity().inputs = [{ id: 'a', input_type: 'protection', input_id: 'p', protection }]
  const editor = mount(InputEditor, { props: { index: 0, kindLabel: '' }, global: { plugins: [kit()] } })
  await flushPromises()
  // The exact list is expected: the name stays whole, and its halves aren't offered beside it.
  expect(editor.findComponent({ name: 'VCombobox' }).props('items')).toEqual(['mšice', 'slimáčci, plzáci'])
})
