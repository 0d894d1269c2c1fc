/*
 * Checks in which order, and how often, earlier sowings are asked about, with the offer replaced
 * by one that only notes the work. The module under test keeps its queue and its newest works
 * between tests, so each test uses ids of its own.
 */
import { expect, test, vi } from 'vitest'
import type { Activity } from '../../data/activities.ts'
import askForSown from './sownEarlier.ts'

const asked = vi.hoisted((): unknown[] => [])
/** Set by a test in which nobody answers at once. */
const dialog = vi.hoisted((): { close?: (answered: unknown) => void; isLeftOpen?: boolean } => ({}))
vi.mock('./sownCrop.ts', () => ({
  // Unless a test leaves the dialog open, the question counts as answered at once.
  offerOfCrop: (work: Activity) => () =>
    Promise.resolve(() => {
      asked.push(work)
      return dialog.isLeftOpen && new Promise(closed => (dialog.close = closed))
    }),
}))
vi.mock('../../../platform/browser.ts', () => ({}))
vi.mock('../../../shell/offers.ts', () => ({ ClientStorage: { TIME_CACHE: { getItem: () => Promise.resolve(null) } } }))

test('a sowing that was corrected before it was sent is asked about once, as it is now', async () => {
  const [sown, corrected, other] = [{ _id: 'a' }, { _id: 'a', note: 'do sucha' }, { _id: 'b' }] as Activity[]
  // All three are registered before the first question runs, so the outdated version of `a` is
  // passed over.
  await Promise.all([sown!, corrected!, other!].map(askForSown))
  expect(asked).toEqual([corrected, other])
})

test('the next sowing is asked about only once the crop of the one before is recorded, or is not to be', async () => {
  asked.length = 0
  dialog.isLeftOpen = true
  const [wheat, peas] = [{ _id: 'c' }, { _id: 'd' }] as Activity[]
  const ended = Promise.all([wheat!, peas!].map(askForSown))
  await vi.waitFor(() => expect(asked).toEqual([wheat]))
  // Only this lets the queue move on to the peas.
  dialog.close!(undefined)
  await vi.waitFor(() => expect(asked).toEqual([wheat, peas]))
  dialog.close!(undefined)
  await ended
})
