// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { act, stateOf } from '../../platform/browser.ts'
import { setRoad } from '../../platform/methods/method.ts'
import { freshStores } from '../../platform/testing/browser/freshStores.ts'
import cropsStore from './cropsStore.ts'

test.each([
  [false, ['grass', 'lan_2028']],
  [true, ['grass']],
])('a season is ticked with its free places, if not for one crop alone: %s', async (showOnlyFilteredCrops, ticked) => {
  freshStores({ cropsStore })
  const grown = [{ fieldId: 'louka', fieldCrop: { _id: 'grass', land_area_id: 'louka' } }]
  setRoad(async ({ name }) => (name === 'Orvana_CropPlan_OfSeason' ? grown : [{ _id: 'louka' }, { _id: 'lan' }]))
  await act('cropsStore/bulkEditSelectAllByYear', { year: 2028, filters: { showOnlyFilteredCrops }, value: true })
  expect([...stateOf('cropsStore').bulkEditItems.keys()]).toEqual(ticked)
})
