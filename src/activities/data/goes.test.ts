import { expect, test } from 'vitest'
import type { Activity } from './activityRecords.ts'
import { ALL_OVER, workedInGoes } from './goes.ts'

/** A work on so many hectares for each day of June. */
const worksOn = (hectares: readonly number[]) =>
  hectares.map(
    (covered_area, i) =>
      ({ _id: `${i}`, activity_type: 'fertilizing', from_date: new Date(2026, 5, 1 + i), covered_area }) as Activity,
  )

test.each<[what: string, crops: number[], worked: number[], inAll: number[]]>([
  ['one crop in two', [6, 3], [4, 2], [6, 6]],
  ['half of it each day', [4, 2], [2, 2], [4, 4]],
  ['each crop by itself', [6, 3], [6, 3], [6, 3]],
  ['each crop by itself, though two have as much as the third', [5, 3, 2], [5, 3, 2], [5, 3, 2]],
  ['these two first', [5, 3, 2], [3, 2, 5], [3, 2, 5]],
  ['these two alone', [5, 3, 2], [3, 2], [3, 2]],
  ['all of them in halves', [5, 3, 2], [5, 5], [10, 10]],
])('goes of one work are told by the hectares of the crops beside each other: %s', (_, crops, worked, inAll) => {
  const all = crops.reduce((sum, size) => sum + size, 0)
  const partOf = (_work: Activity, share: number) => (share === all ? ALL_OVER : crops.find(size => size === share))
  const found = workedInGoes(worksOn(worked), work => work.covered_area!, partOf)
  expect([...found.values()]).toEqual(inAll)
})
