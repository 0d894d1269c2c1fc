// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { toValue, type MaybeRef } from 'vue'
import { instantAt, yearOf } from '../../core/data/clock.ts'
import { setRoad } from '../../platform/methods/method.ts'
import { freshStores } from '../../platform/testing/browser/freshStores.ts'
import type { BulkEditItem } from '../data/cells.ts'
import businessEconomyStore from '../store/businessEconomyStore.ts'
import { askToRemoveCrops } from './removing.ts'

const asked = vi.hoisted(() => vi.fn<(question: { message: MaybeRef<string> }) => void>())
vi.mock('../../widgets/offers.ts', () => ({ askToDelete: asked, feedback: vi.fn() }))
vi.mock('../../platform/data.ts', async original => ({
  ...(await original<object>()),
  userIsInRoleOrIsCompanyAdmin: () => true,
  t: (key: string, { price = '' } = {}) => key + price,
}))

freshStores({ businessEconomyStore })

test('the question is there at once, and names what the works of all years have cost when that is known', async () => {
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
    if (name === 'Orvana_Reports_GetCropsOfWorks')
      return [{ ...fieldCrop, works: [past - 1, past].map(year => [`${year}`, 1]) }]
    if (name !== 'Orvana_Activities_findByDates') return []
    const year = yearOf((period as { dateFrom: Date }).dateFrom)
    years.push(year)
    const day = year === past ? instantAt(year, 4, 1) : instantAt(year, 10, 5)
    return [{ _id: `${year}`, from_date: day, to_date: day, price: 1000, land_areas: [{ land_area_id: 'lan' }] }]
  })
  const done = askToRemoveCrops([{ year: past, landArea: { _id: 'lan', size: 5 }, fieldCrop }] as BulkEditItem[])
  const told = () => toValue(asked.mock.calls[0]![0].message)
  expect(told()).toContain('crops.removing.counting')
  await done
  expect(years).toEqual([past - 1, past])
  expect(told()).toMatch(/crops\.removing\.costs2\s000/)
  expect(told()).not.toContain('crops.removing.counting')
})
