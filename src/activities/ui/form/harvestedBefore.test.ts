// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { startMirror, stateOf } from '../../../platform/browser.ts'
import { freshStores } from '../../../platform/testing/browser/freshStores.ts'
import { kit } from '../../../widgets/testing.ts'
import activitiesStore from '../../store/activitiesStore.ts'
import { editedActivity } from '../editedActivity.ts'
import LandAreaLine from './LandAreaLine.vue'

test.each([
  ['ploughing', { activity_type: 'tilling' }, true],
  ['another harvest', { activity_type: 'harvesting' }, true],
  ['not that harvest itself', { _id: 'harvest', activity_type: 'harvesting' }, false],
])('when a crop was harvested reads whoever writes down work on its field: %s', (_, work, isTold) => {
  startMirror()
  freshStores({ activitiesStore })
  const barley = { crop_id: 'barley', crop_name: 'Ječmen jarní', harvested: new Date(2026, 6, 24) }
  stateOf('activitiesStore').fieldCrops = { lan: barley as never }
  Object.assign(editedActivity(), { ...work, from_date: new Date(2026, 11, 1), land_areas: [{ land_area_id: 'lan' }] })
  const line = mount(LandAreaLine, {
    props: { index: 0, canCompute: true, zones: [], distances: [], isBulkMode: false },
    global: { plugins: [kit()] },
  })
  expect(line.text().includes('activities.form.harvested')).toBe(isTold)
})
