// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { addToLease } from '../cadastre/store/leases.ts'
import { PORTION } from '../crops/data/cropPlan.ts'
import cropsStore from '../crops/store/cropsStore.ts'
import { act, revocable } from '../platform/browser.ts'
import { Failure } from '../platform/data.ts'
import { begunWork } from '../platform/link/browser/revocable.ts'
import { setRoad } from '../platform/methods/method.ts'
import { freshStores } from '../platform/testing/browser/freshStores.ts'

freshStores({ cropsStore })

/**
 * One crop more than PORTION, with ids from '0' up to PORTION itself: a removal that fitted into a
 * single portion would have no second call to hold back.
 */
const ticked = Array.from({ length: PORTION + 1 }, (_, i) => ({
  year: 2026,
  landArea: { _id: `${i}` },
  fieldCrop: { _id: `${i}`, land_area_id: `${i}` },
}))

test.each<[string, () => Promise<unknown>, answer: unknown]>([
  ['parcels go to a lease', () => addToLease('a', [{ plat_code: '12' } as never]), { _id: 'a', plats: [] }],
  [
    'many crops are removed',
    () => act('cropsStore/removeItems', { items: ticked as never }),
    Array.from({ length: PORTION }, () => null),
  ],
])('when it is called off that %s, nothing of it sets out any more', async (_, start, answer) => {
  const sent: string[] = []
  // Every call passes here. One that comes after the revoke throws before its name is noted, so
  // `sent` holds only what really set out.
  setRoad(async ({ name }) => {
    if (begunWork()?.isRevoked) throw new Failure('link.cancelled')
    sent.push(name)
    return answer
  })
  const [work, revoke] = revocable(start)
  // Called in the same turn as the start, while the first call still waits for its answer.
  revoke()
  await expect(work).rejects.toMatchObject({ error: 'link.cancelled' })
  expect(sent).toHaveLength(1)
})
