// @vitest-environment jsdom
import { flushPromises } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { toValue, type MaybeRef } from 'vue'
import { instantAt, yearOf } from '../../core/data/clock.ts'
import { startMirror } from '../../platform/browser.ts'
import { setRoad } from '../../platform/methods/method.ts'
import { freshStores } from '../../platform/testing/browser/freshStores.ts'
import type { BulkEditItem } from '../data/cells.ts'
import businessEconomyStore from '../store/businessEconomyStore.ts'
import cropsStore from '../store/cropsStore.ts'
import { askToRemoveCrops } from './removing.ts'

type Question = { message: MaybeRef<string>; remove(): Promise<void> }
const asked = vi.hoisted(() => vi.fn<(question: Question) => void>())
vi.mock('../../widgets/offers.ts', () => ({ askToDelete: asked, feedback: vi.fn(), feedbackWithUndo: vi.fn() }))
vi.mock('../../platform/data.ts', async original => ({
  ...(await original<object>()),
  userIsInRoleOrIsCompanyAdmin: () => true,
  // Gives the key itself with the price behind it, so that the sum can be read from the message;
  // other parameters are dropped.
  t: (key: string, { price = '' } = {}) => key + price,
}))

startMirror()
freshStores({ businessEconomyStore, cropsStore })

test('the question is there at once, and names what the works of all years have cost when that is known', async () => {
  // Last year's crop, sown in the autumn before, so its costs lie in two years that are asked for
  // separately.
  const past = yearOf() - 1
  const fieldCrop = {
    _id: 'a',
    land_area_id: 'lan',
    crop_id: 'wheat',
    valid_from: instantAt(past - 1, 10),
    valid_to: instantAt(past, 8, 31),
  }
  const years: number[] = []
  setRoad(async ({ name }, [period]) => {
    // The works are named by the year, which is also the _id of the activity answered below for
    // that year.
    if (name === 'Orvana_Reports_GetCropsOfWorks')
      return [{ ...fieldCrop, works: [past - 1, past].map(year => [`${year}`, 1]) }]
    if (name !== 'Orvana_Activities_findByDates') return []
    const year = yearOf((period as { dateFrom: Date }).dateFrom)
    years.push(year)
    // Either day lies within the crop's time: 5 October of the first year, 1 April of the second.
    // Two works of 1000 make the 2000 expected in the end.
    const day = year === past ? instantAt(year, 4, 1) : instantAt(year, 10, 5)
    return [{ _id: `${year}`, from_date: day, to_date: day, price: 1000, land_areas: [{ land_area_id: 'lan' }] }]
  })
  // Not awaited yet: the question is asked before the first pause in the function, so its message
  // can be read while the costs are still being counted.
  const done = askToRemoveCrops([{ year: past, landArea: { _id: 'lan', size: 5 }, fieldCrop }] as BulkEditItem[])
  const told = () => toValue(asked.mock.calls[0]![0].message)
  expect(told()).toContain('crops.removing.counting')
  await done
  expect(years).toEqual([past - 1, past])
  // The thousands may be parted by a space that does not break, which \s matches too.
  expect(told()).toMatch(/crops\.removing\.costs2\s000/)
  expect(told()).not.toContain('crops.removing.counting')
})

test('whoever deletes crops once more, though a colleague has changed one, is asked about that alone and has it deleted', async () => {
  // Nothing is sown before next year, so no costs are counted and the call ends once it has asked.
  const valid_from = instantAt(yearOf() + 1, 3)
  const crop = (_id: string, crop_id: string) => ({ _id, land_area_id: _id, crop_id, valid_from })
  const stored = crop('lan', 'maize')
  const sent: [ids: string[], seen: { crop_id: string }[]][] = []
  setRoad(async ({ name }, given) => {
    if (name === 'Orvana_CropPlan_OfSeason') return [{ fieldId: 'lan', fieldCrop: stored }]
    const [ids, seen] = given as (typeof sent)[number]
    sent.push([ids, seen])
    // Refuses "lan" while it is sent as wheat, because maize is stored by now. "luh" is always
    // removed.
    return ids.map((id, i) => (id === 'lan' && seen[i]!.crop_id !== stored.crop_id ? 'changed' : null))
  })
  const items = ['lan', 'luh'].map(_id => ({ year: yearOf() + 1, landArea: { _id }, fieldCrop: crop(_id, 'wheat') }))
  await askToRemoveCrops(items as BulkEditItem[])
  const { remove } = asked.mock.lastCall![0]
  await expect(remove()).rejects.toMatchObject({ reason: expect.stringContaining('someFailed') as string })
  // The removal fails without waiting for its second look at the crops. Only after this does it
  // know "lan" as maize.
  await flushPromises()
  await remove()
  // The repeated deletion leaves out "luh", which went the first time.
  expect(sent.map(([ids]) => ids)).toEqual([['lan', 'luh'], ['lan']])
})
