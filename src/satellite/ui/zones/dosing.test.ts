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
