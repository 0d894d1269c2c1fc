/*
 * Checks which parts of a divided field each crop gets to itself, and how the hectares of a
 * deleted crop pass to those that grew beside it. Most crops are told as short strings, which
 * become records before partsOfCrops or withLandOf receives them. Both return maps by crop id,
 * which are unfolded so that toEqual can compare them.
 */
import { expect, test } from 'vitest'
import { partsOfCrops, withLandOf } from './cropsBeside.ts'

/** "wheat 6", or "grass 4 2026-2029" for one that stands longer than this summer. */
function crop(told: string) {
  const [_id = '', hectares, years = '2026-2026'] = told.split(' ')
  const [from, to] = years.split('-')
  const valid = { valid_from: new Date(`${from}-03-01`), valid_to: new Date(`${to}-08-01`) }
  // Without hectares, partsOfCrops reckons with the whole field of 10 and leaves the crop out, so
  // clover is missing from the expected parts.
  return { _id, ...valid, covered_area: hectares === 'all' ? undefined : Number(hectares) }
}

// Clover 3 fits neither 6 nor 4, so rape and the peas of 2028, which both overlap it, lose their
// part too.
test.each<[why: string, crops: string[], parts: number[], own: Record<string, number>]>([
  ['divided where they meet', ['wheat 6', 'rape 4'], [6.04, 3.96], { wheat: 6.04, rape: 3.96 }],
  ['clover under both is on both', ['wheat 6', 'rape 4', 'clover all'], [6, 4], { wheat: 6, rape: 4 }],
  ['the rest lies bare', ['wheat 6'], [6, 4], { wheat: 6 }],
  ['one after the other', ['rape 4', 'peas 4 2027-2027'], [6, 4], { rape: 4, peas: 4 }],
  [
    'next year another one lies across the line',
    ['wheat 6', 'rape 4', 'peas 5 2027-2027'],
    [6, 4],
    { wheat: 6, rape: 4 },
  ],
  ['clover for years lies across the line', ['rape 4', 'clover 3 2026-2029', 'peas 4 2028-2028'], [6, 4], {}],
  ['two halves: nobody knows which', ['wheat 5', 'rape 5'], [5, 5], {}],
  ['divided elsewhere', ['wheat 6', 'rape 4'], [7, 3], {}],
  ['two crops have no part beside that of the third', ['wheat 6', 'rape 2', 'peas 2'], [6, 4], {}],
  ['two crops have as many hectares as one part', ['rape 4', 'peas 4'], [6, 4], {}],
  ['less land, which is no division', ['wheat 6'], [6], {}],
])('parts that crops have for themselves: %s', (_, crops, hectares, own) => {
  const parts = hectares.map((size, i) => ({ _id: `${i}`, size }))
  const found = partsOfCrops(crops.map(crop), { field: { _id: 'whole', size: 10 }, parts, at: new Date() })
  expect(Object.fromEntries([...found].map(([id, [part]]) => [id, part!.size]))).toEqual(own)
})

// All three records end in the same December, so only the crop_id of the barley, by when it is
// ripe, lets mustard share its part.
test('mustard has the part of the barley after which it was sown, though that is on record until December', () => {
  const sown = (_id: string, crop_id: string, from: string, covered_area: number) => {
    const valid = { valid_from: new Date(`2026-${from}`), valid_to: new Date('2026-12-31') }
    return { _id, crop_id, ...valid, covered_area }
  }
  const crops = [sown('wheat', '105', '01-01', 6), sown('barley', '96', '03-28', 4), sown('mustard', '244', '08-12', 4)]
  const parts = [6, 4].map(size => ({ _id: `${size}`, size }))
  const found = partsOfCrops(crops, { field: { _id: 'whole', size: 10 }, parts, at: new Date() })
  expect([...found].map(([id, [part]]) => `${id} ${part!._id}`)).toEqual(['wheat 6', 'barley 4', 'mustard 4'])
})

// Rape 2 leaves wheat 3 and peas 1 a growth of 6 / 4 = 1.5. Grass 4 is capped by later peas: 6 / 5
// = 1.2 gives 4.8.
test.each<[gone: string, others: string[], now: Record<string, number>]>([
  ['rape 2.4', ['wheat 3.6'], { wheat: 6 }],
  ['rape 2', ['wheat 3', 'peas 1'], { wheat: 4.5, peas: 1.5 }],
  ['grass 2 2026-2029', ['wheat 4', 'barley 4 2027-2027'], { wheat: 6, barley: 6 }],
  ['rape 2 2026-2026', ['peas 4 2027-2027'], {}],
  ['rape 2', ['grass 4 2026-2029', 'peas 2 2027-2027'], { grass: 4 }],
  ['rape 2', ['grass 4 2026-2029', 'peas 1 2027-2027'], { grass: 4.8 }],
])('without %s there are others on its land', (gone, others, now) => {
  expect(Object.fromEntries(withLandOf(crop(gone), others.map(crop), 6))).toEqual(now)
})
