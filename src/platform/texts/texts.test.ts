/*
 * Checks how `t` chooses between names, keys and catalogue texts, and how it fills them in.
 */
import { afterEach, expect, test } from 'vitest'
import { addTexts, setNames, t } from './texts.ts'

addTexts('cs', { yes: 'ano', fertilizing: 'Hnojení', 'remove?': 'Smazat {{name}}?' })
// Names belong to the module and would leak into the next test; added texts do stay.
afterEach(() => setNames({}))

test('what people have named shows as they typed it, also inside a text and in place of a key', () => {
  // Holds both marks that `t` looks for, so it would show if typed text were filled in again.
  const typed = 'Sad $t(yes) {{name}}'
  setNames({ sad: typed })
  expect([t('sad'), t(typed, { name: 'x' }), t('remove?', { name: typed })]).toEqual([typed, typed, `Smazat ${typed}?`])
})

test('a count is written with its thousands apart, and a year is none', () => {
  addTexts('cs', { leases_few: '{{count}} smlouvy', leases_other: '{{count}} smluv od roku {{year}}' })
  // In Czech 2 takes "few" and 10001 takes "other".
  expect([2, 10001, 1.5].map(count => t('leases', { count, year: 2026 }))).toEqual([
    '2 smlouvy',
    '10\u00a0001 smluv od roku 2026',
    // nobody has written the form for fractions
    '1,5 smluv od roku 2026',
  ])
})

test('a text is there again once its name is given up', () => {
  setNames({ fertilizing: '22 - Hnojení' })
  expect(t('fertilizing')).toBe('22 - Hnojení')
  setNames({})
  expect(t('fertilizing')).toBe('Hnojení')
})
