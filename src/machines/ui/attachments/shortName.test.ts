/*
 * Checks the limit: 15 characters stay whole, 16 become the first and last six.
 */
import { expect, test } from 'vitest'
import { shortName } from './shortName.ts'

test.each([
  ['smlouva_201.pdf', 'smlouva_201.pdf'],
  ['smlouva_2019.pdf', 'smlouv...19.pdf'],
  ['technicky-prukaz-2021.pdf', 'techni...21.pdf'],
])('%s is written as %s', (name, short) => expect(shortName(name)).toBe(short))
