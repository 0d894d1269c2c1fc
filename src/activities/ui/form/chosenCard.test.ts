// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { startMirror } from '../../../platform/browser.ts'
import { setRoad } from '../../../platform/methods/method.ts'
import { freshStores } from '../../../platform/testing/browser/freshStores.ts'
import { kit } from '../../../widgets/testing.ts'
import activitiesStore from '../../store/activitiesStore.ts'
import { editedActivity } from '../editedActivity.ts'
import ActivityProduct from './ActivityProduct.vue'

test('a new harvest is of the crop whose card somebody chooses', async () => {
  startMirror()
  freshStores({ activitiesStore })
  const asked: unknown[] = []
  setRoad(async ({ name }, [question]) => {
    if (name === 'Orvana_Activities_GetCropsOfFields') asked.push(question)
    return name === 'Orvana_Activities_GetCropCards' ? { seed: [], seedAlone: [] } : {}
  })
  Object.assign(editedActivity(), {
    activity_type: 'harvesting',
    from_date: new Date(2026, 6, 21),
    land_areas: [{ land_area_id: 'lan', covered_area: 4 }],
    activity_data: { yield: 5, yield_unit: 't/ha' },
  })
  const form = mount(ActivityProduct, { global: { plugins: [kit()] } })
  const toStore = form.findAllComponents({ name: 'VSelect' }).find(select => select.text().includes('toStore'))!
  toStore.vm.$emit('update:modelValue', 'wheat')
  await flushPromises()
  expect(asked).toMatchObject([{ store_item_id: 'wheat' }])
})
