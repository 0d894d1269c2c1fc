/*
 * Checks which days and which part of a field belong to a crop when entries, sowings and harvests
 * disagree. `lastDayOf` finds the last day of a crop, `shareBeside` what others on a part leave to
 * it, `untilHarvest` moves an entered end to a later harvest, and `ofHectares` tells from the
 * worked area which crop was meant. The crops at the top are shared by the first two tables and
 * are never changed; each table runs one function on its rows.
 */
import { expect, test } from 'vitest'
import { lastDayOf, untilHarvest } from './cropEnds.ts'
import { ofHectares } from './sharedField.ts'
import { type Entered, shareBeside } from './whoseHarvest.ts'

/**
 * Without `end` the entry is open. `isMown` marks crops that are cut again and again, so a harvest
 * doesn't end them.
 */
const crop = (cropId: string, sown: string, end?: string, isMown = false): Entered => ({ cropId, sown, end, isMown })
/**
 * The entry runs to the end of the year, long after wheat is reaped, so its real last day has to
 * come from a harvest, the next crop or the season.
 */
const wheat = crop('105', '2025-09-20', '2026-12-31')
const barley = crop('96', '2026-03-15', '2026-12-31')
const maize = crop('433', '2026-04-20', '2026-12-31')
const beet = crop('2', '2026-01-01', '2026-12-31')
/**
 * Sown two weeks after the barley and kept into the next year: it grows under the barley and is
 * neither its successor nor a crop beside it.
 */
const clover = crop('72', '2026-04-01', '2027-12-31', true)

// A harvest goes before the usual end of the season: wheat reaped on 2026-09-05 lasts until then,
// though without a harvest it would end on 2026-08-31. The next crop bounds harvests by when it is
// ripe itself, not by its sowing, so rape entered on 2026-07-15 leaves the harvest of 2026-07-24
// to the wheat. An open annual crop with neither harvest nor successor has no last day.
test.each<[what: string, crop: Entered, others: Entered[], harvests: string[], last: string | undefined]>([
  ['a harvest that is written down', wheat, [], ['2025-08-01', '2026-07-24'], '2026-07-24'],
  ['a late harvest of it', wheat, [], ['2026-09-05'], '2026-09-05'],
  ['wheat without one leaves the land by autumn', wheat, [], [], '2026-08-31'],
  ['spring barley too, whatever comes in the next spring', barley, [crop('434', '2027-04-20')], [], '2026-08-31'],
  ['barley entered until the next sowing', crop('96', '2026-03-15', '2027-04-19'), [], [], '2026-08-31'],
  ['wheat until its harvest', crop('105', '2025-09-20', '2026-07-31'), [], [], '2026-07-31'],
  ['wheat that somebody has entered until September', crop('104', '2026-04-10', '2026-09-08'), [], [], '2026-09-08'],
  ['maize stands on', maize, [], [], '2026-12-31'],
  ['until the next crop is sown', maize, [crop('105', '2026-10-05')], [], '2026-10-04'],
  ['rape that follows in August', wheat, [crop('260', '2026-08-20')], [], '2026-08-19'],
  ['rape entered before the harvest', wheat, [crop('260', '2026-07-15')], ['2026-07-24'], '2026-07-24'],
  ['the harvest of what was sown after it', wheat, [crop('250', '2026-08-05')], ['2026-10-20'], '2026-08-04'],
  ['the late harvest of what stood before', crop('260', '2026-08-01', '2027-07-31'), [], ['2026-08-05'], '2027-07-31'],
  [
    'beet lifted after wheat was entered',
    beet,
    [crop('105', '2026-09-01', '2027-08-31')],
    ['2026-10-20'],
    '2026-10-20',
  ],
  [
    'wheat entered before the beet was lifted',
    crop('105', '2026-09-01', '2027-08-31'),
    [beet],
    ['2026-10-20'],
    '2027-08-31',
  ],
  ['clover undersown in barley', barley, [clover], ['2026-07-30'], '2026-07-30'],
  ['clover after its cuts', clover, [barley], ['2026-07-30', '2027-06-01'], '2027-12-31'],
  ['clover that was ploughed in', clover, [crop('105', '2027-09-25')], ['2027-06-01'], '2027-09-24'],
  [
    'an intercrop until the wheat',
    crop('250', '2026-08-10', '2026-12-31'),
    [crop('105', '2026-10-05')],
    [],
    '2026-10-04',
  ],
  ['an open entry', crop('105', '2025-09-20'), [], [], undefined],
  ['an open entry that another follows', crop('105', '2025-09-20'), [crop('260', '2026-08-20')], [], '2026-08-19'],
  ['autumn alone of a crop that is entered by years', crop('105', '2025-09-20', '2025-12-31'), [], [], '2025-12-31'],
])('%s', (_, crop, others, harvests, last) => {
  // The crop is in its own list of others, so the search for the next crop must not take it for
  // its own successor.
  expect(lastDayOf(crop, [crop, ...others], harvests)).toBe(last)
})

/**
 * Soya in the table is sown on 2026-06-12 and 2026-06-23, on either side of this day: a few days'
 * difference in sowing must not turn neighbours into a sequence.
 */
const lateMaize = crop('433', '2026-06-21', '2026-12-31')
/**
 * Sown in August, when barley is off the land but beet is still there: only the beet takes room
 * from it.
 */
const intercrop = crop('250', '2026-08-10', '2026-12-31')
// The share is 0.7 where both stood at the same time on different parts, and 1 where one came
// before or after the other, was sown under it, or is the same crop entered twice. A crop ploughed
// in early still counts as a neighbour.
test.each<[what: string, main: Entered, onPart: Entered, share: number]>([
  ['potatoes beside wheat', wheat, crop('1', '2026-04-10', '2026-12-31'), 0.7],
  ['maize sown where hail has taken the wheat', wheat, crop('433', '2026-06-10', '2026-12-31'), 0.7],
  ['a strip of grass that has long been there', wheat, crop('424', '2022-04-01', undefined, true), 0.7],
  ['rape that was ploughed in after the winter', wheat, crop('260', '2025-08-25', '2026-03-10'), 0.7],
  [
    'rape beside wheat that was ploughed in',
    crop('105', '2025-09-20', '2026-03-10'),
    crop('260', '2025-08-25', '2026-07-31'),
    0.7,
  ],
  [
    'rape beside barley that was ploughed in',
    crop('96', '2026-03-15', '2026-04-20'),
    crop('260', '2025-08-25', '2026-07-31'),
    0.7,
  ],
  ['soya sown some days after late maize', lateMaize, crop('263', '2026-06-23', '2026-12-31'), 0.7],
  ['soya sown some days before late maize', lateMaize, crop('263', '2026-06-12', '2026-12-31'), 0.7],
  ['late soya beside maize of June', crop('433', '2026-06-10', '2026-12-31'), crop('263', '2026-06-21'), 0.7],
  ['beet beside mustard', intercrop, beet, 0.7],
  ['barley harvested before mustard', intercrop, barley, 1],
  ['wheat sown after mustard', intercrop, crop('105', '2026-10-01', '2027-08-31'), 1],
  ['maize after rye', crop('112', '2025-09-25', '2026-04-30'), maize, 1],
  ['clover sown under it', barley, clover, 1],
  ['what is sown after it', wheat, crop('250', '2026-08-10', '2026-12-31'), 1],
  ['what stood before it', maize, crop('112', '2025-09-25', '2026-04-30'), 1],
  ['the same crop entered twice', wheat, crop('105', '2025-10-01', '2026-08-31'), 1],
  ['maize in clover, which has the rest for years', clover, maize, 1],
])('a crop of the whole field leaves room for others on a part: %s', (_, main, onPart, share) => {
  // The other crop has 0.3 of the field, so 1 - 0.3 = 0.7 is left if it stood beside the main one.
  expect(shareBeside(main, [{ ...onPart, share: 0.3 }])).toBe(share)
})

/**
 * The end is entered too early on purpose: only harvests after 2026-06-30 can move it, so one of
 * 2026-06-20 changes nothing by itself.
 */
const potatoes = crop('434', '2026-03-25', '2026-06-30')
/**
 * Sown on the day after the potatoes end and gone by 2026-08-10, so a harvest late in July can be
 * theirs, while one of 2026-07-12 is still of potatoes.
 */
const radishes = crop('400', '2026-07-01', '2026-08-10')
const mustard = crop('250', '2026-07-01', '2026-10-31')
type Named = [day: string, product: string, cropId?: string]
// A harvest with a product but no crop counts only if the product fits the potatoes, so straw
// leaves the end at 2026-06-30. One of 2026-09-12 comes too late to be theirs.
test.each<[what: string, others: Entered[], harvests: (string | Named)[], end: string]>([
  ['a harvest that names nothing', [], ['2026-07-12'], '2026-07-12'],
  ['after the next crop was to be sown', [radishes], ['2026-07-12'], '2026-07-12'],
  ['the rest of the field', [], ['2026-06-20', '2026-07-12'], '2026-07-12'],
  ['the rest of a field on which the next crop was entered', [mustard], ['2026-06-20', '2026-07-12'], '2026-07-12'],
  ['what was sown on harvested land and stands a month', [radishes], ['2026-06-20', '2026-07-28'], '2026-06-30'],
  ['a harvest of something else', [], [['2026-07-12', 'Sláma']], '2026-06-30'],
  ['a harvest that lies with another crop', [], [['2026-07-12', 'Brambory', '435']], '2026-07-12'],
  ['a harvest of another season', [], ['2026-09-12'], '2026-06-30'],
])('potatoes entered until June: %s', (_, others, harvests, end) => {
  const reaped = harvests.map(harvest => {
    // Wrapping and flattening reads both forms alike: a bare day becomes a list of one, with
    // product and crop undefined.
    const [day, product, cropId] = [harvest].flat() as [string, string?, string?]
    // These times have no zone and are read in that of the machine; morning and noon lie far
    // enough from midnight for the day to hold in zones nearby.
    return { from_date: new Date(`${day}T08:00`), to_date: new Date(`${day}T12:00`), product, cropId }
  })
  expect(untilHarvest(potatoes, [potatoes, ...others], reaped).end).toBe(end)
})

/** Of a field of ten hectares. */
test.each<[what: string, crops: number[], worked: number, meant: number[]]>([
  ['the smaller one but for its headlands', [6, 4], 3.5, [4]],
  ['the larger one but for its headlands', [6, 4], 5.4, [6]],
  ['one that has got more hectares since', [5.4, 4.6], 4.2, [4.6]],
  ['one that has fewer hectares since', [6, 4], 4.35, [4]],
  ['three quarters of one, or a half of the other', [6, 4], 3, [6, 4]],
  ['one but for its headlands, be it a half of the field', [6, 4], 5, [6]],
  ['a half of the field, which is less than one has and more than the other', [7, 3], 5, [7, 3]],
  ['one that has room for it, though the other has nearly as many', [5.75, 4.25], 4.6, [5.75]],
  ['one that was measured a little smaller, though the other has room for it', [5.4, 4.6], 4.7, [4.6]],
  ['one that is all worked, beside a larger one', [5.5, 4.5], 4.5, [4.5]],
  ['all but for the headlands, beside a strip', [9.2, 0.8], 9.7, [9.2, 0.8]],
  ['one of two that are alike, beside a third', [4, 4, 2], 3.6, [4, 4]],
  ['what is bare beside them', [5, 2], 3, []],
])('of crops side by side the hectares tell which was worked: %s', (_, crops, worked, meant) => {
  // Each size becomes a share of ten hectares and stays in front as a label: 6 gives [6, 0.6], and
  // 3.5 worked hectares are passed as 0.35.
  const parts = crops.map((size): [number, number] => [size, size / 10])
  // Several sizes mean that the area can't tell them apart, and none that no crop fits: 3 hectares
  // beside crops of 5 and 2 are the bare rest. The order of the parts has to be kept as well.
  expect(ofHectares(parts, worked / 10).map(([size]) => size)).toEqual(meant)
})
