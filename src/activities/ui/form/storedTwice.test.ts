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
import ActivityProduct from './ActivityProduct.vue'

// The second cell is the card that the cart goes to, the fourth a product name. The last two rows
// share the card that is still to be created, so the name alone tells straw from the crop of the
// field.
test.each<[string, string, boolean, string?]>([
  ['its own crop', 'barley', true],
  ['another crop', 'wheat', false],
  ['its own, too', StoreItems.CREATE_NEW_STORE_SELECT_VALUE, true],
  ['its straw', StoreItems.CREATE_NEW_STORE_SELECT_VALUE, false, 'Sláma ječná'],
])('of a harvest that still waits for its new card, whoever carts it to a card of %s is warned: %#', async (...row) => {
  const [, store_item_id, isWarned, product_name] = row
  startMirror()
  freshStores({ activitiesStore })
  // Card and crop share one id here, so `barley` in a row is both the card and what lies on it.
  for (const crop_id of ['barley', 'wheat'])
    setSent(StoreItems.name, crop_id, () => ({ _id: crop_id, type: StoreItems.TYPE.CROP, crop_id }))
  // Harvested on 20 July, a day before the cart of the 21st. Its card is still the placeholder, so
  // there is no card id to compare with the chosen one.
  const stored = { day: new Date(2026, 6, 20), card: StoreItems.CREATE_NEW_STORE_SELECT_VALUE }
  setRoad(async ({ name }) => (name === 'Orvana_Activities_GetStoredCrop' ? stored : { seed: [], seedAlone: [] }))
  stateOf('activitiesStore').fieldCrops = { lan: { crop_id: 'barley' } as never }
  Object.assign(editedActivity(), {
    activity_type: 'moving',
    from_date: new Date(2026, 6, 21),
    land_areas: [{ land_area_id: 'lan' }],
    activity_data: { amount: 5, unit: 't', store_item_id, product_name },
  })
  const form = mount(ActivityProduct, { global: { plugins: [kit()] } })
  await flushPromises()
  expect(form.text().includes('activities.harvest.storedTwice')).toBe(isWarned)
})

test('whoever saves a cart of what is stored already reads what to choose, not only that something is missing', async () => {
  startMirror()
  freshStores({ activitiesStore })
  setSent(StoreItems.name, 'barley', () => ({ _id: 'barley', type: StoreItems.TYPE.CROP, crop_id: 'barley' }))
  // The executor of the promise runs at once, so `answer` is the real resolver before anything can
  // call it.
  let answer = () => {}
  const answered = new Promise<void>(done => (answer = done))
  const stored = { day: new Date(2026, 6, 20), card: 'barley' }
  // The question for the stored crop hangs until `answer()` is called, so the first save meets a
  // form that doesn't know of the harvest yet. Other methods are answered at once with empty
  // lists.
  setRoad(async ({ name }) => {
    if (name !== 'Orvana_Activities_GetStoredCrop') return { seed: [], seedAlone: [] }
    await answered
    return stored
  })
  stateOf('activitiesStore').fieldCrops = { lan: { crop_id: 'barley' } as never }
  Object.assign(editedActivity(), {
    activity_type: 'moving',
    from_date: new Date(2026, 6, 21),
    land_areas: [{ land_area_id: 'lan' }],
    activity_data: { amount: 5, unit: 't' },
  })
  // The rules are run by the form around the fields, so the component needs a `v-form` that can be
  // validated as a whole.
  const form = mount(
    { components: { ActivityProduct }, template: '<v-form><ActivityProduct /></v-form>' },
    { global: { plugins: [kit()] } },
  )
  const save = () =>
    (form.findComponent({ name: 'VForm' }).vm as unknown as { validate(): Promise<unknown> }).validate()
  const says = (text: string) => form.text().includes(text)
  await flushPromises()
  // No card is chosen and the harvest isn't known yet. Once the answer is there, the text has to
  // appear without another save.
  await save()
  answer()
  await flushPromises()
  expect(says('activities.harvest.stored')).toBe(true)
  // With the answer known, a second save runs the rules anew and must not fall back to the plain
  // text that something is required.
  await save()
  await flushPromises()
  expect(says('activities.harvest.stored')).toBe(true)
  expect(says('rules.itemRequired')).toBe(false)
})
