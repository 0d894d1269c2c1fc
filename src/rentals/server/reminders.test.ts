/*
 * Checks how reminders of leases and contracts are planned, moved, stopped and finally mailed. The
 * tests submit a lease, set reminders a number of days ahead, change the lease and then read the
 * planned dates from the stored reminders. They share one server and one faked clock, so each
 * works with a person of its own, and the expected dates follow from 15 June 2026. The mail test
 * at the end moves the clock itself, and has to keep its steps in order of time.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import '../../accounts/server/index.ts'
import '../../notes/server/index.ts'
import './index.ts'
import { dayOf, writeDate } from '../../core/data/dates.ts'
import { Reminders } from '../../notes/data/reminders.ts'
import { sendReminders } from '../../notes/server/reminders/sending.ts'
import { addTexts } from '../../platform/data.ts'
import { asUser, settings } from '../../platform/server.ts'
import { testServer, turnsDuring } from '../../platform/testing.ts'
import { Payments } from '../data/payments.ts'
import type { TooSoon } from '../data/reminders.ts'
import { Rentals } from '../data/rentals.ts'
import texts from '../texts/cs.json' with { type: 'json' }

// Only Date is faked; real timers keep running, so the server's waiting isn't frozen. Dates before
// 15 June 2026 count as past in the tests below.
vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-06-15T09:00Z') })
let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(async () => {
  await server.close()
  vi.useRealTimers()
})

const at = (day: string) => new Date(`${day}T00:00Z`)
/**
 * A row without an id is a new payment; one with an id stands for a stored payment whose day has
 * moved.
 */
const term = (day: string, id?: string) => ({ payment_date: at(day), payment_price: 500, ...(id && { id }) })

test('reminders keep their distance when the days of a lease move, and go when these do', async () => {
  const jana = await server.person('jana@pripominky.cz')
  const dates = { valid_from: at('2024-01-01'), valid_to: at('2027-12-31') }
  const _id = await jana.call<string>('Orvana_Rentals_SubmitRental', { ...dates, payments: [term('2024-10-01')] })
  const days = { expiration: 30, payment: 7 }
  expect(await jana.call('Orvana_Rentals_SetReminders', { ids: [_id], days })).toEqual({ count: 2, tooSoon: [] })
  const [reminder] = Reminders.find({ template: 'landRegistryBeforeRentalPayment' }).fetch()
  Reminders.update(reminder!._id, { $set: { description: 'Zavolat Novákovi' } })
  const planned = () =>
    Reminders.find({ context_id: _id })
      .fetch()
      .map(({ next_send_date, active_to }) => `${dayOf(next_send_date)} ${dayOf(active_to)}`)
      .sort()
  // Seven days before 1 October 2026 is 24 September, as the rent first due in 2024 recurs yearly.
  // Thirty days before the lease ends is 1 December 2027.
  expect(planned()).toEqual(['2026-09-24 2027-12-31', '2027-12-01 2027-12-31'])

  const change = (values: object) => jana.call('Orvana_Rentals_SubmitRental', { _id, ...dates, ...values })
  // The server gave the row its id on submitting. Sending it back ties the August day to the old
  // October payment, while the November row counts as new.
  const { id } = Rentals.findOne(_id)!.payments[0]!
  const payments = [term('2024-08-01', id), term('2024-11-01')]
  await change({ valid_to: at('2030-12-31'), payments })
  // The distances stay at 7 and 30 days: 1 August gives 25 July, 1 November gives 25 October, and
  // the new end in 2030 gives 1 December 2030.
  expect(planned()).toEqual(['2026-07-25 2030-12-31', '2026-10-25 2030-12-31', '2030-12-01 2030-12-31'])
  // The reminder for the added November payment takes over the description that was written by
  // hand.
  expect(Reminders.find({ description: 'Zavolat Novákovi' }).count()).toBe(2)
  await change({ valid_to: null, payments })
  // Without an end the expiration reminder goes, and the payment reminders lose their active_to,
  // which leaves the trailing space.
  expect(planned()).toEqual(['2026-07-25 ', '2026-10-25 '])
})

// Today is 15 June 2026. Thirty days before 1 July is 1 June, already past, so the day is reported
// and nothing is counted; one day before is 30 June, still ahead. An end that has passed is
// neither counted nor reported. For rent due on 20 June the notice would have gone on 13 June, so
// this year's day is reported, yet the reminder counts, since the rent comes again next year.
test.each([
  ['the end of a lease', { valid_to: at('2026-07-01') }, { expiration: 30 }, 0, ['expiration 2026-07-01']],
  ['the end of a lease, a day before', { valid_to: at('2026-07-01') }, { expiration: 1 }, 1, []],
  ['an end that has passed', { valid_to: at('2026-06-01') }, { expiration: 30 }, 0, []],
  ['this year’s rent', { payments: [term('2024-06-20')] }, { payment: 7 }, 1, ['payment 2026-06-20']],
])('whoever wants to be reminded of %s hears which day comes too soon', async (_, values, days, count, soon) => {
  const jana = await server.person(`jana${Math.random()}@brzy.cz`)
  const lenders = [{ type: 'FO', name: 'Jan Novák' }]
  const lease = { lenders, valid_from: at('2024-01-01'), payments: [], ...values }
  const ids = [await jana.call<string>('Orvana_Rentals_SubmitRental', lease)]
  const set = await jana.call<{ count: number; tooSoon: TooSoon[] }>('Orvana_Rentals_SetReminders', { ids, days })
  expect([set.count, set.tooSoon.map(({ kind, date }) => `${kind} ${dayOf(date)}`)]).toEqual([count, soon])
})

test('a lease that is renewed from next year is reminded of the rent that is due before', async () => {
  const jana = await server.person('jana@prodlouzeni.cz')
  const lenders = [{ type: 'FO', name: 'Jan Novák' }]
  const lease = { lenders, valid_from: at('2022-01-01'), valid_to: at('2026-12-31'), payments: [term('2022-10-01')] }
  const _id = await jana.call<string>('Orvana_Rentals_SubmitRental', lease)
  // The lease was stored under the faked clock in 2026; this makes it as old as its first term.
  Rentals.update(_id, { $set: { created: at('2022-01-01') } })
  await jana.call('Orvana_Rentals_SetReminders', { ids: [_id], days: { payment: 7 } })
  const renewed = { ...lease, valid_from: at('2027-01-01'), valid_to: at('2031-12-31') }
  await jana.call('Orvana_Rentals_SubmitRental', { _id, ...renewed })
  // The new term starts in 2027, but the rent of 1 October 2026 still falls under the old one, so
  // its reminder must not skip to 2027.
  expect(Reminders.find({ context_id: _id }).map(({ next_send_date }) => dayOf(next_send_date))).toEqual(['2026-09-24'])
})

test('a reminder goes at the beginning of the last day of a lease, or at the hour that somebody has chosen', async () => {
  const jana = await server.person('jana@posledniden.cz')
  const dates = { valid_from: at('2024-01-01'), valid_to: at('2027-03-31') }
  const lenders = [{ type: 'FO', name: 'Jan Novák' }]
  const _id = await jana.call<string>('Orvana_Rentals_SubmitRental', { ...dates, lenders })
  await jana.call('Orvana_Rentals_SetReminders', { ids: [_id], days: { expiration: 0 } })
  // The date has no zone and is therefore read as local time, unlike those from at(), which are
  // midnight in UTC.
  await jana.call('Orvana_Events_SubmitEvent', {
    context: 'rental',
    context_id: _id,
    template: 'landRegistryRentalExpired',
    name: 'Konec',
    repetition: 'once',
    first_send_date: new Date('2027-03-31T08:00:00'),
  })
  const planned = () =>
    Reminders.find({ context_id: _id })
      .map(({ next_send_date }) => writeDate(next_send_date, 'yyyy-MM-dd HH:mm'))
      .sort()
  expect(planned()).toEqual(['2027-03-31 00:00', '2027-03-31 08:00'])
  await jana.call('Orvana_Rentals_SubmitRental', { _id, ...dates, lenders, valid_to: at('2028-03-31') })
  // Both reminders move by a year with the end of the lease, and the chosen hour of 8:00 survives.
  expect(planned()).toEqual(['2028-03-31 00:00', '2028-03-31 08:00'])
})

test.each([
  ['lease', 'rental', 'Orvana_Rentals_SubmitRental', 'valid_to'],
  ['contract', 'contract', 'Orvana_Rentals_SubmitContract', 'valid_to'],
  ['contract that is ended', 'contract', 'Orvana_Rentals_SubmitContract', 'end_date'],
])('a yearly reminder of a %s goes on to a new end, and stops at an earlier one', async (_, context, method, end) => {
  const jana = await server.person(`${context}-${end}@pripominky.cz`)
  const submit = (values: object) =>
    jana.call<string | { _id: string }>(method, {
      name: 'Hala',
      lenders: [{ type: 'FO', name: 'Jan Novák' }],
      valid_from: at('2024-01-01'),
      ...values,
    })
  const stored = await submit({ [end]: at('2026-12-31') })
  // One method answers with the bare id and the other with an object that holds it.
  const _id = typeof stored === 'string' ? stored : stored._id
  await jana.call('Orvana_Events_SubmitEvent', {
    context,
    context_id: _id,
    template: 'default',
    name: 'Revize',
    repetition: 'yearly',
    first_send_date: at('2024-09-01'),
    active_from: at('2024-01-01'),
    active_to: at('2026-12-31'),
  })
  const next = async (day: string) => {
    await submit({ _id, [end]: at(day) })
    return dayOf(Reminders.findOne({ context_id: _id })?.next_send_date)
  }
  // The order matters, as the second change starts from what the first left. An end on 1 August
  // comes before the next turn on 1 September 2026, so no date is planned; the end in 2028 brings
  // that turn back.
  expect([await next('2026-08-01'), await next('2028-12-31')]).toEqual(['', '2026-09-01'])
})

test('a lease that ends in the year 9999 is reminded of like others, and one with reminders can be prolonged to then', async () => {
  const jana = await server.person('jana@bezkonce.cz')
  const submit = (values: object) =>
    jana.call<string>('Orvana_Rentals_SubmitRental', { valid_from: at('2024-01-01'), payments: [], ...values })
  const people = { lenders: [{ type: 'FO', name: 'Jan Novák' }] }
  const ids = [await submit({ ...people, valid_to: at('9999-12-31') })]
  // Pushed second, so ids[1] below is the lease that ends in 2027 and is prolonged.
  ids.push(await submit({ ...people, valid_to: at('2027-12-31') }))
  expect(await jana.call('Orvana_Rentals_SetReminders', { ids, days: { expiration: 30 } })).toEqual({
    count: 2,
    tooSoon: [],
  })
  await submit({ _id: ids[1], ...people, valid_to: at('9999-12-31') })
  const planned = Reminders.find({ context_id: { $in: ids } }).map(({ next_send_date }) => dayOf(next_send_date))
  expect(planned).toEqual(['9999-12-01', '9999-12-01'])
})

test('others have their turn while somebody is to be reminded of hundreds of leases', async () => {
  const jana = await server.person('jana@vsechny.cz')
  const lease = { valid_from: at('2024-01-01'), valid_to: at('2027-12-31'), lenders: [], plats: [], payments: [] }
  const ids = asUser(jana.userId, () => Array.from({ length: 200 }, () => Rentals.insert(lease)))
  const seen = new Set<number>()
  const asked = { ids, days: { expiration: 30 } }
  await turnsDuring(
    () => jana.call('Orvana_Rentals_SetReminders', asked),
    () => seen.add(Reminders.find({ context_id: { $in: ids } }).count()),
  )
  // Each lease has one reminder, so the counts show them being stored 50 at a time with a turn for
  // others in between. The set keeps the order of first sight and drops repeated counts.
  expect([...seen]).toEqual([0, 50, 100, 150, 200])
})

const yearly = (day: string, payment_price: number) => ({ payment_date: at(day), payment_price })
const inMarch = [yearly('2025-03-01', 1200)]
const inOctober = [yearly('2025-10-01', 1200)]
const halves = [yearly('2025-03-01', 600), yearly('2025-10-01', 600)]
const outbox = join(settings.dataDir, 'outbox')
/**
 * The folder may not exist before the first mail, which counts as no mails.
 */
const mails = () =>
  existsSync(outbox) ? readdirSync(outbox).filter(name => name.endsWith('.txt') && name !== 'latest.txt') : []

// Without a day in paid, whatever falls due by 15 June 2026 is paid. So 1200 paid in March covers
// the October half of 2026 as well, and the next debt is 600 in March 2027. Where halves were due,
// only the March one is paid, and 600 remains for October before the new 1200.
test.each([
  { rent: 'was paid ahead', first: inOctober, paid: '2026-12-31', now: inOctober, said: [] },
  { rent: 'was paid in March and is divided since', first: inMarch, now: halves, said: ['01.03.2027: 600,00 Kč'] },
  {
    rent: 'is divided before it is due, and has its days in another order',
    first: inOctober,
    now: [yearly('2027-04-01', 600), yearly('2025-10-01', 600)],
    said: ['01.10.2026: 1 200,00 Kč', '01.04.2027: 600,00 Kč'],
  },
  {
    rent: 'was due in halves until June',
    first: halves,
    now: inMarch,
    said: ['01.10.2026: 600,00 Kč', '01.03.2027: 1 200,00 Kč'],
  },
])('a mail in September says what is still owed of a rent that $rent', async ({ rent, first, paid, now, said }) => {
  addTexts('cs', texts)
  // The length of the case's name makes the address, so two cases with names of equal length would
  // share one.
  const jana = await server.person(`${rent.length}@najem.cz`)
  const lenders = [{ type: 'FO', name: 'Jan Novák' }]
  const lease = { lenders, valid_from: at('2023-01-01'), valid_to: at('2035-12-31') }
  vi.setSystemTime('2025-01-10T09:00Z')
  const _id = await jana.call<string>('Orvana_Rentals_SubmitRental', { ...lease, payments: first })
  await jana.call('Orvana_Rentals_SetReminders', { ids: [_id], days: { payment: 7 } })
  vi.setSystemTime('2026-06-15T09:00Z')
  await jana.call('Orvana_Rentals_GenerateAllPayments', { start_date: at('2026-01-01'), end_date: at('2026-12-31') })
  // Days are written year first, so comparing them as text follows the calendar.
  for (const payment of Payments.find({ rental_id: _id }).fetch())
    if (dayOf(payment.payment_date) <= (paid ?? '2026-06-15'))
      await jana.call('Orvana_Rentals_Pay', { _id: payment._id })
  const { payments } = Rentals.findOne(_id)!
  // Rows are matched by position: each takes over the id of the stored payment in its place, even
  // if its day is quite another, and a row beyond the stored ones comes as new.
  const rows = now.map((row, i) => ({ ...payments[i], ...row }))
  await jana.call('Orvana_Rentals_SubmitRental', { _id, ...lease, payments: rows })

  Reminders.remove({ context_id: { $ne: _id } })
  // This first run sends what has fallen due by June, so that those mails count as older and the
  // September run is seen alone.
  await sendReminders()
  const older = new Set(mails())
  // Seven days before 1 October, the distance set above.
  vi.setSystemTime('2026-09-24T09:00Z')
  await sendReminders()
  const sent = mails()
    .filter(name => !older.has(name))
    .map(name => readFileSync(join(outbox, name), 'utf8'))
  // Amounts may contain non-breaking spaces, which are made plain before comparing. A mail without
  // such lines adds nothing.
  expect(sent.flatMap(text => text.replace(/\u00a0/g, ' ').match(/^\d\d\.\d\d\.\d{4}: .*Kč/gm) ?? [])).toEqual(said)
})
