/*
 * Runs the sort and the ranking of hits from czech.ts on short lists of names and compares the
 * order that comes out, so a change in either rule shows as a swapped entry.
 */
import { expect, test } from 'vitest'
import { closestFirst, sortedInCzech } from './czech.ts'

test('names stand in the order of the Czech alphabet, numbers by their value, what has none at the end', () => {
  const names = ['', 'Žito', 'Lán 10', 'Chmel', undefined, 'Čočka', 'Lán 9', 'Hrách', 'Cukrovka', 'Zelí']
  const sorted = ['Cukrovka', 'Čočka', 'Hrách', 'Chmel', 'Lán 9', 'Lán 10', 'Zelí', 'Žito']
  expect(sortedInCzech(names, name => name).filter(Boolean)).toEqual(sorted)
  // `sort` puts undefined entries last without asking the comparator, so here only '' gets its
  // place from `inCzech`.
  expect(sortedInCzech(names, name => name).slice(-2)).toEqual(['', undefined])
})

test.each([
  ['lav', ['Digestát (Jihlava)', 'Ledek LAV 27', 'Lávka'], ['Ledek LAV 27', 'Lávka', 'Digestát (Jihlava)']],
  // the second hit counts as the first does
  ['oz', ['Rozoz', 'Rozrazil ozimý'], ['Rozrazil ozimý', 'Rozoz']],
  ['ozimá pšenice', ['Polní cesta', 'Pšenice ozimá'], ['Pšenice ozimá', 'Polní cesta']],
  ['', ['Žito', 'Čočka'], ['Žito', 'Čočka']],
])('whoever types "%s" finds first what begins so', (typed, names, expected) => {
  expect(closestFirst(names, typed, name => name)).toEqual(expected)
})
