// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { startMirror, stateOf } from '../../../platform/browser.ts'
import { setRoad } from '../../../platform/methods/method.ts'
import { freshStores } from '../../../platform/testing/browser/freshStores.ts'
import { kit } from '../../../widgets/testing.ts'
import activitiesStore from '../../store/activitiesStore.ts'
import { editedActivity } from '../editedActivity.ts'
import InputEditor from './InputEditor.vue'

test('an organism with a comma in its name is offered as one', async () => {
  startMirror()
  freshStores({ activitiesStore })
  const uses = ['mšice', 'slimáčci, plzáci'].map(SO => ({ SO }))
  const product = { _id: 'p', OJP: 'Granule', ROZHODNUTI: { POUZITI: uses } }
  setRoad(async ({ name }) => (name === 'Orvana_Eagri_GetPlantsProtection' ? product : undefined))
  const protection = { reason: 'mšice, slimáčci, plzáci' }
  editedActivity().inputs = [{ id: 'a', input_type: 'protection', input_id: 'p', protection }]
  const editor = mount(InputEditor, { props: { index: 0, kindLabel: '' }, global: { plugins: [kit()] } })
  await flushPromises()
  expect(editor.findComponent({ name: 'VCombobox' }).props('items')).toEqual(['mšice', 'slimáčci, plzáci'])
})

test.each([
  ['by the hectare', 'l/ha', true],
  ['for all the land', 'l', false],
])(
  'what was sprayed on two crops may have another reason on the second, if it is dosed %s',
  async (_, dose_unit, may) => {
    startMirror()
    freshStores({ activitiesStore })
    setRoad(() => Promise.resolve())
    const land_areas = ['wheat', 'rape'].map(land_area_id => ({ land_area_id, covered_area: 4 }))
    const grown = land_areas.map(({ land_area_id: id }) => [id, { crop_id: id, crop_name: id }])
    stateOf('activitiesStore').fieldCrops = Object.fromEntries(grown) as never
    const used = { id: 'a', input_type: 'protection', input_id: 'p', dose: 1, dose_unit }
    const inputs = [{ ...used, protection: { targetOrganism: 'mšice' } }]
    Object.assign(editedActivity(), { activity_type: 'spraying', land_areas, inputs })
    const editor = mount(InputEditor, { props: { index: 0, kindLabel: '' }, global: { plugins: [kit()] } })
    await flushPromises()
    const offer = editor.findAll('button').find(button => button.text().includes('otherReason'))
    expect(!!offer).toBe(may)
    await offer?.trigger('click')
    expect(editedActivity().other_crops?.map(crop => crop.id)).toEqual(may ? ['rape'] : undefined)
  },
)
