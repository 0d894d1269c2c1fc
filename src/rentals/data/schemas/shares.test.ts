import { expect, test } from 'vitest'
import { RealEstatesSchema } from './realEstates.ts'
import { RentalPlatSchema } from './rentals.ts'
import { shareFrom } from './shares.ts'

/** A form takes fractions and a whole alone: it can ask for one, while a file must be read as it is. */
test.each([
  ['1/2', '1/2', true],
  ['1 / 2', '1 / 2', true],
  ['0,5', '1/2', false],
  ['0.125', '1/8', false],
  ['50%', '1/2', false],
  ['33,3 %', '333/1000', false],
  ['100 %', '1/1', false],
  ['1', '1/1', true],
  // a spreadsheet has made a date of it
  ['1.2.', undefined, false],
  ['01.02.2026', undefined, false],
  ['3/2', undefined, false],
  ['0/4', undefined, false],
  ['1,5', undefined, false],
  ['50', undefined, false],
  ['polovina', undefined, false],
  ['0,5/1', undefined, false],
  // all of it
  ['', undefined, true],
])('the share "%s" of a file is %s, and forms take it: %s', (written, share, isTaken) => {
  expect(shareFrom(written)).toBe(share)
  for (const schema of [RentalPlatSchema, RealEstatesSchema])
    expect(schema.faults({ part: written }).every(({ name }) => name !== 'part')).toBe(isTaken)
})
