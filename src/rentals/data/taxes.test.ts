import { expect, test } from 'vitest'
import { buildingTaxOf } from './buildingTax.ts'
import { TaxCalculationHelper, type TaxLandType } from './landTax.ts'
import { landFigures, taxTotals } from './taxes.ts'

const plats = [
  { overlay_area: 6000, builtArea: 300, claimForLiberationArea: 1000 },
  { overlay_area: '4000', builtArea: 200 },
]
const land = { type: 'A', landPrice: 5.5, taxRateAD: 0.75, plats }
const row = { overlay_area: 1999.3 }

test.each<[string, TaxLandType, object]>([
  [
    'priced land, exempt in part, owned with others',
    { ...land, coownerNumerator: 1, coownerDenominator: 3, localCoefficient: 2 },
    {
      totalAreaMinusTotalBuiltArea: 9500,
      taxBaseAD: 52_250,
      landTax: 392,
      totalClaimForLiberationPrice: '41.25',
      totalLandTaxMinusTotalClaimForLiberation: 351,
      totalLandTaxMinusCoowner: 117,
      totalLandTax: 234,
    },
  ],
  ['a yard', { type: 'E', taxRateEG: 2, plats: [row] }, { taxBaseEG: 2000, landTax: 4000 }],
  ['building land by its whole amount', { type: 'F', taxRateEG: 2, coefficientF: 12.4, plats: [row] }, { landTax: 13 }],
  [
    'all of it exempt',
    { type: 'G', taxRateEG: 1, plats: [{ overlay_area: 500, claimForLiberationArea: 500 }] },
    { landTax: 500, totalClaimForLiberationPrice: 500, totalLandTax: 0 },
  ],
  [
    'built up, and exempt for all the rest',
    {
      type: 'A',
      landPrice: 5.37,
      taxRateAD: 1.35,
      localCoefficient: 1.1,
      plats: [{ overlay_area: 1000.3, builtArea: 300.1, claimForLiberationArea: 700.2 }],
    },
    { landTax: 51, totalLandTax: 0 },
  ],
  [
    'half of a yard exempt',
    {
      type: 'E',
      taxRateEG: 0.35,
      landPrice: 5,
      taxRateAD: 0,
      plats: [{ overlay_area: 1000, claimForLiberationArea: 500 }],
    },
    { landTax: 350, totalLandTax: 175 },
  ],
  ['no parcels', { ...land, plats: [] }, { totalArea: 0, landTax: 0, totalLandTax: 0 }],
  // 100 × 1.1 is a little more than 110 to a computer
  ['whole crowns', { type: 'A', landPrice: 1.1, taxRateAD: 100, plats: [{ overlay_area: 100 }] }, { taxBaseAD: 110 }],
])('%s', (_, entry, figures) => {
  const structure = { 643205: { landTypes: { x: entry } } }
  const position = { cadastralAreaIndex: '643205', landTypeIndex: 'x' }
  expect(TaxCalculationHelper.recalculateLandCalculation(structure, position)).toMatchObject(figures)
})

test('building land costs its area by the rate and by the size of the municipality', () => {
  const entry = { type: 'F', taxRateEG: 3.5, sizeCoefficient: 1.4, plats: [{ overlay_area: 799.2 }] }
  expect(landFigures(entry).landTax).toBe(3920)
})

test('a flat and a building, and the sums of a return', () => {
  const flat = {
    type: 'unit',
    area: 80,
    unitCoefficient: 1.22,
    numberOfFloors: 2,
    taxRate: 2,
    areaForBusiness: 10,
    areaRatio: 0.25,
  }
  const house = {
    type: 'building',
    area: 120.4,
    taxRate: 2,
    coefficient1134: 1.5,
    coownerNumerator: 1,
    coownerDenominator: 2,
    localCoefficient: 2,
  }
  expect(buildingTaxOf(flat)).toEqual({
    totalArea: 80,
    totalUnitArea: '80.00',
    taxBase: 98,
    increaseTaxBase: 1.5,
    resultTaxBase: '3.50',
    buildingTax: 343,
    increaseTaxBaseBusiness: 20,
    claimForLibaration: '85.75',
    totalTaxAfterTaxBaseBusiness: 278,
    totalTaxAfterCoowner: 278,
    totalTax: 278,
  })
  expect(buildingTaxOf(house)).toMatchObject({
    taxBase: 121,
    buildingTax: 363,
    totalTaxAfterCoowner: 182,
    totalTax: 364,
  })
  const yard = { type: 'E', taxRateEG: 2, plats: [row] }
  expect(
    taxTotals(
      [{ landTypes: [{ ...land, plats: plats.map(plat => ({ ...plat, claimForLiberationArea: 0 })) }, yard] }],
      [flat, house],
    ),
  ).toEqual({
    totalLandTax: 4392,
    totalUnitTax: 642,
    totalTax: 5034,
  })
})
