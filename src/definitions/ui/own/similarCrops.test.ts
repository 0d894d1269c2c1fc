/*
 * Runs `likeCrops` over sixteen stub names, one of them twice, to pin down matching, duplicates
 * and the limit of nine.
 */
import { expect, test } from 'vitest'
import { setEngine } from '../../../platform/documents/engine.ts'
import { likeCrops } from './similarCrops.ts'

const names = [
  'Pšenice ozimá',
  'Pšenice jarní',
  'Pšenice jarní',
  'Oves (zelený)',
  ...Array.from({ length: 12 }, (_, i) => `Tráva ${i}`),
]
// Every query gets all the names, whatever it asks. An `_id` is the name's index, so '0' below is
// 'Pšenice ozimá'.
setEngine({ find: () => names.map((name, i) => ({ _id: String(i), 'lpi:NAZEV': name })) } as never)

test.each([
  ['in other capitals', 'PŠENICE', ['Pšenice ozimá', 'Pšenice jarní']],
  ['without its accents it is another name', 'psenice', []],
  ['brackets are letters as any other', '(zel', ['Oves (zelený)']],
  ['the first nine', 'tráva', names.slice(4, 13)],
  ['nothing typed yet', ' ', []],
])('%s', (_, typed, like) => expect(likeCrops(typed)).toEqual(like))

test('a crop that is being renamed is not its own like', () => {
  expect(likeCrops('pšenice', '0')).toEqual(['Pšenice jarní'])
})
