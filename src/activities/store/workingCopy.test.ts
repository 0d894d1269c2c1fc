/*
 * Pins the unit, per hectare or plain litres, that usualFuelUnit proposes.
 */
import { expect, test } from 'vitest'
import { usualFuelUnit } from './workingCopy.ts'

test.each([
  ['spraying', 'l/ha'],
  ['transport', 'l'],
  ['moving', 'l'],
  ['stalling', 'l'],
])('fuel of %s is entered in %s', (type, unit) => expect(usualFuelUnit(type)).toBe(unit))
