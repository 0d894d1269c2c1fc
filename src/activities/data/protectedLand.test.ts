/*
 * Checks how rules on distance, slope and water reduce the area of a field that may be treated, or
 * forbid a product there. Each case overlays a few values on default parcel parameters and passes
 * them with hand-made zones to the calculations, so cases share no changing state and can run in
 * any order.
 */
import { expect, test } from 'vitest'
import {
  canKeep,
  chosenZones,
  getOpvzOptions,
  maxCoveredArea,
  offeredDistances,
  type ParcelParams,
  parcelParams,
  type Zone,
} from './protectedLand.ts'

/**
 * Whatever a case leaves out keeps the value that `parcelParams` gives without a field, so
 * expectations also rest on those defaults.
 */
const land = (given: Partial<ParcelParams>): ParcelParams => ({ ...parcelParams(undefined, new Date()), ...given })
const edge = (vzdalenost: number): Zone => ({ hash: 'e', od: 'okraj pozemku', vzdalenost })
const water = (vzdalenost: number): Zone => ({ hash: 'w', od: 'povrchová voda', vzdalenost })

// The expected areas treat the field as a square: 4 ha has sides of 200 m, and 10 m off each side
// leaves 180 × 180 m, or 3.24 ha. By water 40 m away, a distance of 50 m takes a strip 10 m wide
// along 100 m, or 0.1 ha. Losses greater than the field give 0, not a negative area.
test.each([
  ['no rule', { SIZE: 4 }, [], 0, 0, 4, false],
  ['10 m from the edge', { SIZE: 4, MINVZDALVODA: 90 }, [edge(10)], 0, 0, 3.24, false],
  ['50 m from water that is 40 m away', { SIZE: 4, MINVZDALVODA: 40 }, [water(50)], 100, 0, 3.9, true],
  ['50 m from water that is 60 m away', { SIZE: 4, MINVZDALVODA: 60 }, [water(50)], 100, 0, 4, false],
  [
    'the edge strip holds the one along the water',
    { SIZE: 4, MINVZDALVODA: 45 },
    [edge(10), water(50)],
    100,
    0,
    3.24,
    false,
  ],
  ['a strip wider than half the field', { SIZE: 0.04 }, [edge(20)], 0, 0, 0, false],
  ['a longer edge than the field has', { SIZE: 1 }, [water(50)], 9000, 0, 0, true],
  ['water protection over all of it', { SIZE: 1.2 }, [], 0, 1.5, 0, false],
  ['a rule for steep land alone', { SIZE: 4 }, [{ ...water(50), svazitost: 5 }], 100, 0, 4, false],
])('%s', (_, given, zones, waterLength, protectedArea, area, alongWater) => {
  const left = maxCoveredArea(land(given), { zones, distances: [], waterLength, protectedArea })
  expect(left.area).toBeCloseTo(area)
  // True only where the strip along the water itself takes land, so it is false when the edge
  // strip already covers it.
  expect(left.waterLength).toBe(alongWater)
})

test('nozzles decide on the distance, and whether the product may be used', () => {
  // A nozzle without an entry rules the product out, whereas 0 is a valid distance; distances may
  // come as text.
  const table: Zone = { hash: 't', od: 'povrchová voda', tabulka: { TRYSKA_50: '8', TRYSKA_90: 0 } }
  const spray = { input_type: 'protection', input_info: { pasma: [table] }, protection: { selected_rules: ['t'] } }
  const usable = (nozzles: string) => canKeep(chosenZones([spray], nozzles), land({}))
  expect([usable('BEZ_REDUKCE'), usable('TRYSKA_50'), usable('TRYSKA_90')]).toEqual([false, true, true])
  expect(chosenZones([spray], 'TRYSKA_50')[0]!.vzdalenost).toBe(8)
  expect(chosenZones([{ ...spray, protection: { selected_rules: [] } }], 'TRYSKA_50')).toEqual([])
})

test('a work is held against what its field had on the day', () => {
  const PARCELAVERZE = [
    { PARCELAVERZEOD: '2015-05-01', PARCELAVERZEDO: '2025-03-09', VYMERA: '6.00' },
    { PARCELAVERZEOD: '2025-03-10', VYMERA: '3.00' },
  ]
  const field = { size: 3, can_update: true, parcel: { PARCELAVERZE } }
  const sizes = ['2024-06-01', '2025-06-01'].map(day => parcelParams(field, new Date(day)).SIZE)
  expect(sizes).toEqual([6, 3])
})

test('steep land by water forbids what a rule keeps away from it', () => {
  const steep = [{ ...water(20), svazitost: 5 }]
  expect(canKeep(steep, land({ SKLONITOST: 7, MINVZDALVODA: 10 }))).toBe(false)
  // A slope equal to the limit is not yet steep, and water exactly at the distance is far enough.
  expect(canKeep(steep, land({ SKLONITOST: 5, MINVZDALVODA: 10 }))).toBe(true)
  expect(canKeep(steep, land({ SKLONITOST: 7, MINVZDALVODA: 20 }))).toBe(true)
})

test('distances of fertilisers are offered where they matter', () => {
  const offered = (given: Partial<ParcelParams>, name: string) =>
    offeredDistances([land(given)], [{ input_type: 'fertilizer', input_name: name }]).map(rule => rule.id)
  const steep = { SKLONITOST: 9, MINVZDALVODA: 12 }
  expect(offered(steep, 'KEJDA skotu')).toEqual(['1'])
  expect(offered(steep, 'Ledek')).toEqual([])
  expect(offered({ MINVZDALVODA: 2 }, 'Ledek')).toEqual(['2'])
})

test('zones of water sources are offered while they hold', () => {
  const zone = (from: string, to?: string) => ({ KATEGORIEOPVZ: '20', VYMPREKRYV: 1, PLATNOSTOD: from, PLATNOSTDO: to })
  const field = { land_area: { OPVZ: [zone('2020-01-01', '2022-01-01'), zone('2021-06-01')] } }
  const count = (day: string) => getOpvzOptions(field, new Date(day)).length
  // In July 2021 both periods overlap, hence 2; a zone without an end stays valid.
  expect([count('2020-05-01'), count('2021-07-01'), count('2023-01-01')]).toEqual([1, 2, 1])
  // A single zone may come as a bare object instead of a list.
  expect(getOpvzOptions({ land_area: { OPVZ: zone('2020-01-01') } })).toHaveLength(1)
})
