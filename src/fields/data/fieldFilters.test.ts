/*
 * Runs the selectors built from typed searches over three in-memory fields and compares the joined
 * ids, so expected ids follow the order of the list.
 */
import { expect, test } from 'vitest'
import { matcher } from '../../platform/data.ts'
import { getSearchSubQuery } from './fieldFilters.ts'

/**
 * The _na values bear no accents, because the search latinises what was typed before comparing:
 * 'Beneš' meets 'Benes'.
 */
const land_area = {
  ZKOD: '4602/3',
  CTVEREC: '650-1130',
  district: { KUNAZEV: 'Žďár', KUNAZEV_na: 'Zdar' },
  UZIVATEL: { OBCHODNIJMENO_na: 'Statek Benes', IC: '76543218' },
}
const fields = [
  { _id: 'a', name: 'Žlutý lán', size: 11.4 },
  { _id: 'b', name: 'U rybníka (dolní)', size: 12 },
  { _id: 'c', name: '12 ha za humny', size: 40, land_area },
]

// '12,9ha' spans 11.9 to 13.9, which leaves out 11.4. Capitals or a trailing space after the
// number make it a text search, so '12 HA' finds c by its name, not its size of 40.
test.each([
  ['12 ha', 'ab'],
  ['12,9ha', 'b'],
  ['"12 ha"', 'b'],
  ['0 ha', ''], // no size, but a text that stands nowhere
  ['12 HA', 'c'],
  ['12 ha ', 'c'],
  ['žlutý', 'a'],
  ['ŽLUTÝ', 'a'],
  ['(dolní', 'b'], // a bracket is a bracket
  ['.', ''],
  ['Žďár', 'c'],
  ['4602/3', 'c'],
  ['Beneš', 'c'],
  ['765432', 'c'],
])('%j finds %j', (search, found) => {
  const matches = matcher(getSearchSubQuery(search))
  expect(
    fields
      .filter(field => matches(field))
      .map(field => field._id)
      .join(''),
  ).toBe(found)
})
