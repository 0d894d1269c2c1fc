/*
 * Checks that doses, percentages and totals stay in step while zones are given doses, the lead
 * changes or the mode is switched.
 */
import { expect, test } from 'vitest'
import { isDose } from '../../data/doses.ts'
import { useDosing } from './dosing.ts'

test('a slip in the leading dose stays in the plan, so that it is seen and refused', () => {
  const { plan, rows, enterDose } = useDosing([1, 2, 1])
  enterDose(1, 160)
  enterDose(1, -50)
  expect(rows.value.map(({ dose }) => dose)).toEqual([0, -50, 0])
  expect(plan.doses.every(isDose)).toBe(false)
  enterDose(1, 160)
  expect(rows.value.map(({ total }) => total)).toEqual([160, 320, 160])
})

test('whichever zone leads, the percentages say what the doses are', () => {
  const { plan, enterDose, enterPercentage, lead } = useDosing([1, 1, 1])
  enterPercentage(0, -20)
  enterPercentage(2, 20)
  // No doses yet, so shares of 80, 100 and 120 are compared: 100 / 80 gives 25, 120 / 80 gives 50.
  lead(0)
  expect(plan.percentages).toEqual([0, 25, 50])
  enterDose(0, 160)
  expect(plan.doses).toEqual([160, 200, 240])
  lead(2)
  expect(plan.doses).toEqual([160, 200, 240])
  enterDose(2, 120)
  expect(plan.doses.map(Math.round)).toEqual([80, 100, 120])

  plan.doseDefinitionMode = 'manual'
  enterDose(0, 60)
  // Zone 2 still leads with 120, so 60 is told as -50.
  plan.doseDefinitionMode = 'derived'
  expect(plan.percentages[0]).toBe(-50)
})
