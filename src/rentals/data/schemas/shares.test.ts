import { expect, test } from 'vitest'
import { shareFrom } from './shares.ts'

test.each([
  ['1/2', '1/2'],
  ['1 / 2', '1 / 2'],
  ['0,5', '1/2'],
  ['0.125', '1/8'],
  ['50%', '1/2'],
  ['33,3 %', '333/1000'],
  ['100 %', '1/1'],
  ['1', '1/1'],
  // a spreadsheet has made a date of it
  ['1.2.', undefined],
  ['01.02.2026', undefined],
  ['3/2', undefined],
  ['0/4', undefined],
  ['1,5', undefined],
  ['50', undefined],
  ['polovina', undefined],
])('the share "%s" of a file is %s', (written, share) => expect(shareFrom(written)).toBe(share))
