import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../../accounts/server/index.ts'
import { FieldCrops } from '../../../fields/data/fieldCrops.ts'
import { Fields } from '../../../fields/data/fields.ts'
import '../../../fields/server/index.ts'
import { asUser } from '../../../platform/server.ts'
import { testServer } from '../../../platform/testing.ts'
import '../index.ts'
import { samplePortal } from './samplePortal.ts'
import { writeBlock } from './writing.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

test('a field gets the declared crops of its own time alone', async () => {
  const { userId } = await server.person('jana@farma.cz')
  const portal = samplePortal(0)
  const account = { username: 'jana', key: 'klic', subjectId: '1000120022' }
  const [id = ''] = await portal.blockIds(account)
  const block = await portal.block(account, id)
  const crop = (name: string, from: string, to?: string) => ({
    id: name,
    crop: name,
    from: new Date(from),
    ...(to && { to: new Date(to) }),
  })
  const crops = [crop('past', '2023-01-01', '2023-12-31'), crop('present', '2024-01-01', '2024-12-31')]
  asUser(userId, () => {
    const land = { land_area: block.record, valid_from: new Date('2024-06-15') }
    const land_area_id = Fields.insert({ name: 'Spojené', size: 5, can_update: false, ...land })
    writeBlock({ ...block, crops: [...crops, crop('next', '2025-01-01')] })
    const grown = FieldCrops.find({ land_area_id }).map(({ crop_id }) => crop_id)
    expect(grown.sort()).toEqual(['next', 'present'])
  })
})
