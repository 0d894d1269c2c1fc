/*
 * Checks how `purposesOf` settles what a product was used against: the chosen organism first, then
 * the noted reason, then the approvals.
 */
import { expect, test } from 'vitest'
import type { ActivityInput } from './fertilizerInputs.ts'
import { purposesOf } from './protections.ts'

/**
 * A single name with a comma inside, which splitting at commas alone would tear in two.
 */
const slugs = 'slimáčci, plzáci'

test.each([
  ['was chosen', { reason: 'pýr, bodlák', targetOrganism: 'pýr' }, ['pýr', 'bodlák'], ['pýr']],
  ['was noted with the product', { reason: 'výdrol' }, ['pýr', 'bodlák'], ['výdrol']],
  ['has a comma in its name', { reason: slugs }, [slugs], [slugs]],
  ['has one, and is approved for several crops', { reason: `${slugs}, ${slugs}` }, [slugs], [slugs]],
  ['is one of several', { reason: `mšice, ${slugs}` }, [slugs, 'mšice'], [slugs, 'mšice']],
  ['is known by the register alone', undefined, ['pýr'], ['pýr']],
  ['nobody knows', {}, [], []],
])('what a product was used against when it %s', (_, protection, approved, purposes) => {
  // Order counts here: approved names come before the rest.
  expect(purposesOf({ protection } as ActivityInput, approved)).toEqual(purposes)
})
