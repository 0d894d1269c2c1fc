import { expect, test } from 'vitest'
import { fuelOf } from './fuelWork.ts'

const near = (value: number) => expect.closeTo(value, 6) as number
const on = (...hectares: number[]) => hectares.map((covered_area, i) => ({ land_area_id: `field ${i}`, covered_area }))
const litres = (consumed: number) => ({ consumed, unit: 'l' })
const perHectare = (consumed: number) => ({ consumed, unit: 'l/ha' })
const perHundred = (consumed: number) => ({ consumed, unit: 'l/100km' })

interface Told {
  consumed: number
  ha: number
  km: number
  error?: string
}
type Case = [what: string, work: Parameters<typeof fuelOf>[0], hectares: number | undefined, use: Told]
test.each<Case>([
  ['litres on a hectare', { fuel: perHectare(12), land_areas: on(5.5) }, 5.5, { consumed: 66, ha: 12, km: 0 }],
  ['litres of two fields, the larger', { fuel: litres(100), land_areas: on(3, 1) }, 3, { consumed: 75, ha: 25, km: 0 }],
  ['and the smaller', { fuel: litres(100), land_areas: on(3, 1) }, 1, { consumed: 25, ha: 25, km: 0 }],
  [
    'a way told by kilometres is burned once, not on each field',
    { fuel: perHundred(30), distance: 20_000, land_areas: on(3, 1) },
    3,
    { consumed: 4.5, ha: 0, km: 30 },
  ],
  ['a drive', { fuel: perHundred(30), distance: 20_000 }, undefined, { consumed: 6, ha: 0, km: 30 }],
  ['a drive with its litres', { fuel: litres(8), distance: 20_000 }, undefined, { consumed: 8, ha: 0, km: 40 }],
  ['litres without a way', { fuel: litres(50) }, undefined, { consumed: 50, ha: 0, km: 0 }],
  [
    'manure taken to two fields',
    { activity_type: 'movingToField', fuel: perHectare(10), land_areas: on(3, 2), distance: 10_000 },
    undefined,
    { consumed: 50, ha: 0, km: 500 },
  ],
  ['no fuel', { land_areas: on(3) }, 3, { consumed: 0, ha: 0, km: 0 }],
  [
    'land that nobody has measured',
    { fuel: litres(30), land_areas: on(0) },
    0,
    { consumed: 0, ha: 0, km: 0, error: 'errWithArea' },
  ],
  [
    'litres per hectare of no land',
    { fuel: perHectare(10) },
    undefined,
    { consumed: 0, ha: 0, km: 0, error: 'errWithArea' },
  ],
  [
    'a way that nobody has measured',
    { fuel: perHundred(30) },
    undefined,
    { consumed: 0, ha: 0, km: 0, error: 'errWithDistance' },
  ],
])('%s', (_, work, hectares, { consumed, ha, km, error }) => {
  expect(fuelOf(work, hectares)).toMatchObject({
    fuel_consumed: near(consumed),
    fuel_consumed_ha: near(ha),
    fuel_consumed_km: near(km),
    fuel_unit: ha ? 'l/ha' : (expect.any(String) as string),
  })
  expect(fuelOf(work, hectares).fuel_error).toBe(error)
})
