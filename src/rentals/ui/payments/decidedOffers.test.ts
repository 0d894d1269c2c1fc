/*
 * Takes one list through a refusal, a reordering, a decision and a new offer; each step starts
 * from what the one before left.
 */
import { expect, test } from 'vitest'
import { nextTick, shallowRef } from 'vue'
import type { OfferedPayment } from '../../data/payments.ts'
import { useDecided } from './decidedOffers.ts'

const offer = (term_id: string, price: number) =>
  ({ term_id, period: '2026', doubt: 'raised', price }) as OfferedPayment

test('an offer is done only when the server says so, and until it has more to decide', async () => {
  const offers = shallowRef([offer('a', 100), offer('b', 200)])
  const list = useDecided(() => offers.value)
  const told = () => list.shown.map(each => `${each.price}${list.isDecided(each) ? ' done' : ''}`)
  const come = async (...now: OfferedPayment[]) => {
    offers.value = now
    await nextTick()
    return told()
  }
  await list.decide(offer('a', 100), () => Promise.resolve(false))
  expect(told()).toEqual(['100', '200'])
  // The key leaves out the price, so a at 120 takes the place of a at 100 although it now comes
  // last.
  expect(await come(offer('b', 200), offer('a', 120)), 'a colleague has changed it').toEqual(['120', '200'])
  await list.decide(offer('a', 120), () => Promise.resolve(true))
  expect(await come(offer('b', 200))).toEqual(['120 done', '200'])
  // b has gone undecided and drops out, a is offered again and loses its mark, and c joins at the
  // end.
  expect(await come(offer('a', 300), offer('c', 1))).toEqual(['300', '1'])
})
