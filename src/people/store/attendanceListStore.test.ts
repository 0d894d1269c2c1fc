/*
 * Checks that the attendance list never shows one person's records or pay under another's name.
 * The test holds each server call open and settles it by hand, so it can look at the store while a
 * load is still under way.
 */
import { expect, test, vi } from 'vitest'
import { act, stateOf } from '../../platform/browser.ts'
import { setRoad } from '../../platform/methods/method.ts'
import { freshStores } from '../../platform/testing/browser/freshStores.ts'
import attendanceList from './attendanceListStore.ts'

// Puts together just the parts of the browser platform that the store needs.
vi.mock('../../platform/browser.ts', async () => ({
  ...(await import('../../platform/forms/browser/latestAnswer.ts')),
  ...(await import('../../platform/store/browser/answers.ts')),
  ...(await import('../../platform/store/browser/fieldPaths.ts')),
  ...(await import('../../platform/store/browser/modules.ts')),
  ...(await import('../../platform/store/browser/store.ts')),
}))

const day = new Date(2026, 2, 2, 7)
const during = { valid_from: day, valid_to: day }
test("nobody is shown another's work, neither while his own loads nor when it fails", async () => {
  freshStores({ attendanceList })
  freshStores({ usersStore: { state: { hourlyPrices: [{ ...during, price: 200 }] } } })
  let answer: (records: unknown[]) => void = () => {}
  let refuse: (failure: Error) => void = () => {}
  const asked: unknown[] = []
  setRoad((_, [question]) => {
    asked.push(question)
    // Hands the promise's two ends to the test; a new call replaces them, so each must be settled
    // before the next load starts.
    return new Promise((resolve, reject) => ([answer, refuse] = [resolve, reject]))
  })
  const load = async (userId: string) => {
    await act('attendanceList/loadRecords', { userId, from: '2026-03-01', to: new Date('2026-03-31') })
    await act('attendanceList/decorateItems')
  }
  const pays = () => stateOf('attendanceList').items.map(({ pay }) => pay)

  const evas = load('eva')
  answer([{ from: day, to: day, duration: 95 }])
  await evas
  // 95 minutes at 200 an hour make 316.67, and the expected pay is 316, not 317.
  expect(pays()).toEqual([316])
  // A text and a `Date` both become whole local days, the last one up to its final millisecond.
  expect(asked).toEqual([{ userId: 'eva', from: new Date(2026, 2, 1), to: new Date(2026, 2, 31, 23, 59, 59, 999) }])

  const jans = load('jan')
  // Jan's answer is still open here: Eva's rows must go as soon as the person changes, not when
  // the load ends.
  expect(pays()).toEqual([])
  refuse(new Error('The server is away'))
  await jans
  expect(pays()).toEqual([])
  expect(stateOf('attendanceList')).toMatchObject({ loading: false, failure: { reason: 'The server is away' } })
})
