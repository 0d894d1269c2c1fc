/*
 * Runs one set of four machines through `barsOf` under four views and compares the kinds of work,
 * the longest bar and each bar's segments. `drawn` is called while the table of cases is built, so
 * an error thrown there stops the file before its tests run. Two further tests cover a graph
 * without work and the marks of the axis.
 */
import { expect, test } from 'vitest'
import { barsOf, marksUpTo, OTHER_WORK } from './bars.ts'
import type { GraphRow } from './graphRows.ts'
import { TABS } from './tabs.ts'

const did = (minutes: number, totalCoveredArea = 0, totalDistance = 0) => ({
  totalDuration: minutes * 60_000,
  totalCoveredArea,
  totalDistance,
})
/**
 * Fendt lists planting before tilling, yet Zetor has already put tilling first in the legend, so
 * Fendt's segments must be reordered. Avia has no statistics and still gets an empty bar.
 */
const rows: GraphRow[] = [
  { _id: 'a', name: 'Zetor', statistics: { tilling_1: did(90.5, 12, 9000), transport: did(30, 0, 7000) } },
  { _id: 'b', name: 'Fendt', statistics: { planting: did(60, 4, 3000), tilling_1: did(120, 8, 6000) } },
  { _id: 'c', name: 'Liaz', statistics: { transport: did(240, 0, 90_000) } },
  { _id: 'd', name: 'Avia' },
]
const drawn = (tab: Parameters<typeof barsOf>[1], showTransports = false) => {
  const { bars, types, most } = barsOf(rows, tab, showTransports)
  // Pairs keep their order, so a wrong order of segments fails too.
  return { types, most, bars: bars.map(({ segments }) => segments.map(({ type, value }) => [type, value])) }
}

// Minutes are rounded before they become hours: 91 / 60 gives 1.52, where 90.5 / 60 would give
// 1.51. Against drives, Fendt's 60 and 120 minutes merge into 3 hours of other work.
test.each([
  [
    'hectares without drives',
    drawn(TABS.ACTIVITIES_IN_HECTARES),
    ['tilling_1', 'planting'],
    12,
    [
      [['tilling_1', 12]],
      [
        ['tilling_1', 8],
        ['planting', 4],
      ],
      [],
      [],
    ],
  ],
  [
    // 90.5 minutes are shown as 91
    'hours with drives',
    drawn(TABS.ACTIVITIES, true),
    ['tilling_1', 'transport', 'planting'],
    4,
    [
      [
        ['tilling_1', 1.52],
        ['transport', 0.5],
      ],
      [
        ['tilling_1', 2],
        ['planting', 1],
      ],
      [['transport', 4]],
      [],
    ],
  ],
  [
    'drives against all other work',
    drawn(TABS.ACTIVITIES_TRANSPORT),
    [OTHER_WORK, 'transport'],
    4,
    [
      [
        [OTHER_WORK, 1.52],
        ['transport', 0.5],
      ],
      [[OTHER_WORK, 3]],
      [['transport', 4]],
      [],
    ],
  ],
  [
    'metres',
    drawn(TABS.ACTIVITIES_DISTANCE),
    ['tilling_1', 'planting'],
    9000,
    [
      [['tilling_1', 9000]],
      [
        ['tilling_1', 6000],
        ['planting', 3000],
      ],
      [],
      [],
    ],
  ],
])('%s', (_, found, types, most, bars) => {
  expect(found).toEqual({ types, most, bars })
})

test('where nobody worked, every machine has its row and the axis its length', () => {
  const { bars, types, most } = barsOf([{ _id: 'a', name: 'Zetor' }], TABS.ACTIVITIES, false)
  expect({ names: bars.map(({ row }) => row.name), types, most }).toEqual({ names: ['Zetor'], types: [], most: 744 })
})

// `count` limits the steps, not the marks, as 0 comes on top: 12 with 6 gives seven marks. For 744
// and 4 the power is 100; steps of 100 would be seven, so 200 is taken.
test.each([
  [744, 4, [0, 200, 400, 600]],
  [12, 6, [0, 2, 4, 6, 8, 10, 12]],
  [0.7, 5, [0, 0.2, 0.4, 0.6]],
])('an axis up to %d', (most, count, marks) => {
  expect(marksUpTo(most, count)).toEqual(marks)
})
