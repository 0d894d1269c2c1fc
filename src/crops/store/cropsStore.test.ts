// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { act, session, stateOf } from '../../platform/browser.ts'
import { addTexts } from '../../platform/data.ts'
import { setRoad } from '../../platform/methods/method.ts'
import { freshStores } from '../../platform/testing/browser/freshStores.ts'
import type { BulkEditItem } from '../data/cells.ts'
import texts from '../texts/cs.json' with { type: 'json' }
import cropsStore from './cropsStore.ts'

// With false, louka leaves the free fields because grass grows there, so only lan stays free and
// gets a key made of field and year, lan_2028. With true the action returns the grown crops alone.
test.each([
  [false, ['grass', 'lan_2028']],
  [true, ['grass']],
])('a season is ticked with its free places, if not for one crop alone: %s', async (showOnlyFilteredCrops, ticked) => {
  freshStores({ cropsStore })
  const grown = [{ fieldId: 'louka', fieldCrop: { _id: 'grass', land_area_id: 'louka' } }]
  // Any other method gets the two fields, which here serves the question for the filtered fields.
  setRoad(async ({ name }) => (name === 'Orvana_CropPlan_OfSeason' ? grown : [{ _id: 'louka' }, { _id: 'lan' }]))
  await act('cropsStore/bulkEditSelectAllByYear', { year: 2028, filters: { showOnlyFilteredCrops }, value: true })
  expect([...stateOf('cropsStore').bulkEditItems.keys()]).toEqual(ticked)
})

test('whoever takes the removal of several crops back hears on which fields they stay away', async () => {
  freshStores({ cropsStore })
  const taken = 'packages.ui-crops.components.CropEditModal.overlaysError.info'
  // Answers stand in the order of the crops sent, and undo sends the last removed first. So the
  // refusal in first place belongs to Lán, not to Louka.
  setRoad(async ({ name }) => (name === 'Orvana_CropPlan_PutBack' ? [taken, null] : [null, null]))
  addTexts('cs', texts)
  const items = ['Louka', 'Lán'].map(name => ({
    year: 2028,
    landArea: { _id: name, name, size: 10 },
    fieldCrop: { _id: `${name} 2028`, land_area_id: name },
  }))
  // Both removals are answered with null, so both crops reach the list that undo works from.
  await act('cropsStore/removeItems', { items: items as unknown as BulkEditItem[] })
  const undo = session.get<() => Promise<unknown>>('snackbarundo')!
  await expect(undo()).rejects.toMatchObject({ reason: expect.stringMatching(/1 z 2 plodin \(.*Lán.*\)/) })
})

test('what was refused of a season is still ticked with it', async () => {
  freshStores({ cropsStore })
  const valid_from = new Date('2027-03-10T00:00')
  const grown = ['lan', 'luh'].map(_id => ({ fieldId: _id, fieldCrop: { _id, land_area_id: _id, valid_from } }))
  // The null lets lan go; the text in second place refuses luh.
  setRoad(async ({ name }) => {
    if (name === 'Orvana_CropPlan_OfSeason') return grown
    return name === 'Orvana_CropPlan_Remove' ? [null, 'changed'] : [{ _id: 'lan' }, { _id: 'luh' }]
  })
  const [year, filters] = [2027, { showOnlyFilteredCrops: true }]
  await act('cropsStore/bulkEditSelectAllByYear', { year, filters, value: true })
  const items = [...stateOf('cropsStore').bulkEditItems.values()]
  // The action fails only after its portions are done, so lan has been unticked by then.
  await expect(act('cropsStore/removeItems', { items })).rejects.toThrow()
  expect([...stateOf('cropsStore').bulkEditItems.keys()]).toEqual(['luh'])
  // The ticked seasons are cleared only once no cell is left ticked, and luh still is.
  expect(stateOf('cropsStore').bulkEditYears.get(year)).toBe(true)
})
