/*
 * Pins down in tables which store the diesel of a work is proposed from: by the tanks and what is
 * known of the machine, by its former works, and by whether it had been filled up by hand near the
 * day of such a work. A station has the id `-1`. Among the results `undefined` means not known
 * yet, `null` that no former store counts, and an empty text that somebody has to choose.
 */
import { expect, test } from 'vitest'
import { lastFuelStore, nextFuelStore, usualFuelStore } from './fuelStores.ts'

const [day, station] = [new Date(), '-1']

test.each([
  ['a work without a machine, of the only tank', ['tank'], undefined, 'tank'],
  ['a work without a machine, of two tanks', ['tank', 'other'], undefined, ''],
  ['a machine that was filled up by hand', ['tank'], { filledUp: day, last: 'tank' }, station],
  ['a machine, as the last time', ['tank', 'other'], { filledUp: null, last: 'other' }, 'other'],
  ['a machine that fills up at a station', ['tank'], { filledUp: null, last: station }, station],
  ['a machine whose tank has gone', ['tank'], { filledUp: null, last: 'gone' }, 'tank'],
  ['a machine at its first work', ['tank'], { filledUp: null, last: null }, 'tank'],
  ['a machine that nothing is known of yet', ['tank'], { filledUp: null, last: undefined }, undefined],
  ['one that may have been filled up', ['tank'], { filledUp: undefined, last: null }, undefined],
])('where the diesel of %s comes from', (_, tanks, machine, store) => {
  expect(usualFuelStore(tanks, machine)).toBe(store)
})

const chosen = (store_item_id: string) => ({ fuel: { consumed: 5, store_item_id } })
/**
 * Marks a store that was proposed and not chosen.
 */
const filledIn = (store: string) => ({ fuel: { ...chosen(store).fuel, store_filled_in: true } })
// A chosen store wins over a proposed one that stands before it. Where all are proposed, the first
// in the list counts.
test.each([
  ['nothing has burnt any', [{}, { fuel: {} }], null],
  ['its tank', [{ fuel: {} }, { fuel: { consumed: 5, store_item_id: 'tank' } }], 'tank'],
  ['a station has measured it', [{ fuel: { consumed: 5 }, refueling_id: 'a' }], station],
  ['nobody said where from', [{ fuel: { consumed: 5 } }], null],
  ['a phone has proposed the tank that knew nothing of its station', [filledIn('tank'), chosen(station)], station],
  ['nobody has ever chosen', [filledIn('other'), filledIn('tank'), { fuel: { consumed: 5 } }], 'other'],
])('the last diesel, where %s', (_, works, store) => {
  expect(lastFuelStore(works)).toBe(store)
})

const work = (store_item_id: string, day: string, more = {}) => ({
  fuel: { consumed: 5, store_item_id },
  from_date: new Date(day),
  ...more,
})
test.each([
  ['had been filled up by hand', [work(station, '2026-04-02'), work('tank', '2026-03-01')], 'tank'],
  ['has known nothing else', [work(station, '2026-04-02')], null],
  ['goes to a station', [work(station, '2026-06-02'), work('tank', '2026-03-01')], station],
  ['was measured at a station', [work(station, '2026-04-02', { refueling_id: 'a' })], station],
])('the next diesel of a machine that %s', async (_, works, store) => {
  // Days before May count as filled up by hand. So the station of 2 April is passed over for the
  // tank, that of 2 June stays, and one with a `refueling_id` stays even in April.
  const filledNear = (day: Date) => Promise.resolve(day < new Date('2026-05-01') || undefined)
  expect(await nextFuelStore(works, filledNear)).toBe(store)
})
