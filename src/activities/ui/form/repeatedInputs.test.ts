/*
 * Checks that the last mix of the same kind of work is offered to a blank one, and what of it is
 * taken over. The road stands in for the server, useRepeatedInputs turns its answers into an
 * offer, and calling the offer's inputs makes the copies. That call also notes on which crop the
 * products were used, so later changes of crop can clear or restore the organism. Answers and
 * watches need a turn of the event loop, hence the waits with settled.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import type { FieldCrop } from '../../../fields/data/fieldCrops.ts'
import { startMirror } from '../../../platform/documents/browser/mirror.ts'
import { setRoad } from '../../../platform/methods/method.ts'
import { stateOf } from '../../../platform/store/browser/modules.ts'
import { freshStores } from '../../../platform/testing/browser/freshStores.ts'
import activitiesStore from '../../store/activitiesStore.ts'
import { editedActivity } from '../editedActivity.ts'
import { useRepeatedInputs } from './repeatedInputs.ts'

vi.mock('../../../platform/browser.ts', async () => ({
  ...(await import('../../../platform/store/browser/answers.ts')),
  ...(await import('../../../platform/store/browser/modules.ts')),
  ...(await import('../../../platform/forms/browser/latestAnswer.ts')),
  userId: () => 'jana',
}))
vi.mock('../../../widgets/offers.ts', () => ({}))
vi.mock('../../../shell/offers.ts', () => ({}))
// The translation gives back just the products it is handed, so the label can be compared without
// its day and wording. The rest of the module stays real.
vi.mock('../../../platform/data.ts', async original => ({
  ...(await original<object>()),
  t: (_: string, { products }: { products?: string } = {}) => products,
}))

/**
 * A timeout comes after the promise callbacks that are already queued, so answers that resolve at
 * once have arrived by then.
 */
const settled = () => new Promise(resolve => setTimeout(resolve))
const slurry = { input_type: 'fertilizer', input_id: 'k', input_name: 'Kejda' }
const work = { activity_type: 'fertilizing', from_date: new Date(2026, 3, 1) }
beforeEach(() => {
  startMirror()
  freshStores({ activitiesStore })
})

// 20 t/ha suits any field and is copied. 300 t was meant for one field's whole area, so the label
// leaves it out and the copy keeps the blank dose of 0.
test.each([
  ['a dose', { dose: 20, dose_unit: 't/ha' }, 'Kejda 20\u00a0t/ha', { dose: 20, dose_unit: 't/ha' }],
  ['an amount for another field', { dose: 300, dose_unit: 't' }, 'Kejda', { dose: 0 }],
])('the last mix is offered with what it fills in: %s', async (_, used, label, filled) => {
  setRoad(async () => [{ ...work, inputs: [{ ...slurry, ...used }] }])
  Object.assign(editedActivity(), { activity_type: 'fertilizing' })
  const offer = effectScope(true).run(() => useRepeatedInputs(() => true))!
  await settled()
  expect(offer.value).toMatchObject({ label })
  expect(offer.value!.inputs()).toMatchObject([{ ...slurry, ...filled }])

  // until the server has answered for the other kind
  setRoad(() => new Promise(() => {}))
  editedActivity().activity_type = 'spraying'
  await settled()
  expect(offer.value).toBeUndefined()
})

test.each([
  ['the same crop', 'wheat', 'Rez pšeničná'],
  ['another crop', 'rape', null],
])('what a product was used against is taken over for %s alone', async (_, crop_id, targetOrganism) => {
  const used = { input_type: 'protection', input_id: 'a', dose: 1, dose_unit: 'l/ha' }
  // The crops of that time are asked for only if the work has both dates, so to_date is given here
  // as well.
  const sprayed = { ...work, activity_type: 'spraying', to_date: work.from_date, land_areas: [{ land_area_id: 'luh' }] }
  const inputs = [{ ...used, protection: { targetOrganism: 'Rez pšeničná' } }]
  // The timeline returns the earlier spraying; any other call is told that wheat grew on luh.
  setRoad(async ({ name }) => (name.endsWith('GetTimeline') ? [{ ...sprayed, inputs }] : { luh: { crop_id: 'wheat' } }))
  Object.assign(editedActivity(), { activity_type: 'spraying', land_areas: [{ land_area_id: 'ves' }] })
  stateOf('activitiesStore').fieldCrops = { ves: { crop_id } as FieldCrop }
  const offer = effectScope(true).run(() => useRepeatedInputs(() => true))!
  await settled()
  // Making the inputs is what records the crop and the organism by input id. The same objects are
  // put into the work below, so that their ids are found again.
  const filled = offer.value!.inputs()
  expect(filled).toMatchObject([{ protection: { targetOrganism } }])

  const isNamed = () => editedActivity().inputs![0]!.protection!.targetOrganism
  // A change of crop on ves is played through after the inputs were taken over: barley clears the
  // organism, and wheat brings it back, even where rape had left it empty at first.
  const growing = async (crop_id: string) => {
    stateOf('activitiesStore').fieldCrops = { ves: { crop_id } as FieldCrop }
    await settled()
  }
  editedActivity().inputs = filled
  await growing('barley')
  expect(isNamed()).toBe(null)
  await growing('wheat')
  expect(isNamed()).toBe('Rez pšeničná')
  // Another organism is named by hand. It no longer equals what was taken over, so the change to
  // rape leaves it alone.
  editedActivity().inputs![0]!.protection!.targetOrganism = 'Padlí travní'
  await growing('rape')
  expect(isNamed()).toBe('Padlí travní')
})
