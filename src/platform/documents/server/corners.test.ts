/*
 * Checks on a test server that the outlines of one farm in a collection stay within 1,200,000
 * corners together. Both tests raise the count in CornersKept by hand instead of drawing that
 * much. Counts are kept by collection and farm, so each test has a company of its own and they
 * don't disturb each other.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { collection, collections, date, geometry, record, text } from '../../data.ts'
import { testServer } from '../../testing.ts'

const Meadows = collection(
  'Test.Meadows',
  record({
    _id: text().optional(),
    company_id: text(),
    archived: text().optional(),
    valid_to: date().optional(),
    name: text().optional(),
    land: geometry('LineString').optional(),
  }),
  { indexes: ['company_id'] },
)
const border = (corners: number) => ({
  type: 'LineString' as const,
  coordinates: Array.from({ length: corners }, (_, i) => [15 + i / 1e6, 49]),
})

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

test('the outlines of one farm have a common limit, and what is deleted makes room', () => {
  const company_id = 'full'
  const refused = expect.objectContaining({ reason: 'common.outline.tooManyTogether' }) as Error
  const old = Meadows.insert({ company_id, land: border(10_000) })
  // Two corners weigh the least of 50, so the farm is at 10,050.
  const simple = Meadows.insert({ company_id, land: border(2) })
  // as if it had drawn 118 more of them
  const kept = collections.get('CornersKept')!
  kept.update(`${Meadows.name}:${company_id}`, { $inc: { corners: 1_180_000 } })
  // 1,190,050 and 9,900 leave room for 50. Neither 60 more fit, nor the 150 by which the simple
  // outline would grow from 50 to 200.
  const last = Meadows.insert({ company_id, land: border(9900) })
  expect(() => Meadows.insert({ company_id, land: border(60) })).toThrow(refused)
  expect(() => Meadows.update(simple, { $set: { land: border(200) } })).toThrow(refused)
  Meadows.insert({ company_id: 'empty', land: border(60) })

  // a farm may have very many: none of them is looked at for a new one
  const find = vi.spyOn(Meadows, 'find')
  // Takes the last 50: exactly 1,200,000 is still allowed.
  Meadows.insert({ company_id, land: border(2) })
  expect(find).not.toHaveBeenCalled()
  find.mockRestore()

  // From 9,900 to 5,000 frees the 4,900 that the next insert fills.
  Meadows.update(last, { $set: { name: 'Za humny', land: border(5000) } })
  Meadows.insert({ company_id, land: border(4900) })
  Meadows.update(old, { $set: { archived: 'yes' } })
  Meadows.insert({ company_id, land: border(10_000) })
  expect(() => Meadows.update(old, { $set: { archived: null } })).toThrow(refused)
  Meadows.remove(last)
  Meadows.insert({ company_id, land: border(5000) })
  expect(() => Meadows.insert({ company_id, land: border(60) })).toThrow(refused)
})

test('land that has ended makes room, also when its last day has only passed since', () => {
  const company_id = 'old'
  const valid_to = new Date(2020, 0, 1)
  for (let year = 0; year < 3; year++) Meadows.insert({ company_id, valid_to, land: border(10_000) })
  Meadows.insert({ company_id, land: border(100) })
  const kept = collections.get('CornersKept')!
  expect(kept.findOne(`${Meadows.name}:${company_id}`)).toMatchObject({ corners: 100 })
  kept.update(`${Meadows.name}:${company_id}`, { $set: { corners: 1_200_000, day: '2020-01-01' } })
  // The count is full but of an earlier day, so it is added up anew: 100 stand, the ended land
  // weighs nothing, and this insert makes 200.
  Meadows.insert({ company_id, land: border(100) })
  expect(kept.findOne(`${Meadows.name}:${company_id}`)).toMatchObject({ corners: 200 })
})
