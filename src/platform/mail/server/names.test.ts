/*
 * Checks which words of a name withoutAddresses keeps.
 */
import { expect, test } from 'vitest'
import { withoutAddresses } from './names.ts'

test.each([
  ['Výhra 50 000 Kč! Vyzvedněte na https://pujcka.cz/ab', 'Výhra 50 000 Kč! Vyzvedněte na'],
  ['vyhra-1.cz 185.12.3.40\nwww.pujcka', ''],
  ['Sad 1.3 u lesa, 2.pole', 'Sad 1.3 u lesa, 2.pole'],
  ['Meteo (5,5 m n. m.)', 'Meteo (5,5 m n. m.)'],
])('the name “%s” in an alert', (name, written) => expect(withoutAddresses(name)).toBe(written))
