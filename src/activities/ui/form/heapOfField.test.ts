// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { beforeEach, expect, test } from 'vitest'
import { startMirror } from '../../../platform/browser.ts'
import { setSent } from '../../../platform/documents/browser/mirror.ts'
import { setRoad } from '../../../platform/methods/method.ts'
import { type Caller, setCallerSource } from '../../../platform/rights/caller.ts'
import { freshStores } from '../../../platform/testing/browser/freshStores.ts'
import { StoreItems } from '../../../stores/data/storeItems.ts'
import { kit } from '../../../widgets/testing.ts'
import activitiesStore from '../../store/activitiesStore.ts'
import { editedActivity } from '../editedActivity.ts'
import ActivityProduct from './ActivityProduct.vue'
import InputEditor from './InputEditor.vue'

// The heaps below carry this same id as their user_id.
setCallerSource(
  () => ({ userId: 'jana' }) as Caller,
  () => ({ _id: 'jana' }),
)
beforeEach(() => {
  startMirror()
  freshStores({ activitiesStore })
  setRoad(async () => undefined)
  // All the heaps hold the same product, so what tells them apart for the choice is the field on
  // which they lie.
  const heap = { type: StoreItems.TYPE.FERTILIZER, fertilizer_id: 'hnuj', unit: 't', current_amount: 90 }
  for (const _id of ['luh', 'luh, other end', 'ves', 'les']) {
    // The first three letters name the field: 'luh, other end' becomes 'luh', which gives that
    // field two heaps, while 'ves' and 'les' have one each.
    const land_area_id = _id.slice(0, 3)
    setSent(StoreItems.name, _id, () => ({ _id, name: _id, land_area_id, user_id: 'jana', archived: null, ...heap }))
  }
})

// A heap on luh, the field that is edited at first, gives way to the one on ves once the work
// moves there. The heap on les lay on neither field, so the change of field leaves it chosen.
test.each([
  ['that of the field is left with it', 'luh, other end', 'ves'],
  ['one elsewhere was meant for any field', 'les', 'les'],
])('manure is spread from the heap on the field: %s', async (_, store_item_id, then) => {
  const used = { input_type: 'fertilizer', input_id: 'hnuj', dose: 30, dose_unit: 't/ha' }
  Object.assign(editedActivity(), {
    land_areas: [{ land_area_id: 'luh' }],
    inputs: [{ id: 'a', ...used, store_item_id }],
  })
  mount(InputEditor, { props: { index: 0, kindLabel: '' }, global: { plugins: [kit()] } })
  // The editor settles on luh first, so that the next assignment reaches it as a change of field
  // and not as its starting state.
  await flushPromises()
  editedActivity().land_areas = [{ land_area_id: 'ves' }]
  await flushPromises()
  expect(editedActivity().inputs![0]!.store_item_id).toBe(then)
})

test('manure that is brought to another field lies on the heap there', async () => {
  // The manure starts at the second heap of luh, so the expected 'ves' can't come from a choice
  // that was left as it was.
  const activity_data = { fertilizer_id: 'hnuj', amount: 30, unit: 't', store_item_id: 'luh, other end' }
  Object.assign(editedActivity(), {
    activity_type: 'movingToField',
    land_areas: [{ land_area_id: 'luh' }],
    activity_data,
  })
  mount(ActivityProduct, { global: { plugins: [kit()] } })
  await flushPromises()
  editedActivity().land_areas = [{ land_area_id: 'ves' }]
  await flushPromises()
  expect(editedActivity().activity_data!.store_item_id).toBe('ves')
})
