import { expect, test, vi } from 'vitest'
import type { Activity } from '../../data/activities.ts'
import askForSown from './sownEarlier.ts'

const asked = vi.hoisted((): unknown[] => [])
vi.mock('./sownCrop.ts', () => ({
  offerOfCrop: (work: Activity) => () => Promise.resolve(() => asked.push(work)),
}))
vi.mock('../../../platform/browser.ts', () => ({}))
vi.mock('../../../shell/offers.ts', () => ({ ClientStorage: { TIME_CACHE: { getItem: () => Promise.resolve(null) } } }))

test('a sowing that was corrected before it was sent is asked about once, as it is now', async () => {
  const [sown, corrected, other] = [{ _id: 'a' }, { _id: 'a', note: 'do sucha' }, { _id: 'b' }] as Activity[]
  await Promise.all([sown!, corrected!, other!].map(askForSown))
  expect(asked).toEqual([corrected, other])
})
