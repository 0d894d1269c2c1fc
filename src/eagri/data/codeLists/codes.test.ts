/*
 * Checks in one table how codes of soils, land uses, ratings, land types and fertilisers become
 * labels, and how a crop's name becomes a code. Some lookups hand an unknown code back, others
 * give undefined.
 */
import { expect, test } from 'vitest'
import { EagriCropsApi } from './crops.ts'
import { RHN_GHN01D } from './fertilizerService.ts'
import { LandTypes } from './landTypes.ts'
import { AzzpPointsHelper } from './soilTests.ts'

/**
 * Taken off the helper and called bare, so these functions can't rely on `this`.
 */
const { getTypeOfLAnd, getCulture, getRating } = AzzpPointsHelper

// The labels are computed while the table is built, so one that throws stops the whole file, not
// just its own case.
test.each([
  ['soil', getTypeOfLAnd('T'), 'Těžká'],
  ['land use as a number', getCulture(2), 'Orná půda'],
  ['unknown land use', getCulture('X'), 'X'],
  ['a name that every object has', getCulture('constructor'), 'constructor'],
  ['rating', getRating('SlaK'), 'Slabě kyselá'],
  ['N of the soil’s reaction', getRating('N', 'pH/CaCl2'), 'Neutrální'],
  ['N of a nutrient', getRating('N', 'P'), 'Nízký'],
  ['N of nobody knows what', getRating('N'), 'N'],
  ['land type by a number', LandTypes.getLandTypeById(5)?.text, 'Zahrada'],
  ['land type by its name', LandTypes.getLandTypeByName('ORNÁ PŮDA')?.id, '2'],
  ['no land type', LandTypes.getLandTypeByName('Louka'), undefined],
  ['manures', RHN_GHN01D.getMDLabel('HS'), 'hnojiva statková'],
  ['no category of nitrogen', RHN_GHN01D.getKAT_NLabel(7), undefined],
  ['code of an own crop', EagriCropsApi.createTypeId(' Pšenice ozimá '), 'orvana_pseniceozima'],
])('%s', (_, label, expected) => {
  expect(label).toBe(expected)
})
