/*
 * Checks which hectares a book tells for a day in the past, when a field's block has since
 * changed, been left or been renamed. Each case signs in a person, stores block versions as that
 * user and asks within the same call, because areasOnDay reads only blocks found through
 * ownedWhere.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { EagriLandAreas } from '../../eagri/data/landBlockRecords.ts'
import '../../eagri/server/index.ts'
import { asUser } from '../../platform/server.ts'
import { testServer } from '../../platform/testing.ts'
import { areasOnDay, type FieldInBook } from './areas.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

const block = (ZKOD: string, VYMERA: string, PLATNOSTOD?: string) => ({
  ZKOD,
  CTVEREC: '640-1130',
  VYMERA,
  ...(PLATNOSTOD && { PLATNOSTOD }),
})
/**
 * The field's own measured hectares on the day asked, used where no block gives any.
 */
const measured = { PARCELAVERZE: [{ PARCELAVERZEOD: '2015-05-01', PARCELAVERZEDO: '2025-02-28', VYMERA: '7.32' }] }

const left = { ...block('9', '10.40', '2015-05-01'), PLATNOSTDO: '2025-02-28' }

// Block 2 has no stored history. Valid since March 2025, it says nothing of June 2024, so the
// field's 7.32 counts; without a start its 13.43 is taken. In the last case block 9 begins only in
// 2025, so the 8.1 comes from the history of block 1.
test.each<[what: string, land_area: FieldInBook['land_area'], hectares: number, former?: (typeof left)[]]>([
  ['its block had then', block('1', '13.43', '2025-03-01'), 8.1],
  ['it had itself, if its block is younger', block('2', '13.43', '2025-03-01'), 7.32],
  ['its block has, if nobody knows since when', block('2', '13.43'), 13.43],
  ['it had itself, if it is on no block', undefined, 7.32],
  ['the block had that it has left since', block('1', '13.43', '2025-03-01'), 10.4, [left]],
  [
    'its block had before it was called otherwise',
    block('1', '13.43', '2025-03-01'),
    8.1,
    [{ ...left, PLATNOSTOD: '2025-01-01' }],
  ],
])('of a field books tell as the hectares of its block what %s', async (what, land_area, hectares, former_blocks) => {
  // The length of the description keeps the addresses apart, so a new case needs one of a
  // different length.
  const { userId } = await server.person(`${what.length}.kniha@farma.cz`)
  const land = { ...(land_area && { land_area }), ...(former_blocks && { former_blocks }) }
  const field = { _id: 'A', name: 'Lán', size: 10, can_update: true, parcel: measured, ...land }
  const told = asUser(userId, () => {
    const now = block('1', '13.43', '2025-03-01')
    // Ends the day before the present version begins, so the day asked falls into this one alone.
    const former = { ...block('1', '8.10', '2015-05-01'), PLATNOSTDO: '2025-02-28' }
    EagriLandAreas.insert({ land_area: now, land_area_hist: [former, now] })
    return areasOnDay([field]).getAreaByActivityDate(field, new Date('2024-06-01'))
  })
  expect(told).toBe(hectares)
})

// Asks for the field's own hectares, so its size of 6 must win over the block's 19.53, although
// the block was valid that day.
test('a part of a block that is to follow the registry from now on has not been all of the block', async () => {
  const { userId } = await server.person('dil@farma.cz')
  const land_area = block('3', '19.53', '2015-05-01')
  const field = { _id: 'A', name: 'Za humny', size: 6, can_update: true, land_area }
  const told = asUser(userId, () => {
    EagriLandAreas.insert({ land_area, land_area_hist: [land_area] })
    return areasOnDay([field]).getFieldAreaByActivityDate(field, new Date('2024-06-01'))
  })
  expect(told).toBe(6)
})
