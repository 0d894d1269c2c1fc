import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { collection, collections, geometry, record, text } from '../../data.ts'
import { testServer } from '../../testing.ts'

const Meadows = collection(
  'Test.Meadows',
  record({
    _id: text().optional(),
    company_id: text(),
    archived: text().optional(),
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
  const simple = Meadows.insert({ company_id, land: border(2) })
  // as if it had drawn 118 more of them
  collections.get('CornersKept')!.update(`${Meadows.name}:${company_id}`, { $inc: { corners: 1_180_000 } })
  const last = Meadows.insert({ company_id, land: border(9900) })
  expect(() => Meadows.insert({ company_id, land: border(60) })).toThrow(refused)
  expect(() => Meadows.update(simple, { $set: { land: border(200) } })).toThrow(refused)
  Meadows.insert({ company_id: 'empty', land: border(60) })

  // a farm may have very many: none of them is looked at for a new one
  const find = vi.spyOn(Meadows, 'find')
  Meadows.insert({ company_id, land: border(2) })
  expect(find).not.toHaveBeenCalled()
  find.mockRestore()

  Meadows.update(last, { $set: { name: 'Za humny', land: border(5000) } })
  Meadows.insert({ company_id, land: border(4900) })
  Meadows.update(old, { $set: { archived: 'yes' } })
  Meadows.insert({ company_id, land: border(10_000) })
  expect(() => Meadows.update(old, { $set: { archived: null } })).toThrow(refused)
  Meadows.remove(last)
  Meadows.insert({ company_id, land: border(5000) })
  expect(() => Meadows.insert({ company_id, land: border(60) })).toThrow(refused)
})
