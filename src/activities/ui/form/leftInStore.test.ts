// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { startMirror, stateOf } from '../../../platform/browser.ts'
import { setSent } from '../../../platform/documents/browser/mirror.ts'
import { setRoad } from '../../../platform/methods/method.ts'
import { freshStores } from '../../../platform/testing/browser/freshStores.ts'
import { StoreItems } from '../../../stores/data/storeItems.ts'
import { kit } from '../../../widgets/testing.ts'
import activitiesStore from '../../store/activitiesStore.ts'
import { editedActivity } from '../editedActivity.ts'
import InputEditor from './InputEditor.vue'

/**
 * The open dialog stands for many works being edited at once, and replaceInputs is set explicitly
 * so that the rows differ in that alone.
 */
const many = { showDialog: true, replaceInputs: false }
// A dose for a hectare can't be counted off the store without knowing the land of each work, and
// neither can an amount that replaces unknown former ones. An amount in kg for many works together
// can be, so there the rest is told.
test.each([
  ['one work', 'kg/ha', true, {}],
  ['many works, each on land of its own', 'kg/ha', false, many],
  ['many works together', 'kg', true, many],
  ['many works, in place of what they had', 'kg', false, { ...many, replaceInputs: true }],
])('what is left in the store after %s, in %s: %s', async (_, dose_unit, isTold, bulk) => {
  startMirror()
  freshStores({ activitiesStore })
  setSent(StoreItems.name, 'card', () => ({ _id: 'card', name: 'LAV', type: StoreItems.TYPE.OTHER, unit: 'kg' }))
  // The amounts are keyed by store item, and 'card' matches both the item above and the
  // store_item_id of the input. Other calls get no answer.
  setRoad(async ({ name }) => (name === 'Orvana_StoreItems_GetStats' ? { card: { amount: 500 } } : undefined))
  Object.assign(stateOf('activitiesStore').activitiesBulkUpdateForm, bulk)
  const used = { input_type: 'other', input_id: 'lav', dose: 100, dose_unit, store_item_id: 'card' } as const
  Object.assign(editedActivity(), { inputs: [{ id: 'a', ...used }] })
  const editor = mount(InputEditor, { props: { index: 0, kindLabel: '' }, global: { plugins: [kit()] } })
  await flushPromises()
  // The text is compared with isTold both ways, so the rows marked false fail if the rest is
  // shown.
  expect(editor.text().includes('activities.form.left')).toBe(isTold)
})
