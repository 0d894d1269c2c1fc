/*
 * Checks how animalCategoryOf sorts names by the words in them, on a sample code list and a few
 * single names.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { animalCategoryOf } from './decreeRules.ts'

const file = join(import.meta.dirname, '../../eagri/server/codeLists/sample/feedingCategories.json')
const names = (JSON.parse(readFileSync(file, 'utf8')) as { Popis: string }[]).map(category => category.Popis)

test('only animals that the decree has no manure for belong to no category', () => {
  // Order counts too: another unmatched name in the sample fails this.
  expect(names.filter(name => !animalCategoryOf(name))).toEqual(['Králíci', 'Jeleni a daňci ve farmovém chovu'])
})

// The first category with a matching word wins, so a name with two animals may depend on the
// table's order.
test.each([
  ['Prasnice se selaty', 'sows'],
  ['Selata v předvýkrmu', 'piglets'],
  ['Krávy bez tržní produkce mléka', 'sucklerCows'],
  ['Kuřata na výkrm', 'broilers'],
  ['Prasata ve výkrmu', 'fattenPigs'],
])('%s are %s', (name, category) => expect(animalCategoryOf(name)).toBe(category))
