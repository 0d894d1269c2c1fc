// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { act, startMirror, stateOf } from '../../../platform/browser.ts'
import { setSent } from '../../../platform/documents/browser/mirror.ts'
import { setRoad } from '../../../platform/methods/method.ts'
import { type Caller, setCallerSource } from '../../../platform/rights/caller.ts'
import { freshStores } from '../../../platform/testing/browser/freshStores.ts'
import { StoreItems } from '../../../stores/data/storeItems.ts'
import { kit } from '../../../widgets/testing.ts'
import activitiesStore from '../../store/activitiesStore.ts'
import { began, isEdited } from '../../store/edits.ts'
import { editedActivity } from '../editedActivity.ts'
import ActivityProduct from './ActivityProduct.vue'
import { keepFirstCrop, takeCropBeside } from './harvestByCrop.ts'

setCallerSource(
  () => ({ userId: 'jana' }) as Caller,
  () => ({ _id: 'jana' }),
)

const half = (crop_id: string) => ({ crop_id, crop_name: crop_id, hectares: 4 })
const halves = [half('wheat'), half('rape')]

/** Barley on the first field, wheat beside rape on the second. */
function harvest(activity_data: object) {
  startMirror()
  freshStores({ activitiesStore })
  const card = { type: StoreItems.TYPE.CROP, user_id: 'jana', archived: null, unit: 't' }
  for (const crop_id of ['barley', 'rape', 'wheat'])
    setSent(StoreItems.name, crop_id, () => ({ ...card, _id: crop_id, name: crop_id, crop_id }))
  const cropsThere = () => {
    const taken = editedActivity().activity_data?.crop_id
    const beside = { ...half(taken ?? 'wheat'), beside: halves, isUnsure: !taken }
    return { first: half('barley'), second: beside }
  }
  setRoad(async ({ name }) => {
    if (name === 'Orvana_Activities_GetCropsOfFields') return cropsThere()
    return name === 'Orvana_Activities_GetCropCards' ? { seed: [], seedAlone: [] } : undefined
  })
  const land_areas = ['first', 'second'].map(land_area_id => ({ land_area_id, covered_area: 4 }))
  const work = { activity_type: 'harvesting', from_date: new Date(2026, 6, 21), land_areas, activity_data }
  Object.assign(editedActivity(), work)
  stateOf('activitiesStore').fieldCrops = cropsThere() as never
}
const cardOf = () => editedActivity().activity_data?.store_item_id

test.each([
  ['the one that somebody has chosen', { crop_id: 'rape' }, 'second', 'rape'],
  [
    'the one that somebody has chosen, also with the card of another',
    { crop_id: 'rape', store_item_id: 'barley' },
    'second',
    'rape',
  ],
])('a harvest that is divided by crops keeps %s', async (_, said, kept, card) => {
  harvest({ yield: 3.5, yield_unit: 't/ha', ...said })
  mount(ActivityProduct, { global: { plugins: [kit()] } })
  await flushPromises()
  keepFirstCrop()
  await flushPromises()
  expect(editedActivity().land_areas).toMatchObject([{ land_area_id: kept }])
  expect(editedActivity().other_crops).toHaveLength(1)
  expect(cardOf()).toBe(card)
})

test('what a yield of two crops lacks is told until the harvest is divided', async () => {
  harvest({ yield_unit: 't/ha', crop_id: 'rape' })
  const form = mount(ActivityProduct, { global: { plugins: [kit()] } })
  await form.find('.yield input').setValue('4')
  await flushPromises()
  expect(form.find('.yield .v-input--error').exists()).toBe(true)
  keepFirstCrop()
  await flushPromises()
  expect(form.find('.yield .v-input--error').exists()).toBe(false)
})

test('a harvest goes to the card of its crop, however often somebody chooses another', async () => {
  harvest({ yield: 3.5, yield_unit: 't/ha' })
  editedActivity().land_areas!.reverse()
  mount(ActivityProduct, { global: { plugins: [kit()] } })
  for (const crop of ['wheat', 'rape', 'wheat']) {
    takeCropBeside(crop)
    await flushPromises()
    expect(cardOf()).toBe(crop)
  }
})

test.each([
  ['a new harvest is on what others have left of it', false, 4, 1],
  ['a new harvest keeps the hectares that were typed', false, 3, 3],
  ['a stored harvest keeps its own, though they are as many as others have left', true, 1, 1],
])('once its crop is chosen, %s', (_, isStored, hectares, kept) => {
  harvest({})
  const { fieldCrops } = stateOf('activitiesStore')
  fieldCrops.second!.beside = [
    { ...half('wheat'), left: 1 },
    { ...half('rape'), left: isStored ? 2 : 1 },
  ]
  if (isStored) stateOf('activitiesStore').began = began(editedActivity())
  editedActivity().land_areas![1]!.covered_area = hectares
  takeCropBeside('rape')
  expect(editedActivity().land_areas![1]!.covered_area).toBe(kept)
})

test('the unit that a form begins with is no change of a harvest that has none yet', async () => {
  harvest({})
  const { land_areas, from_date } = editedActivity()
  const loadActivity = { _id: 'gps', activity_type: 'harvesting', from_date, land_areas } as never
  await act('activitiesStore/getActivity', { loadActivity })
  mount(ActivityProduct, { global: { plugins: [kit()] } })
  await flushPromises()
  expect(editedActivity().activity_data?.yield_unit).toBe('t/ha')
  expect(isEdited(stateOf('activitiesStore').began!, editedActivity())).toBe(false)
})
