// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { act, session, stateOf } from '../../platform/browser.ts'
import { addTexts } from '../../platform/data.ts'
import { setRoad } from '../../platform/methods/method.ts'
import { freshStores } from '../../platform/testing/browser/freshStores.ts'
import type { BulkEditItem } from '../data/cells.ts'
import texts from '../texts/cs.json' with { type: 'json' }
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

test('whoever takes the removal of several crops back hears on which fields they stay away', async () => {
  freshStores({ cropsStore })
  const taken = 'packages.ui-crops.components.CropEditModal.overlaysError.info'
  setRoad(async ({ name }) => (name === 'Orvana_CropPlan_PutBack' ? [taken, null] : [null, null]))
  addTexts('cs', texts)
  const items = ['Louka', 'Lán'].map(name => ({
    year: 2028,
    landArea: { _id: name, name, size: 10 },
    fieldCrop: { _id: `${name} 2028`, land_area_id: name },
  }))
  await act('cropsStore/removeItems', { items: items as unknown as BulkEditItem[] })
  const undo = session.get<() => Promise<unknown>>('snackbarundo')!
  await expect(undo()).rejects.toMatchObject({ reason: expect.stringMatching(/1 z 2 plodin \(.*Lán.*\)/) })
})
