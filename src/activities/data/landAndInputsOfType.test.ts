/*
 * Sends one work through a chain of types, feeding each result of turnedInto into the next call,
 * and compares only what comes out at the end. The rows share two fields of 4 and 2 ha, so a
 * covered_area of 6 shows that both came back in the last step.
 */
import { expect, test } from 'vitest'
import { turnedInto } from './landAndInputsOfType.ts'

type Work = Parameters<typeof turnedInto<{ covered_area: number }, string>>[0]
const niva = [{ covered_area: 4 }, { covered_area: 2 }]
const sprayed = { activity_type: 'spraying', land_areas: niva, inputs: ['roundup'] }
/**
 * Hay is given to animals, so it goes along into the stall while the fields stay behind.
 */
const grazed = { activity_type: 'pasturing', land_areas: niva, inputs: ['hay'] }
const all = { land_areas: niva, inputs: ['roundup'] }

// Fields and inputs are looked for separately: in the row with two waiting types, tilling takes
// its inputs from cutting, the last entry, but its fields from spraying, as cutting has none.
test.each<[string, Work, string[], object]>([
  ['other work on fields keeps both', sprayed, ['cutting'], { ...all, left_behind: {} }],
  ['a stall has neither', sprayed, ['stalling'], { covered_area: undefined, left_behind: { spraying: all } }],
  [
    'a pasture has the fields alone',
    sprayed,
    ['pasturing'],
    { land_areas: niva, left_behind: { spraying: { inputs: ['roundup'] } } },
  ],
  [
    'a stall has what the animals were given',
    grazed,
    ['stalling'],
    { covered_area: undefined, inputs: ['hay'], left_behind: { pasturing: { land_areas: niva } } },
  ],
  ['both come back', sprayed, ['stalling', 'cutting'], { ...all, covered_area: 6, left_behind: {} }],
  [
    'the fields come back, and the spray waits for work that has one',
    sprayed,
    ['stalling', 'pasturing'],
    { land_areas: niva, covered_area: 6, left_behind: { spraying: { inputs: ['roundup'] } } },
  ],
  ['each comes back in its turn', sprayed, ['stalling', 'pasturing', 'spraying'], { ...all, left_behind: {} }],
  [
    'what was left behind last comes back first',
    { activity_type: 'stalling', left_behind: { spraying: all, cutting: { inputs: ['seed'] } } },
    ['tilling'],
    { land_areas: niva, covered_area: 6, inputs: ['seed'], left_behind: { spraying: { inputs: ['roundup'] } } },
  ],
  [
    'what there is stays, and what waits goes on waiting',
    { ...sprayed, left_behind: { cutting: { land_areas: [{ covered_area: 1 }], inputs: ['seed'] } } },
    ['tilling'],
    { ...all, left_behind: { cutting: { land_areas: [{ covered_area: 1 }], inputs: ['seed'] } } },
  ],
])('%s', (_, work, types, expected) => {
  let [turned, type] = [{} as ReturnType<typeof turnedInto<{ covered_area: number }, string>>, work.activity_type]
  for (const next of types) {
    // The result must be spread after the work: its undefined land_areas then hides the original
    // fields, which a stall would otherwise still seem to have.
    turned = turnedInto({ ...work, ...turned, activity_type: type }, next)
    type = next
  }
  // A key that holds undefined equals a missing one here, so rows without covered_area demand that
  // the last step left the fields as they were.
  expect(turned).toEqual({ land_areas: undefined, inputs: undefined, ...expected })
})

test('what comes back waits no more where a form has shown it, and sends it itself', () => {
  const stalled = { activity_type: 'stalling', left_behind: { spraying: all } }
  // With false nothing is handed back, yet the spraying entry is cleared, as the form sends those
  // rows itself.
  expect(turnedInto(stalled, 'cutting', false)).toEqual({ left_behind: {} })
})
