/*
 * Runs whatLacks over a table of works and compares the whole list, so one lack too many fails as
 * well as one too few.
 */
import { expect, test } from 'vitest'
import { type Lack, whatLacks } from './lacking.ts'

const land = { land_areas: [{ land_area_id: 'f', covered_area: 3 }] }
/**
 * `more` is spread last, so that a row can replace a default: `dose: 0` leaves an input that lacks
 * only its dose.
 */
const input = (input_type: string, more: object = {}) => ({
  id: 'a',
  input_type,
  input_id: 'x',
  dose: 2,
  store_item_id: '-1',
  ...more,
})
const spray = (protection: object) => ({ inputs: [input('protection', { protection })] })

// 'mšice, obaleč' splits into two reasons, so onlyReason gives undefined and the purpose is
// lacking; 'mšice' alone is enough. The plan and the proposal name no land, yet lack nothing:
// whatLacks returns before it looks.
test.each<[string, Parameters<typeof whatLacks>[0], Lack[]]>([
  ['a confirmed drive with the spreader', { activity_type: 'fertilizing', ...land }, ['fertilizer']],
  ['fertilising whole', { activity_type: 'fertilizing', ...land, inputs: [input('fertilizer')] }, []],
  ['a dose left out', { activity_type: 'planting', ...land, inputs: [input('crop', { dose: 0 })] }, ['dose']],
  ['a spray for many uses', { activity_type: 'spraying', ...land, ...spray({ reason: 'mšice, obaleč' }) }, ['purpose']],
  ['a spray approved for one use', { activity_type: 'spraying', ...land, ...spray({ reason: 'mšice' }) }, []],
  ['fertiliser on the leaves', { activity_type: 'spraying', ...land, inputs: [input('fertilizer')] }, []],
  ['a harvest that was not weighed yet', { activity_type: 'harvesting', ...land }, ['yield']],
  ['nowhere', { activity_type: 'spraying', ...spray({ targetOrganism: 'mšice' }) }, ['land']],
  ['a plan', { activity_type: 'spraying', done: false }, []],
  ['a proposal', { activity_type: 'spraying', is_not_confirmed: true }, []],
  ['ploughing', { activity_type: 'tilling', ...land }, []],
])('what is missing of %s', (_, work, lacks) => {
  expect(whatLacks(work)).toEqual(lacks)
})
