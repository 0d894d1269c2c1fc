/*
 * Checks that of several records for one harvest only the first in the list remains.
 */
import { expect, test } from 'vitest'
import { eachSeason } from './seasons.ts'

test('what the fields of a group grow for one harvest is one season', () => {
  // Months count from 0: wheat(2023, 1) runs from 1 October 2023 to 21 July 2024.
  const wheat = (sown: number, day: number) => ({
    crop_id: 'wheat',
    valid_from: new Date(sown, 9, day),
    valid_to: new Date(sown + 1, 6, 20 + day),
  })
  const barley = { ...wheat(2023, 3), crop_id: 'barley' }
  const [first, second, later] = [wheat(2023, 1), wheat(2023, 5), wheat(2025, 1)]
  expect(eachSeason([first, second, barley, later])).toEqual([first, later])
})
