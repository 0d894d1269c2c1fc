/*
 * Checks through the server's own methods that the amount on a card stays equal to the sum of its
 * live moves, whatever is booked, corrected, merged, transferred or deleted. A random test keeps a
 * plain model beside the server and compares the two; the others fix single rules with worked
 * numbers, such as counts of the stock, prices, refusals and corrected transfers. The last ones
 * watch the stock between the portions of long work, to see that others get their turn. One server
 * and one signed-in client serve the whole run, so data of earlier tests stays, and a test has to
 * look for its own cards by id or by store.
 */
import * as fc from 'fast-check'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { Users } from '../../accounts/data/users.ts'
import '../../accounts/server/index.ts'
import { endOfDay } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { asUser, startJobs, stopJobs, transact } from '../../platform/server.ts'
import { type Client, testServer, turnsDuring } from '../../platform/testing.ts'
import { type ItemMove, ItemMoves } from '../data/itemMoves.ts'
import type { ItemMovesFound } from '../data/itemMovesApi.ts'
import { type StoreItem, StoreItems } from '../data/storeItems.ts'
import type { Contents, StoreItemStats } from '../data/storeItemsApi.ts'
import { storesExport } from '../data/storesExport.ts'
import './index.ts'
import { post } from './ledger.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
})
afterAll(() => server.close())

const theme = { color: '#FFFFFF', dark: false }
const addStore = (name: string, by = jana) => by.call<string>('Orvana_Stores_SubmitStore', { name, theme })
/**
 * The fields in more win over the defaults. With an _id among them the same call saves an existing
 * card instead of making one, which the refusals of another unit or type rely on.
 */
const addCard = (store_id: string, more: object = {}, by = jana) =>
  by.call<string>('Orvana_StoreItems_SubmitStoreItem', {
    store_id,
    name: 'Močovina',
    type: 'feeds',
    unit: 't',
    ...more,
  })
const move = (store_item_id: string, direction: number, amount: number, more: object = {}) =>
  jana.call<string>('Orvana_ItemMoves_SubmitItemMove', { store_item_id, direction, amount, ...more })
const cards = (by = jana) => by.call<StoreItem[]>('Orvana_StoreItems_GetStoreItems', {})
/**
 * The answer is keyed by card id and has no entry for a card without moves in the asked time,
 * hence the fallbacks to 0 where it is read.
 */
const stats = (asked: object = {}) => jana.call<Record<string, StoreItemStats>>('Orvana_StoreItems_GetStats', asked)
const movesOf = (store_item_id: string) => jana.call<ItemMove[]>('Orvana_ItemMoves_GetItemMoves', { store_item_id })
/**
 * Gives undefined, not 0, for a card that is no longer listed, so an expected 0 also proves that
 * the card is still there.
 */
const left = async (id: string) => (await cards()).find(card => card._id === id)?.current_amount

const steps = [
  'receive',
  'issue',
  'edit',
  'repoint',
  'delete',
  'merge',
  'transfer',
  'move card',
  'delete card',
] as const

test('after any order of changes each card holds the sum of its live moves', async () => {
  // The two naturals are no ids but are taken modulo whatever cards and moves exist when the step
  // runs, so a shrunk sequence still makes sense. The last number is in thousandths: 1 to
  // 9,999,999 become 0.001 to 9999.999.
  const step = fc.tuple(fc.constantFrom(...steps), fc.nat(), fc.nat(), fc.integer({ min: 1, max: 9_999_999 }))
  await fc.assert(
    fc.asyncProperty(fc.array(step, { minLength: 10, maxLength: 40 }), async sequence => {
      // The property runs many times on the same server. Without clearing the stores, cards of
      // former runs and tests would turn up in the final list, which has to match the model
      // exactly.
      const former = await jana.call<{ _id: string }[]>('Orvana_Stores_GetStores', {})
      for (const { _id } of former) await jana.call('Orvana_Stores_DeleteStore', { _id })
      const stores = [await addStore('Jih'), await addStore('Sever')]
      /** What each card should hold, and the moves that can still be changed. */
      const expected = new Map<string, { store: string; amount: number }>()
      const moves = new Map<string, { card: string; amount: number }>()
      const add = async (store: string) => expected.set(await addCard(store), { store, amount: 0 })
      // Two cards in the first store and one in the second: merging needs a pair within one store,
      // a transfer needs a pair across both.
      for (const store of [...stores, stores[0]!]) await add(store)
      // Seven out of three cards gives index 1. On an empty list n % 0 is NaN, which finds
      // nothing, and the callers turn that undefined into an empty pair.
      const pick = <T>(of: Iterable<T>, n: number): T | undefined => {
        const all = [...of]
        return all[n % all.length]
      }

      for (const [what, a, b, number] of sequence) {
        const amount = number / 1000
        const [card, found] = pick(expected, a) ?? []
        const [other, theirs] = pick(expected, b) ?? []
        const [id, booked] = pick(moves, b) ?? []
        // The cards never run out, since a merge needs two different ones and a deletion more than
        // two. The check is there to narrow the types for the lines below.
        if (!card || !found || !other || !theirs) break
        // Serves both edit and repoint. The direction is sent from the old sign and the amount
        // without one: an issue of -2 edited to 3.5 arrives here as -3.5 and is sent as direction
        // -1, amount 3.5. The model takes the old amount off the old card and puts the new one on
        // the target, which also comes out right when both are the same card. It changes only
        // after the server has accepted.
        const change = async (to: string, now: number) => {
          if (!id || !booked) return
          const values = { _id: id, store_item_id: to, direction: Math.sign(booked.amount), amount: Math.abs(now) }
          await jana.call('Orvana_ItemMoves_SubmitItemMove', values)
          expected.get(booked.card)!.amount -= booked.amount
          expected.get(to)!.amount += now
          moves.set(id, { card: to, amount: now })
        }
        if (what === 'receive' || what === 'issue') {
          const signed = what === 'receive' ? amount : -amount
          // Days stay within 1 to 28, so that no month overflows into the next: a = 30 and b = 13
          // give 3 February 2025. The spread over 24 months fills many monthly sums.
          const date = new Date(2024, b % 24, 1 + (a % 28), 12)
          moves.set(await move(card, Math.sign(signed), amount, { date }), { card, amount: signed })
          found.amount += signed
        } else if (what === 'edit' && booked) await change(booked.card, Math.sign(booked.amount) * amount)
        else if (what === 'repoint' && booked) await change(card, booked.amount)
        else if (what === 'delete' && id && booked) {
          await jana.call('Orvana_ItemMoves_DeleteItemMove', { _id: id })
          expected.get(booked.card)!.amount -= booked.amount
          moves.delete(id)
        } else if (what === 'merge' && card !== other && found.store === theirs.store) {
          await jana.call('Orvana_StoreItems_MergeStoreItems', { sourceItem: card, destinationItem: other })
          theirs.amount += found.amount
          expected.delete(card)
          // The moves live on under the other card. Left with the old id, a later edit would look
          // for a card that the model has dropped.
          for (const each of moves.values()) if (each.card === card) each.card = other
        } else if (what === 'transfer' && found.store !== theirs.store) {
          await jana.call('Orvana_StoreItems_TransferStoreItem', {
            source_store_item_id: card,
            destination_store_id: theirs.store,
            destination_store_item_id: other,
            amount,
          })
          // The two halves of the transfer change the sums here but are not put among the moves,
          // so no later step edits or deletes one half by itself.
          found.amount -= amount
          theirs.amount += amount
        } else if (what === 'move card') {
          // The whole card changes its store and keeps its id, so the model needs neither a new
          // entry nor a change of amount.
          const store = stores.find(each => each !== found.store)!
          const asked = { complete_transfer: true, source_store_item_id: card, destination_store_id: store }
          await jana.call('Orvana_StoreItems_TransferStoreItem', asked)
          found.store = store
        } else if (what === 'delete card' && expected.size > 2) {
          await jana.call('Orvana_StoreItems_DeleteStoreItem', { _id: card })
          expected.delete(card)
          // The moves go with their card. A later step could otherwise pick one of them and ask
          // the model for a card that it no longer has.
          for (const [each, { card: on }] of moves) if (on === card) moves.delete(each)
        }
      }

      // A day in mid-month can't be answered from whole monthly sums alone, so it tests how they
      // are joined with the moves of a month begun. A sequence of 30 steps asks for 15 July 2024.
      const day = new Date(2024, sequence.length % 24, 15)
      const [shown, sums, then] = [await cards(), await stats(), await stats({ date_to: day })]
      expect(shown.map(card => card._id).toSorted()).toEqual([...expected.keys()].toSorted())
      for (const { _id, store_id, current_amount } of shown) {
        const { store, amount } = expected.get(_id)!
        // The model adds plain floats and is rounded once, while the ledger rounds at each entry;
        // at six decimals both must agree. A tiny negative rest may round to -0, which toEqual
        // holds to be different from 0.
        const sum = round(amount, 6) + 0 // a zero without a sign
        expect([store_id, current_amount, sums[_id]?.amount ?? 0]).toEqual([store, sum, sum])
        // The model keeps no dates, so the past stock is checked against the server's own list of
        // moves, added up here without any monthly sum.
        const earlier = (await movesOf(_id)).filter(({ date }) => date <= endOfDay(day))
        const held = earlier.reduce((all, { direction, amount }) => all + direction * amount, 0)
        expect(then[_id]?.amount ?? 0).toBeCloseTo(held, 6)
      }
    }),
    { numRuns: 30 },
  )
})

test('a day gone by shows what there was at its end, and what it had cost', async () => {
  const card = await addCard(await addStore('Hnojiva'))
  const on = (day: string) => new Date(`${day}T10:00:00`)
  // Purchases count negative: 10 × 2.5 gives -25, and the sale of 4 × 3 brings 12 back, so the
  // price on 20 May is -13 and the amount 6.
  await move(card, 1, 10, { type: 'buy', unit_price: 2.5, date: on('2024-03-01') })
  await move(card, -1, 4, { type: 'sell', unit_price: 3, date: on('2024-05-20') })
  await move(card, 1, 1, { type: 'buy', unit_price: 0.125, date: on('2024-06-01') })
  await move(card, 1, 7, { date: on('2024-06-02') })
  const until = async (date_to?: Date) => (await stats({ ...(date_to && { date_to }), _id: card }))[card]
  // Before the first move there is no entry at all, rather than one with zeros.
  expect(await until(on('2024-02-29'))).toBeUndefined()
  // the day is picked as 00:00 UTC, and counts whole
  expect(await until(new Date('2024-05-20T00:00:00Z'))).toMatchObject({
    amount: 6,
    price: -13,
    minDate: on('2024-03-01'),
    maxDate: on('2024-05-20'),
    lastItemMove: { date: on('2024-05-20'), total_amount: -4 },
  })
  // One piece at 0.125 is rounded to two decimals before it is added and enters as -0.12, which
  // takes -13 to -13.12. The 7 received a day later have no unit price and change the amount
  // alone.
  expect(await until(on('2024-06-01'))).toMatchObject({ amount: 7, price: -13.12 })
  expect(await until()).toMatchObject({ amount: 14, price: -13.12 })
  // a slip of the pen, which is in no stock yet
  await move(card, 1, 7, { date: on('2062-06-02') })
  // The ledger looks at no date when it sums, so the card itself now carries 21. The contents
  // leave out what lies in the future and stay at 14.
  const { left } = await jana.call<Contents>('Orvana_StoreItems_GetContents', { _id: card })
  expect(left).toEqual([{ name: 'Močovina', amount: 14, unit: 't' }])
})

test('a saved card keeps its stock, an emptied field is emptied, and what the screen shows beside it goes', async () => {
  const store = await addStore('Sklad')
  const card = await addCard(store, { note: 'u vrat' })
  await move(card, 1, 5)
  const [held] = (await cards()).filter(each => each._id === card)
  // Sends back what a form might hold: an old sum, another user's id and joined data. The ledger's
  // hook puts the stored sums back before an update, so the 99 can't replace the 5.
  const shown = {
    ...held,
    note: '',
    current_amount: 99,
    user_id: 'somebody',
    stats: { amount: 1 },
    store: { name: 'x' },
  }
  await jana.call('Orvana_StoreItems_SubmitStoreItem', shown)
  const after = (await cards()).find(each => each._id === card)!
  expect(after).toMatchObject({ current_amount: 5, user_id: jana.userId })
  expect(after.note).toBeUndefined()
  expect(after).not.toHaveProperty('stats')
})

test('who saves what a colleague has changed meanwhile is told, and wins once he has seen it', async () => {
  const card = await addCard(await addStore('Společný'), { note: 'u vrat' })
  // Only the named fields are sent; the others keep their values, unlike a field sent as an empty
  // string.
  const save = (more: object) => jana.call('Orvana_StoreItems_SubmitStoreItem', { _id: card, ...more })
  await save({ note: 'vzadu', before: { note: 'u vrat' } })
  // The comparison goes field by field: the note has changed since, but the name still matches its
  // before, so this save passes.
  await save({ name: 'Močovina 46', before: { name: 'Močovina' } })
  const late = save({ note: 'nahoře', before: { note: 'u vrat' } })
  await expect(late).rejects.toMatchObject({ error: 'common.changedMeanwhile', details: { fields: ['note'] } })
  // Without a before nothing is compared, and the save overwrites the colleague's note.
  await save({ note: 'nahoře' })
  expect((await cards()).find(each => each._id === card)).toMatchObject({ note: 'nahoře', name: 'Močovina 46' })
})

test('a card’s moves come by pages in any order, with the sums of all that the filters leave', async () => {
  const card = await addCard(await addStore('Po stránkách'))
  const day = (date: number) => ({ date: new Date(2024, 4, date, 12) })
  // Booked in the order of 1, 3 and 2 May, so that the order of booking can't pass for the order
  // by date.
  await move(card, 1, 10, { type: 'buy', unit_price: 500, ...day(1) })
  await move(card, -1, 4, { type: 'sell', unit_price: 600, ...day(3) })
  await move(card, -1, 1, { type: 'use', note: 'na zkoušku', ...day(2) })
  const page = async (more: object) => {
    const asked = { store_item_id: card, itemsPerPage: 2, ...more }
    const { itemMoves, ...sums } = await jana.call<ItemMovesFound>('Orvana_ItemMoves_GetItemMovesPage', asked)
    // The amounts come from the page alone, the count and both sums from everything the filters
    // leave. Page 2 therefore shows just the 10 beside 3 moves, an amount of 5 and a price of
    // -5000 + 2400 = -2600.
    return [itemMoves.map(({ direction, amount }) => direction * amount), sums.totalItems, sums.amount, sums.price]
  }
  expect(await page({})).toEqual([[-4, -1], 3, 5, -2600])
  expect(await page({ page: 2 })).toEqual([[10], 3, 5, -2600])
  expect(await page({ sortBy: ['price'], sortDesc: [true] })).toEqual([[-4, -1], 3, 5, -2600])
  expect(await page({ sortBy: ['typeText'], sortDesc: [false] })).toEqual([[10, -4], 3, 5, -2600])
  // From 2 May on the purchase falls away: -4 and -1 make -5, and only the 2400 of the sale
  // remain.
  expect(await page({ filters: { dateFrom: day(2).date } })).toEqual([[-4, -1], 2, -5, 2400])
  const karel = await server.person('cizi@statek.cz')
  // A person of another farm gets an empty page with zero sums, not an error.
  const foreign = { store_item_id: card }
  expect(await karel.call('Orvana_ItemMoves_GetItemMovesPage', foreign)).toMatchObject({ itemMoves: [], amount: 0 })
})

test('what can’t be booked is refused with a sentence, and nothing is booked', async () => {
  const [store, second] = [await addStore('Jeden'), await addStore('Druhý')]
  const [card, inKilograms, gone] = [await addCard(store), await addCard(store, { unit: 'kg' }), await addCard(store)]
  const id = await move(card, 1, 5)
  await jana.call('Orvana_StoreItems_DeleteStoreItem', { _id: gone })
  const karel = await server.person('karel@statek.cz')
  const foreign = await addCard(await addStore('Cizí', karel), {}, karel)
  // Valid as it stands, so that a refusal can only come from the field that a case puts over it.
  const transfer = (more: object) =>
    jana.call('Orvana_StoreItems_TransferStoreItem', {
      source_store_item_id: card,
      destination_store_id: second,
      amount: 1,
      ...more,
    })
  const merge = (sourceItem: string, destinationItem: string) =>
    jana.call('Orvana_StoreItems_MergeStoreItems', { sourceItem, destinationItem })
  // Functions and not promises, so that an attempt starts only when its turn comes and its
  // rejection is awaited at once.
  const refused: [() => Promise<unknown>, string][] = [
    [() => move(card, 1, 0), 'stores.refusals.amount'],
    [() => move(card, 1, -3), 'stores.refusals.amount'],
    [() => move(gone, 1, 3), 'stores.refusals.noCard'],
    [() => move(foreign, 1, 3), 'stores.refusals.noCard'],
    [() => move(card, 1, 3, { supplier_id: 'somebody' }), 'common.notFound'],
    [() => move(card, 1, 3, { _id: 'gone' }), 'common.notFound'],
    [() => addCard(store, { _id: card, unit: 'kg' }), 'stores.refusals.unitStays'],
    [() => addCard(store, { _id: card, type: 'other' }), 'stores.refusals.typeStays'],
    [() => merge(card, inKilograms), 'stores.refusals.otherUnit'],
    [() => merge(card, card), 'stores.refusals.sameCard'],
    [() => merge(card, foreign), 'stores.refusals.noCard'],
    [() => transfer({ amount: -1 }), 'stores.refusals.amount'],
    [() => transfer({ destination_store_id: store }), 'stores.refusals.sameStore'],
    [() => transfer({ destination_store_item_id: inKilograms }), 'stores.refusals.otherProduct'],
    [
      () => jana.call('Orvana_ItemMoves_SubmitItemMove', { _id: id, store_item_id: inKilograms }),
      'stores.refusals.otherUnit',
    ],
  ]
  // a barcode read into the field of the amount
  await expect(move(card, 1, 8594001234567890)).rejects.toMatchObject({ error: 501 })
  for (const [attempt, reason] of refused) await expect(attempt()).rejects.toMatchObject({ reason })
  await expect(
    karel.call('Orvana_ItemMoves_SubmitItemMove', { _id: id, store_item_id: foreign, direction: 1, amount: 9 }),
  ).rejects.toMatchObject({ error: 404 })
  // The 5 of the one good move is what has to remain. A refusal that came after part of the work
  // was written would show here or in the number of moves.
  expect(await left(card)).toBe(5)
  expect(await movesOf(card)).toHaveLength(1)
  expect(await cards(karel)).toMatchObject([{ _id: foreign, current_amount: 0 }])
})

test('a merged card’s rules go over, and a new card takes a transferred amount', async () => {
  const [store, second] = [await addStore('Zdroj'), await addStore('Cíl')]
  const [card, doubled] = [await addCard(store), await addCard(store)]
  await move(doubled, 1, 5)
  // A date ahead keeps the rule from being due while the test runs.
  const tomorrow = new Date(Date.now() + 86_400_000)
  await jana.call('Orvana_StoreScheduledMoveRules_SubmitStoreScheduledMoveRule', {
    store_id: store,
    store_item_id: doubled,
    direction: -1,
    amount: 1,
    date: tomorrow,
    repeat_type: 'weekly',
  })
  await jana.call('Orvana_StoreItems_MergeStoreItems', { sourceItem: doubled, destinationItem: card })
  const rules = () => jana.call<object[]>('Orvana_StoreScheduledMoveRules_GetStoreScheduledMoveRules', {})
  expect(await rules()).toMatchObject([{ store_item_id: card }])
  // somebody was booking on it meanwhile
  await move(doubled, 1, 1)

  // No destination card is named, so the server makes one in the second store and copies name and
  // unit from the source.
  const transfer = { source_store_item_id: card, destination_store_id: second, amount: 2, note: 'na jaro' }
  await jana.call('Orvana_StoreItems_TransferStoreItem', transfer)
  const [made] = await jana.call<StoreItem[]>('Orvana_StoreItems_GetStoreItems', { store_id: second })
  expect(made).toMatchObject({ name: 'Močovina', unit: 't', current_amount: 2 })
  // 5 came with the merge, 1 was booked on the merged card's old id and still landed here, and 2
  // went away.
  expect(await left(card)).toBe(4)
  expect(await movesOf(made!._id)).toMatchObject([{ type: 'transfer_in', direction: 1, note: 'na jaro' }])
  await jana.call('Orvana_StoreItems_DeleteStoreItem', { _id: card })
  // The list covers the whole farm, so this also relies on no other test leaving a rule behind.
  expect(await rules()).toEqual([])
})

test('a slip in a transfer is corrected in both stores, what was weighed anew in one alone', async () => {
  const [store, second] = [await addStore('Odkud'), await addStore('Kam')]
  const card = await addCard(store, { opening_amount: 100 })
  const transfer = { source_store_item_id: card, destination_store_id: second, amount: 50 }
  await jana.call('Orvana_StoreItems_TransferStoreItem', transfer)
  const [made] = await jana.call<StoreItem[]>('Orvana_StoreItems_GetStoreItems', { store_id: second })
  // Finds the transfer's half on the given card and corrects it, with or without its counterpart,
  // then gives what is left in both stores.
  const correct = async (on: string, amount: number, both_halves: boolean) => {
    const { _id } = (await movesOf(on)).find(({ type }) => type?.startsWith('transfer'))!
    await jana.call('Orvana_ItemMoves_SubmitItemMove', { _id, amount, both_halves })
    return [await left(card), await left(made!._id)]
  }
  // Of the opening 100 the corrected transfer takes 5, leaving 95 and 5. The second correction
  // touches the receiving half alone, so 95 stays beside 4.9.
  expect(await correct(card, 5, true)).toEqual([95, 5])
  expect(await correct(made!._id, 4.9, false)).toEqual([95, 4.9])

  // who opened the form before that doesn't know of it
  const { _id } = (await movesOf(card)).find(({ type }) => type === 'transfer_out')!
  // The sending half still has the 5 that the form knew, but its counterpart is at 4.9. As both
  // are to be written, the difference in the other half is enough for a refusal.
  const typed = { _id, amount: 6, before: { amount: 5 }, both_halves: true }
  await expect(jana.call('Orvana_ItemMoves_SubmitItemMove', typed)).rejects.toMatchObject({
    error: 'common.changedMeanwhile',
    details: { now: { amount: 4.9 } },
  })
  expect([await left(card), await left(made!._id)]).toEqual([95, 4.9])
})

test('what was counted on a day holds for it, whatever is typed later for days before', async () => {
  const on = (day: number) => new Date(2024, 9, day, 10)
  // The count of 12 on the 5th already contains what happened earlier, so the 5 bought on the 1st
  // and the 2 used on the 4th add nothing. The 1 used at the very moment of the count comes after
  // it, which leaves 11.
  const card = await addCard(await addStore('Sčítaný'), { opening_amount: 12, opening_date: on(5) })
  const bought = await move(card, 1, 5, { type: 'buy', unit_price: 100, date: on(1) })
  const used = await move(card, -1, 2, { type: 'use', date: on(4) })
  await move(card, -1, 1, { type: 'use', date: on(5) })
  expect(await left(card)).toBe(11)
  const page = { store_item_id: card, itemsPerPage: 10 }
  const shown = await jana.call<ItemMovesFound>('Orvana_ItemMoves_GetItemMovesPage', page)
  // A move before the count loses only its amount: it is still listed, and its cost of 5 × 100
  // still stands in the price.
  expect([shown.totalItems, shown.amount, shown.price]).toEqual([4, 11, -500])
  expect(storesExport([{ _id: 's', name: '' }], exported(await movesOf(card)))).toContain('export.sum";"11"')

  const [opening] = (await movesOf(card)).filter(({ amount }) => amount === 12)
  const correct = (_id: string, more: object) => jana.call('Orvana_ItemMoves_SubmitItemMove', { _id, ...more })
  // The steps build on one another, so their order matters. With the purchase at 6 and dated the
  // 6th, 12 - 1 + 6 = 17. With the count on the 3rd, the 2 used on the 4th count again: 12 - 2 - 1
  // = 9. With it on the 1st, the purchase on the 2nd does too: 12 + 6 - 2 - 1 = 15.
  const steps: [() => Promise<unknown>, number][] = [
    [() => correct(bought, { amount: 6 }), 11],
    [() => correct(bought, { date: on(6) }), 17],
    [() => correct(bought, { date: on(2) }), 11],
    [() => correct(opening!._id, { date: on(3) }), 9],
    [() => correct(opening!._id, { date: on(1) }), 15],
    [() => correct(opening!._id, { date: on(5) }), 11],
    [() => jana.call('Orvana_ItemMoves_DeleteItemMove', { _id: used }), 11],
    [() => correct(opening!._id, { amount: 10 }), 9],
  ]
  for (const [step, tonnes] of steps) {
    await step()
    expect(await left(card)).toBe(tonnes)
    // The card's stored sum and the statistics have to follow the same corrections, or the two
    // would drift apart.
    expect((await stats())[card]?.amount).toBe(tonnes)
  }

  // the other store was never counted
  const second = await addStore('Nesčítaný')
  const transfer = { source_store_item_id: card, destination_store_id: second, amount: 3, activity_from_date: on(2) }
  await jana.call('Orvana_StoreItems_TransferStoreItem', transfer)
  const [made] = await jana.call<StoreItem[]>('Orvana_StoreItems_GetStoreItems', { store_id: second })
  // Dated the 2nd, the transfer lies before the source's count and takes nothing from its 9, yet
  // the new card gains the full 3.
  expect([await left(card), made!.current_amount]).toEqual([9, 3])
})
// A count holds back only moves of the card on which it was made. The first case holds 50 + 100 +
// 7 = 157, the second 50 + 101 = 151, although the purchase on the 7th is earlier than the other
// card's count on the 10th.
test.each<[string, { opening_amount?: number; opening_date?: Date }, number, number]>([
  ['of a card that was counted earlier', { opening_amount: 100, opening_date: new Date(2024, 9, 5, 10) }, 7, 157],
  ['of a card that nobody has counted', {}, 101, 151],
])('a merged card holds what both held, whatever date is corrected later: %s', async (_, opening, amount, both) => {
  const on = (day: number) => new Date(2024, 9, day, 10)
  const store = await addStore('Sloučený')
  const [into, from] = [
    await addCard(store, { opening_amount: 50, opening_date: on(10) }),
    await addCard(store, opening),
  ]
  // Read before the merge, while the count is the only move on this card.
  const [count] = await movesOf(into)
  const bought = await move(from, 1, amount, { date: on(7) })
  await jana.call('Orvana_StoreItems_MergeStoreItems', { sourceItem: from, destinationItem: into })
  const correct = (_id: string, date: Date) => jana.call('Orvana_ItemMoves_SubmitItemMove', { _id, date })
  // The count goes before and back after the purchase, then the purchase goes before and after the
  // count. Neither may start or stop holding back the other.
  for (const [id, day] of [
    [count!._id, 4],
    [count!._id, 10],
    [bought, 6],
    [bought, 12],
  ] as const) {
    await correct(id, on(day))
    expect(await left(into)).toBe(both)
  }
})

test('a count ends with the amount that was counted, and comes back with it', async () => {
  const on = (day: number) => new Date(2024, 9, day, 10)
  const store = await addStore('Nespočítaný')
  const [card, other] = [await addCard(store, { opening_amount: 12, opening_date: on(5) }), await addCard(store)]
  const [count] = await movesOf(card)
  await move(card, 1, 5, { type: 'buy', date: on(1) })
  const put = (store_item_id: string) =>
    jana.call('Orvana_ItemMoves_SubmitItemMove', { _id: count!._id, store_item_id })
  await put(other)
  // Once the count is gone, the 5 bought before it are stock again, while the other card begins
  // with the counted 12.
  expect([await left(card), await left(other)]).toEqual([5, 12])
  await put(card)
  expect([await left(card), await left(other)]).toEqual([12, 0])
  // The amount that this count keeps out of the sum: the purchase of 5 on the 1st.
  expect(await jana.call('Orvana_ItemMoves_GetKeptOut', { _id: count!._id })).toBe(5)
  await jana.call('Orvana_ItemMoves_DeleteItemMove', { _id: count!._id })
  expect(await left(card)).toBe(5)
  await move(card, 1, 7, { date: on(2) })
  // With the count deleted nothing is kept out any more, so an early date no longer matters: 5 + 7
  // = 12.
  expect(await left(card)).toBe(12)
})

/**
 * Declared below a test that uses it, which works because the tests' bodies run only after the
 * whole module has been evaluated.
 */
const exported = (itemMoves: ItemMove[]) => ({
  itemMoves,
  storeItems: [{ _id: itemMoves[0]!.store_item_id, store_id: 's', name: '', unit: 't' } as StoreItem],
})

test('a new card begins with what is there', async () => {
  const card = await addCard(await addStore('Nový'), { opening_amount: 3 })
  expect(await movesOf(card)).toMatchObject([{ direction: 1, amount: 3, note: 'stores.card.opening' }])
  expect(await left(card)).toBe(3)
  // Price and date belong to the opening move and not to the card, which is why they are looked
  // for among the moves.
  const priced = { opening_amount: 2, opening_price: 50, opening_date: new Date(2026, 0, 1) }
  const dear = await addCard(await addStore('Drahý'), priced)
  expect(await movesOf(dear)).toMatchObject([{ amount: 2, unit_price: 50, date: priced.opening_date }])
  // said once, and no field of the card
  await addCard((await cards()).find(({ _id }) => _id === card)!.store_id, { _id: card, opening_amount: 5 })
  expect(await left(card)).toBe(3)
})

/** A move for each of so many days, written down from the latest to the earliest. */
function feeding(days: number, store_item_id: string, by: Client): ItemMove[] {
  const moves = asUser(by.userId, () =>
    transact(() =>
      Array.from({ length: days }, (_, i): ItemMove => {
        const date = new Date(2022, 0, 1 - i)
        const move = { store_item_id, direction: -1, amount: 1, date, type: i % 100 ? 'use' : 'sell' } as const
        return { ...move, _id: ItemMoves.direct.insert(move) } as ItemMove
      }),
    ),
  )
  transact(() => post(moves.map(each => [each, 1])))
  return moves
}

test('others have their turn while a day is put right on which the stock was counted, and it may be put right again', async () => {
  const counted = { opening_amount: 12, opening_date: new Date(2010, 0, 1) }
  const card = await addCard(await addStore('Přepočítaný'), counted)
  const count = (await movesOf(card))[0]!._id
  feeding(2500, card, jana)
  const correct = (date: Date) => jana.call('Orvana_ItemMoves_SubmitItemMove', { _id: count, date })
  // Reads the collection directly, as a call to the server would itself take part in the turns
  // that are being watched.
  const stock = () => StoreItems.findOne(card)!.current_amount!
  const reaches = (amount: number) => vi.waitUntil(() => stock() === amount, { timeout: 20_000 })
  const seen = new Set<number>()
  startJobs()
  // The call returns before the moves are marked; the jobs go on with them, so the wait for 12
  // belongs to the watched work. By then the count is later than the whole feeding and holds back
  // all 2500.
  await turnsDuring(
    () => correct(new Date(2022, 1, 1)).then(() => reaches(12)),
    () => seen.add(stock()),
  )
  // between the portions, of which there are thirteen
  expect(seen.size).toBeGreaterThan(6)
  await correct(new Date(2010, 0, 1))
  // Sent without waiting for the correction before it to be carried out, so the later date has to
  // win. From 1 January 2018 to 1 January 2022, both included, there are 1462 moves after the
  // count, and the other 1038 stay marked.
  await correct(new Date(2018, 0, 1))
  await reaches(12 - 1462)
  stopJobs()
  expect(ItemMoves.find({ store_item_id: card, before_count: true }).count()).toBe(2500 - 1462)
})

test('of two who merge the same cards, each into the other, the second finds his gone', async () => {
  const eva = await server.person('eva@mlyn.cz')
  const companyId = Users.findOne(eva.userId)!.companyId!
  // In the same farm and with the right to edit, so that the refusal comes from the missing card
  // and not from a missing right.
  const karel = await server.person('karel@mlyn.cz', { companyId, roles: { [companyId]: ['stores.edit'] } })
  const store = await addStore('Mlýn', eva)
  const [oats, doubled] = [await addCard(store, {}, eva), await addCard(store, {}, eva)]
  for (const card of [oats, doubled]) feeding(1200, card, eva)
  const merge = (sourceItem: string, destinationItem: string, by: Client) =>
    by.call('Orvana_StoreItems_MergeStoreItems', { sourceItem, destinationItem })
  // Both calls are under way before either is awaited. allSettled then takes the rejection as a
  // result instead of failing the test.
  const merges = [merge(doubled, oats, eva), merge(oats, doubled, karel)]
  expect(await Promise.allSettled(merges)).toMatchObject([
    { status: 'fulfilled' },
    { reason: { reason: 'stores.refusals.noCard' } },
  ])
  // Both feedings of 1200 end on the surviving card, none lost and none counted twice.
  expect(await cards(eva)).toMatchObject([{ _id: oats, current_amount: -2400 }])
  expect(ItemMoves.find({ store_item_id: oats }).count()).toBe(2400)
})

test('others have their turn while a card with the feeding of many years is merged and deleted, and its sales stay', async () => {
  const eva = await server.person('eva@krmivo.cz')
  const store = await addStore('Krmivárna', eva)
  const [card, doubled] = [await addCard(store, {}, eva), await addCard(store, {}, eva)]
  const moves = feeding(2500, doubled, eva)
  const years = { dateFrom: new Date(1900, 0, 1), dateTo: new Date(2030, 0, 1) }
  let sold: string[] = []
  const askSales = async () => {
    sold = (await eva.call<ItemMove[]>('Orvana_ItemMoves_GetSales', years)).map(({ _id }) => _id)
  }
  const all = moves.filter(({ type }) => type === 'sell').map(({ _id }) => _id)
  expect(await turnsDuring(askSales)).toBeGreaterThan(40)
  // Compares the order too: the sales come from the latest to the earliest, as feeding() wrote
  // them.
  expect(sold).toEqual(all)

  const stock = (_id: string) => StoreItems.findOne(_id)!.current_amount!
  const [merged, sums] = [new Set<number>(), new Set<number>()]
  // Looks at both cards between the portions of the merge. Set.add returns the set, which is
  // truthy, so the second add runs as well.
  await turnsDuring(
    () => eva.call('Orvana_StoreItems_MergeStoreItems', { sourceItem: doubled, destinationItem: card }),
    () => merged.add(stock(card)) && sums.add(stock(card) + stock(doubled)),
  )
  expect([...merged]).toEqual([0, -500, -1000, -1500, -2000, -2500])
  // A portion of 500 leaves one card and enters the other in a single step. A sum other than -2500
  // would mean that somebody could see moves missing or doubled.
  expect([...sums]).toEqual([-2500])
  expect(ItemMoves.find({ store_item_id: card, counted_on: doubled }).count()).toBe(2500)

  const left = () => ItemMoves.find({ store_item_id: card, archived: null }).count()
  const seen = new Set<number>()
  const deleteCard = async () => {
    // The call itself does not wait for the moves to be archived; that is left to the jobs, hence
    // the wait for the last live one.
    await eva.call('Orvana_StoreItems_DeleteStoreItem', { _id: card })
    await vi.waitUntil(() => !left(), { timeout: 20_000 })
  }
  startJobs()
  await turnsDuring(deleteCard, () => seen.add(left()))
  stopJobs()
  // Portions of 1000. Only the first three are compared, because the final 0 may or may not be
  // seen before the work ends.
  expect([...seen].slice(0, 3)).toEqual([2500, 1500, 500])
  expect(StoreItems.findOne(card)).toMatchObject({ current_amount: 0 })
  await askSales()
  // The sales are still found after their card was merged and then deleted, since archived moves
  // stay in the collection.
  expect(sold).toEqual(all)
})
