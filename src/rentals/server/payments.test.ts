/*
 * Calls the rentals methods on a test server, mostly as one farmer, and checks which payments are
 * made, offered, ordered and owed. Shared helpers do the talking: lease enters a lease and dates
 * it back, change saves it again, generate writes payments down, and list, told and offersOf read
 * them. Server, farm and clock are shared, so a test that stores leases begins with clear, and one
 * that moves the time sets it back to TODAY. Worked examples come first; random sequences of steps
 * at the end compare the server with a simpler count kept beside it.
 */
import * as fc from 'fast-check'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import '../../accounts/server/index.ts'
import './index.ts'
import { Users } from '../../accounts/data/users.ts'
import { dayOf } from '../../core/data/dates.ts'
import { READY_TEMPLATES } from '../../people/data/readyTemplates.ts'
import { testServer, turnsDuring } from '../../platform/testing.ts'
import {
  dayPaid,
  type ListedPayment,
  type NextPayment,
  type OfferedPayment,
  type Payment,
  Payments,
  restOfMonths,
  restOfOffer,
} from '../data/payments.ts'
import { standsForTerm } from '../data/claims.ts'
import { owedSinceEnd } from '../data/instalments.ts'
import { type ListedRental, type Rental, type RentalPaymentTerm, Rentals } from '../data/rentals.ts'
import { priceOn } from '../data/terms.ts'

const TODAY = '2026-06-15'
// Date alone is replaced, so the timers that the server and the test library wait for go on as
// usual. The clock stands still until a test sets it: what was due in spring is overdue, 15 June
// is due today, and autumn is still to come. Many expected results below rest on this.
vi.useFakeTimers({ toFake: ['Date'], now: new Date(`${TODAY}T09:00Z`) })

let server: Awaited<ReturnType<typeof testServer>>
let jana: Awaited<ReturnType<(typeof server)['person']>>
beforeAll(async () => {
  // One server and one farmer serve the whole file. Her company gets its name and account in the
  // profile before a test enters a lease or asks for a file for the bank.
  server = await testServer()
  jana = await server.person('jana@platby.cz')
  Users.update(jana.userId, {
    $set: { 'profile.company': { id: '1', name: 'Farma', accountNumber: '19-2000145399/0800' } },
  })
})
afterAll(async () => {
  await server.close()
  // The real clock comes back after the server has closed, so that closing still runs with the
  // time its data were made in.
  vi.useRealTimers()
})

const at = (day: string) => new Date(`${day}T00:00Z`)
/**
 * Both bounds are in local time, unlike the days of at. The month in the text counts from 1 and
 * that of Date from 0, so the number names the month after: '2026-02' gives 1 March, less one
 * millisecond. Without a second month the range is a single one.
 */
const months = (from: string, to = from) => ({
  start_date: new Date(`${from}-01T00:00:00`),
  end_date: new Date(new Date(Number(to.slice(0, 4)), Number(to.slice(5)), 1).getTime() - 1),
})
/**
 * Writes the payments of the range down. A range of more than a year is refused, hence the calls
 * year by year in some tests; list and told take longer ones.
 */
const generate = (from: string, to = from) => jana.call('Orvana_Rentals_GenerateAllPayments', months(from, to))
const list = (from: string, to = from) => jana.call<ListedPayment[]>('Orvana_Rentals_GetAllPayments', months(from, to))
const told = async (from: string, to = from) =>
  (await list(from, to)).map(({ payment_date, price }) => `${dayOf(payment_date)} ${price}`)

/**
 * A term as the form sends it. With an id it changes the term that is stored under it, without one
 * it is entered anew; several cases differ in nothing else.
 */
interface Term {
  id?: string | undefined
  payment_date: Date
  payment_period: 'yearly' | 'monthly'
  payment_price: number
}
/**
 * The id is left out altogether when none is given, so the form doesn't hold an empty one.
 */
const yearly = (day: string, payment_price: number, id?: string): Term => ({
  payment_date: at(day),
  payment_period: 'yearly',
  payment_price,
  ...(id && { id }),
})
const monthly = (day: string, payment_price: number, id?: string): Term => ({
  ...yearly(day, payment_price, id),
  payment_period: 'monthly',
})
/** A lease that the farm has had here since 2019, unless another day is given. */
async function lease(values: Partial<Rental> & { payments: Term[] }, created = '2019-01-01') {
  const lenders = [{ type: 'FO', name: 'Jan Novák' }]
  // The values come last, so a test can replace the lender, the account or the symbol, or take
  // them away with an empty value.
  const whole = { lenders, bank_account_number: '1011038930/5500', variable_symbol: '7', ...values }
  const _id = await jana.call<string>('Orvana_Rentals_SubmitRental', whole)
  // The method stamps the lease and its terms with the current time. Both are dated back straight
  // in the collection; otherwise rent that was due before today would count as due before the
  // entry, and would be offered as enteredLate instead of being overdue.
  const payments = Rentals.findOne(_id)!.payments.map(term => ({ ...term, entered: at(created) }))
  Rentals.update(_id, { $set: { created: at(created), payments } })
  return _id
}
const change = (_id: string, values: object) => {
  // The stored lease goes through the form again with the new values over it, as when somebody
  // opens and saves it. With {} nothing changes, which checks that saving alone doesn't disturb
  // the payments.
  const { user_id: _u, company_id: _c, created: _n, updated: _d, ...stored } = Rentals.findOne(_id)!
  return jana.call('Orvana_Rentals_SubmitRental', { ...stored, ...values })
}
/**
 * Farm and server stay the same from test to test, so leases and payments left over would turn up
 * in the next list.
 */
const clear = () => [Rentals, Payments].forEach(each => each.remove({}))

test('a lease is paid from its first term to its end, and what falls due just after it is offered', async () => {
  clear()
  // The term is due each 1 October from 2025, and the lease ends on 30 September 2026. The due day
  // of 2025 lies within it; that of 2026 comes a day after the end and is therefore asked about,
  // not made.
  const dates = { valid_from: at('2024-10-01'), valid_to: at('2026-09-30') }
  const _id = await lease({ ...dates, payments: [yearly('2025-10-01', 1200)] })
  await generate('2024-01', '2024-12')
  // The same year is generated twice on purpose: the second call must find the payment of the
  // first.
  await generate('2025-01', '2025-12')
  await generate('2025-01', '2025-12')
  await generate('2026-01', '2026-12')
  expect(await told('2019-01', '2030-12')).toEqual(['2025-10-01 1200'])
  const offered = () => jana.call<OfferedPayment[]>('Orvana_Rentals_GetOfferedPayments', months('2026-01', '2026-12'))
  const [offer, ...others] = await offered()
  expect([dayOf(offer?.payment_date), offer?.price, others]).toEqual(['2026-10-01', 1200, []])
  // Accepting the offer means sending its day and price back. After that it is no offer any more,
  // and sending the same again is refused.
  const { payment_date, price } = offer!
  await jana.call('Orvana_Rentals_GeneratePayment', { rental_id: _id, payment_date, price })
  expect([await told('2026-10'), await offered()]).toEqual([['2026-10-01 1200'], []])
  await expect(
    jana.call('Orvana_Rentals_GeneratePayment', { rental_id: _id, payment_date, price }),
  ).rejects.toMatchObject({ reason: 'rentals.payment.twice' })
  // Thirteen months are one too many for a single call.
  await expect(generate('2025-01', '2026-01')).rejects.toMatchObject({ reason: 'payments.errors.greater_than_1_year' })

  // Once the lease is deleted, the paid rent of 2025 stays and the accepted but unpaid one of 2026
  // disappears.
  const [paid] = await list('2025-10')
  await jana.call('Orvana_Rentals_Pay', { _id: paid!._id })
  await jana.call('Orvana_Rentals_DeleteRental', { _id })
  expect(await told('2019-01', '2030-12')).toEqual(['2025-10-01 1200'])
})

test('rent that was paid before somebody writes it down has its own day', async () => {
  clear()
  const _id = await lease({ payments: [yearly('2026-05-01', 100)] })
  await generate('2026-05')
  const [payment] = await list('2026-05')
  const paidOn = async () => (await list('2026-05')).map(each => dayOf(each.paid && dayPaid(each)))
  // Today is 15 June, so 16 June can't be a day on which something was paid. The refusal leaves
  // the payment as it was, and the next call can still mark it with 12 May.
  const pay = (day: string) => jana.call('Orvana_Rentals_Pay', { _id: payment!._id, paid_on: at(day) })
  await expect(pay('2026-06-16')).rejects.toMatchObject({ reason: 'rentals.payment.notYet' })
  await pay('2026-05-12')
  expect(await paidOn()).toEqual(['2026-05-12'])
  await jana.call('Orvana_Rentals_Unpay', { _id: payment!._id })
  // Without a day the payment counts as paid today; the 12 May of the first time is forgotten with
  // Unpay.
  await jana.call('Orvana_Rentals_Pay', { _id: payment!._id })
  expect(await paidOn()).toEqual([TODAY])

  // in one step with the payment itself
  const late = { rental_id: _id, price: 40, payment_date: at('2026-05-20'), paid_on: at('2026-05-21') }
  // A payment typed with paid_on is stored as paid at once. It stands beside the one for 1 May, as
  // the lease is paid in two sums.
  await jana.call('Orvana_Rentals_GeneratePayment', late)
  expect(await paidOn()).toEqual([TODAY, '2026-05-21'])
})

const heir = {
  lenders: [{ type: 'FO', name: 'Petr Dědic' }],
  bank_account_number: '19-2000145399/0800',
  variable_symbol: null,
}
/**
 * One step in the life of a payment. The steps get the payment as it was listed before the first
 * of them and use its ids, so they can be put in any order.
 */
type Paying = (payment: ListedPayment) => Promise<unknown>
const order: Paying = ({ _id }) => jana.call('Orvana_Rentals_GenerateAbo', { _id, today: at(TODAY) })
const pay: Paying = ({ _id }) => jana.call('Orvana_Rentals_Pay', { _id })
const payOrdered: Paying = ({ _id }) => jana.call('Orvana_Rentals_PayOrdered', { ids: [_id] })
const unpay: Paying = ({ _id }) => jana.call('Orvana_Rentals_Unpay', { _id })
/**
 * The term keeps its id while lender, account and symbol change. The price rises to 300 too, so a
 * payment that followed the lease in full would no longer be of 100.
 */
const inherit: Paying = ({ rental_id }) => {
  const [{ id }] = Rentals.findOne(rental_id)!.payments as [RentalPaymentTerm]
  return change(rental_id, { ...heir, payments: [yearly('2026-05-01', 300, id)] })
}
/** As records from before payments kept whom they went to. */
const forgetPayee: Paying = ({ _id }) => Promise.resolve(Payments.update(_id, { $unset: { paid_to: true } }))
/**
 * Lender, account and symbol as the listed payment shows them. The heir has no symbol, and a
 * template writes that as null.
 */
const [OWNER, HEIR] = ['Jan Novák 1011038930/5500 7', 'Petr Dědic 19-2000145399/0800 null']
test.each<[string, Paying[], string]>([
  ['was paid before', [pay, inherit], OWNER],
  ['went to the bank before, and was marked later', [order, inherit, pay], OWNER],
  ['went to the bank and was marked with others before', [order, payOrdered, inherit], OWNER],
  ['was paid long before', [pay, forgetPayee, inherit], OWNER],
  ['went to the bank long before, and was marked later', [order, forgetPayee, inherit, pay], OWNER],
  ['is paid after that', [inherit, pay], HEIR],
  ['was marked by a slip before, and is paid after that', [pay, unpay, inherit, pay], HEIR],
])('a lease goes to an heir; rent that %s says whom it went to', async (_, steps, told) => {
  clear()
  await lease({ payments: [yearly('2026-05-01', 100)] })
  await generate('2026-05')
  const [payment] = (await list('2026-05')) as [ListedPayment]
  // The steps run one after another: whether the heir or the former owner is named depends on
  // whether money was sent or marked before the lease changed hands. A mark that was taken back
  // doesn't count.
  for (const step of steps) await step(payment)
  const [now] = (await list('2026-05')) as [ListedPayment]
  const { lenders, bank_account_number, variable_symbol } = now.rental!
  expect(`${lenders[0]!.name} ${bank_account_number} ${variable_symbol}`).toBe(told)
  // The rent was due on 1 May, before the new price of 300, so it stays at 100 even where the heir
  // receives it.
  expect(now.price).toBe(100)
})

test('an unpaid payment follows its lease until it stands in a file for the bank', async () => {
  clear()
  const _id = await lease({ payments: [yearly('2026-09-01', 100), yearly('2026-11-01', 50)] })
  await generate('2026-01', '2026-12')
  const [first, second] = Rentals.findOne(_id)!.payments
  // The first term keeps its id and moves to 15 September at 110. Its payment is already written
  // down but neither paid nor ordered, so it moves along; the second stays.
  await change(_id, { payments: [yearly('2026-09-15', 110, first!.id), second] })
  expect(await told('2026-01', '2026-12')).toEqual(['2026-09-15 110', '2026-11-01 50'])

  const abo = (from: string, to = from) =>
    jana.call<string>('Orvana_Rentals_GenerateAboForAllPayments', { ...months(from, to), today: at('2026-09-02') })
  const file = await abo('2026-09')
  // The file has one line with AV: for each payment, so counting them counts the payments. The
  // price of 110 stands in it as 11000, in hundredths.
  expect(file.match(/AV:/g)).toHaveLength(1)
  expect(file).toContain('000000000011000 0000000007 55000000')
  // The price of 999 comes after the file. The ordered payment keeps 110, because the bank has
  // been told that sum.
  await change(_id, { payments: [yearly('2026-09-15', 999, first!.id), second] })
  await generate('2026-01', '2026-12')
  expect(await told('2026-01', '2026-12')).toEqual(['2026-09-15 110', '2026-11-01 50'])
  // only what wasn't in the first
  expect((await abo('2026-01', '2026-12')).match(/AV:/g)).toHaveLength(1)
  // Both payments have been ordered by now, so the same range gives an empty file and not an
  // error.
  expect(await abo('2026-01', '2026-12')).toBe('')
  const [ordered] = await list('2026-09')
  const again = { _id: ordered!._id, today: new Date() }
  // Asked for by its id, an ordered payment is refused; the range above leaves it out silently.
  await expect(jana.call('Orvana_Rentals_GenerateAbo', again)).rejects.toMatchObject({ reason: 'rentals.abo.twice' })
  // Both files were ordered with the same day, and that day is what the repeated file is looked up
  // by. Hence it holds two payments, though it was made in two steps.
  const same = await jana.call<string>('Orvana_Rentals_RepeatAbo', { ordered: ordered!.ordered, today: new Date() })
  expect(same.match(/AV:/g)).toHaveLength(2)
  // With another account in the lease the file can't be repeated as it was, and comes back empty.
  await change(_id, { bank_account_number: '19-2000145399/0800' })
  const other = await jana.call('Orvana_Rentals_RepeatAbo', { ordered: ordered!.ordered, today: new Date() })
  expect(other, 'nobody knows who should get it now').toBe('')
  const ids = (await list('2026-01', '2026-12')).map(payment => payment._id)
  await jana.call('Orvana_Rentals_Pay', { _id: ids[0] })
  // The first payment was marked alone just before, so payOrdered marks and returns the second.
  // The caller learns from this which ones it has changed.
  expect(await jana.call('Orvana_Rentals_PayOrdered', { ids }), 'a colleague has marked the first').toEqual([ids[1]])
  await jana.call('Orvana_Rentals_Unpay', { _id: ids[0] })
  // With again: true the refusal from above is lifted, for a payment that was ordered but is no
  // longer marked as paid.
  expect(await jana.call('Orvana_Rentals_GenerateAbo', { ...again, again: true })).toContain('AV:')
})

/**
 * A lease that runs from 2024 to 2030, long enough for the years around TODAY to lie within it; a
 * case that is about its end or beginning replaces these days.
 */
const half = { valid_from: at('2024-01-01'), valid_to: at('2030-12-31') }
/** Done to what was due by this day, before the lease changes. */
type Done = 'Pay' | 'DeletePayment' | 'order'
interface Case {
  case: string
  had: Term[]
  /** Its last day, before it changes. */
  until?: string
  done?: [Done, string]
  /**
   * Gets the terms as they are stored, with their ids, and returns what is changed in the form.
   * Spreading a term keeps its id; a new yearly or monthly without one is another term.
   */
  now: (terms: Term[]) => Partial<Rental> | { payments: Term[] }
  /** Payments of this year after the change, and what is offered. */
  made: string[]
  offered?: string[]
}
/**
 * The fifth of January to June, all of them due by TODAY, with an optional mark such as ' paid'.
 * rest6 holds the other half of the year, which is still to come.
 */
const months6 = (price: number, mark = '') => [1, 2, 3, 4, 5, 6].map(month => `2026-0${month}-05 ${price}${mark}`)
const rest6 = (price: number) => ['07', '08', '09', '10', '11', '12'].map(month => `2026-${month}-05 ${price}`)

/**
 * Cases for one test: had is agreed first, something may be done to what was due, then now changes
 * the lease. made are the lines of 2026 and offered those that wait for a decision, with the
 * reason and the part that is covered already.
 */
const CASES: Case[] = [
  {
    case: 'a notice ends the months after it',
    had: [monthly('2026-01-05', 100)],
    // The notice ends the lease on 30 June. The six months before stay, 5 July comes just after
    // the end and is offered, and nothing is asked for from August on.
    now: () => ({ notice_period_start_date: at('2026-01-01'), notice_period_end_date: at('2026-06-30') }),
    made: months6(100),
    offered: ['2026-07-05 100 afterEnd'],
  },
  {
    case: 'an earlier end',
    had: [yearly('2026-10-01', 1200)],
    // The rent of 1 October would fall due nine months after the new end. It isn't made, but may
    // still be owed for the last year, so it is offered as afterEnd.
    now: () => ({ valid_to: at('2025-12-31') }),
    made: [],
    offered: ['2026-10-01 1200 afterEnd'],
  },
  {
    case: 'a later beginning',
    had: [yearly('2025-03-01', 500)],
    // 1 March lies before the new beginning, but was due under the lease as it stood then, and
    // stays.
    now: () => ({ valid_from: at('2026-06-01') }),
    made: ['2026-03-01 500'],
  },
  {
    case: 'renewed in place for the years to come',
    had: [yearly('2026-03-01', 500), yearly('2026-11-01', 700)],
    // The new dates begin in 2027. Both instalments of 2026 belong to the agreement before that:
    // the overdue one of March as well as the one of November, which nobody has written down yet.
    now: () => ({ valid_from: at('2027-01-01'), valid_to: at('2031-12-31') }),
    made: ['2026-03-01 500', '2026-11-01 700'],
  },
  {
    case: 'the same at another price',
    had: [yearly('2026-03-01', 500), yearly('2026-11-01', 700)],
    // The price of 900 comes together with a beginning in 2027, so 2026 still costs 500 and 700.
    now: terms => ({
      valid_from: at('2027-01-01'),
      payments: terms.map(term => ({ ...term, payment_price: 900 })),
    }),
    made: ['2026-03-01 500', '2026-11-01 700'],
  },
  {
    case: 'renewed in place some time after its end: what fell due just after that is still offered',
    had: [yearly('2024-05-01', 1200)],
    until: '2026-04-30',
    // The lease had ended on 30 April and begins again in September, so 1 May lies in the gap, a
    // day after the old end. The renewal must neither make this payment nor drop the question
    // about it.
    now: () => ({ valid_from: at('2026-09-01'), valid_to: at('2031-12-31') }),
    made: [],
    offered: ['2026-05-01 1200 afterEnd'],
  },
  { case: 'a term taken out', had: [yearly('2026-10-01', 1200)], now: () => ({ payments: [] }), made: [] },
  {
    case: 'the same, overdue already',
    had: [yearly('2026-03-01', 1200)],
    // The same change as before, but here the rent was due on 1 March. Taking the term out reaches
    // what is to come, not what is overdue.
    now: () => ({ payments: [] }),
    made: ['2026-03-01 1200'],
  },
  {
    case: 'the same, beside one that stays',
    had: [yearly('2026-03-01', 500), yearly('2026-11-01', 700)],
    // The first term is dropped and the second kept with its id. The first was due in March
    // already, so 2026 still has both.
    now: ([, second]) => ({ payments: [second!] }),
    made: ['2026-03-01 500', '2026-11-01 700'],
  },
  {
    case: 'a term entered anew with another day',
    had: [yearly('2026-10-01', 1200)],
    // The new term has no id and replaces the old one, so 15 October takes the place of 1 October
    // and the year isn't asked for twice.
    now: () => ({ payments: [yearly('2026-10-15', 1200)] }),
    made: ['2026-10-15 1200'],
  },
  {
    case: 'a term entered anew with another day, overdue already',
    had: [yearly('2026-03-01', 1200)],
    // 1 March was overdue before the change and stays. The new term of 15 March would ask for the
    // same year again, and so begins with the next.
    now: () => ({ payments: [yearly('2026-03-15', 1200)] }),
    made: ['2026-03-01 1200'],
  },
  {
    case: 'the same, paid already',
    had: [yearly('2026-03-01', 1200)],
    done: ['Pay', '2026-03'],
    // The year was paid in March. The new term falls due in October of the same year and must not
    // ask for it a second time.
    now: () => ({ payments: [yearly('2026-10-15', 1200)] }),
    made: ['2026-03-01 1200 paid'],
  },
  {
    case: 'an ordered payment whose term is gone stays in sight',
    had: [yearly('2026-10-01', 1200)],
    done: ['order', '2026-10'],
    // The bank has been told, so the payment can't vanish with its term; it stays listed and is
    // marked as gone.
    now: () => ({ payments: [] }),
    made: ['2026-10-01 1200 ordered gone'],
  },
  {
    case: 'unpaid months become a year',
    had: [monthly('2026-01-05', 100)],
    // Six months of 100 were due, so 600 of the year's 1,200 are accounted for, paid or not. The
    // October rent is offered with 600 covered, which leaves 600.
    now: ([term]) => ({ payments: [yearly('2026-10-01', 1200, term!.id)] }),
    made: months6(100),
    offered: ['2026-10-01 1200 covered 600'],
  },
  {
    case: 'the same, and the lease ends before that: nobody knows whether the rest is owed',
    had: [monthly('2026-01-05', 100)],
    // The end on 20 September comes before the new due day. The covered sum is the same 600, but
    // the reason becomes afterEnd.
    now: ([term]) => ({ payments: [yearly('2026-10-01', 1200, term!.id)], valid_to: at('2026-09-20') }),
    made: months6(100),
    offered: ['2026-10-01 1200 afterEnd 600'],
  },
  {
    case: 'paid months become a year',
    had: [monthly('2026-01-05', 100)],
    done: ['Pay', '2026-06'],
    // Paid months count as unpaid ones do: 6 × 100 are covered, and the months themselves stay as
    // they are.
    now: ([term]) => ({ payments: [yearly('2026-10-01', 1200, term!.id)] }),
    made: months6(100, ' paid'),
    offered: ['2026-10-01 1200 covered 600'],
  },
  {
    case: 'an unpaid year becomes months, its first day left as it was',
    had: [yearly('2024-03-05', 1200)],
    // The year's 1,200 were due on 5 March. The months would begin on the same day, but 2026 is
    // asked for already, so none of them is made this year.
    now: ([term]) => ({ payments: [monthly('2024-03-05', 100, term!.id)] }),
    made: ['2026-03-05 1200'],
  },
  {
    case: 'a year that is due today becomes two halves from next year on',
    had: [yearly(TODAY, 1200)],
    // What is due today counts as due. It stays, although the term is replaced on the same day,
    // and the halves begin in April 2027.
    now: () => ({ payments: [yearly('2027-04-01', 600), yearly('2027-10-01', 600)] }),
    made: [`${TODAY} 1200`],
  },
  {
    case: 'a paid year becomes months',
    had: [yearly('2026-03-01', 1200)],
    done: ['Pay', '2026-06'],
    // The months from November on belong to a year that was paid in March, so neither November nor
    // December is asked for.
    now: ([term]) => ({ payments: [monthly('2026-11-05', 100, term!.id)] }),
    made: ['2026-03-01 1200 paid'],
  },
  {
    case: 'a year that somebody has removed becomes months',
    had: [yearly('2026-10-01', 1200)],
    done: ['DeletePayment', '2026-10'],
    // Deleting a payment settles its year. The months that follow must not bring the rent back
    // under another period.
    now: ([term]) => ({ payments: [monthly('2026-07-05', 100, term!.id)] }),
    made: [],
  },
  {
    case: 'the same becomes halves',
    had: [yearly('2026-10-01', 1200)],
    done: ['DeletePayment', '2026-10'],
    // The first half keeps the id of the removed year and the second is new. Both belong to the
    // year that was settled, so neither is made.
    now: ([term]) => ({ payments: [{ ...term!, payment_price: 600 }, yearly('2026-11-01', 600)] }),
    made: [],
  },
  {
    case: 'months become a year after all so far were removed: only the others are owed',
    had: [monthly('2026-01-05', 100)],
    done: ['DeletePayment', '2026-06'],
    // The deleted months of January to June count as settled with 600, exactly as if they had been
    // paid. The year asks for the other 600.
    now: ([term]) => ({ payments: [yearly('2026-10-01', 1200, term!.id)] }),
    made: [],
    offered: ['2026-10-01 1200 covered 600'],
  },
  {
    case: 'two halves become a whole after the first was paid',
    had: [yearly('2026-03-01', 500), yearly('2026-09-01', 500)],
    done: ['Pay', '2026-06'],
    // 500 were paid in March. The second term now stands for the whole year, so its 1,000 are
    // offered with 500 covered.
    now: ([, second]) => ({ payments: [{ ...second!, payment_price: 1000 }] }),
    made: ['2026-03-01 500 paid'],
    offered: ['2026-09-01 1000 covered 500'],
  },
  {
    case: 'a new price holds for all that is unpaid',
    had: [monthly('2026-01-05', 100)],
    done: ['Pay', '2026-06'],
    // No day is named for the new price, so it holds from today: the paid months keep 100, and
    // July to December cost 150.
    now: ([term]) => ({ payments: [{ ...term!, payment_price: 150 }] }),
    made: [...months6(100, ' paid'), ...rest6(150)],
  },
  {
    case: 'a new price that holds since April makes one supplement for the months since then',
    had: [monthly('2026-01-05', 100)],
    done: ['Pay', '2026-06'],
    // April, May and June were paid with 100 and cost 150 since 1 April. The difference is 3 × 50
    // = 150, offered as one sum with today's day.
    now: ([term]) => ({ payments: [{ ...term!, payment_price: 150, raised_since: at('2026-04-01') }] }),
    made: [...months6(100, ' paid'), ...rest6(150)],
    offered: ['2026-06-15 150 raised'],
  },
  {
    case: 'a later day moves what is still to come',
    had: [yearly('2024-10-01', 1200)],
    // Neither day has come yet this year, so the payment simply moves from 1 October to 1
    // November.
    now: ([term]) => ({ payments: [yearly('2024-11-01', 1200, term!.id)] }),
    made: ['2026-11-01 1200'],
  },
  {
    case: 'nothing moves into the past',
    had: [yearly('2024-10-01', 1200)],
    // 1 May has passed this year. If the payment moved there, it would be overdue at once, so 2026
    // keeps 1 October.
    now: ([term]) => ({ payments: [yearly('2024-05-01', 1200, term!.id)] }),
    made: ['2026-10-01 1200'],
  },
  {
    case: 'what was due stays due, though nobody has opened its month',
    had: [yearly('2026-03-01', 1200)],
    // The term now begins in 2027 and nothing was generated before. The debt of 1 March follows
    // from the former agreement, not from a stored payment.
    now: ([term]) => ({ payments: [yearly('2027-05-01', 1200, term!.id)] }),
    made: ['2026-03-01 1200'],
  },
  {
    case: 'a term that begins next year is still due this autumn',
    had: [yearly('2026-10-01', 1200)],
    // The first day moves to May 2027, which would leave 2026 without rent. The former day
    // therefore still holds for this autumn.
    now: ([term]) => ({ payments: [yearly('2027-05-01', 1200, term!.id)] }),
    made: ['2026-10-01 1200'],
  },
  {
    case: 'two terms change their days after one was paid',
    had: [yearly('2026-03-01', 500), yearly('2026-09-01', 700)],
    done: ['Pay', '2026-06'],
    // The two terms exchange their days. The first is paid for 2026 and stays; the second would
    // move to 1 March, which has passed, and so keeps 1 September.
    now: ([first, second]) => ({
      payments: [yearly('2026-09-01', 500, first!.id), yearly('2026-03-01', 700, second!.id)],
    }),
    made: ['2026-03-01 500 paid', '2026-09-01 700'],
  },
  {
    case: 'a term added to an old lease asks for the year before',
    had: [],
    // The lease is old but its terms are new. Of the days that have passed, the two within a year
    // before TODAY are offered, September 2025 and March 2026; those further back aren't asked
    // about. September 2026 is simply due.
    now: () => ({ payments: [yearly('2024-03-01', 500), yearly('2024-09-01', 500)] }),
    made: ['2026-09-01 500'],
    offered: ['2025-09-01 500 enteredLate', '2026-03-01 500 enteredLate'],
  },
  {
    case: 'what was sent for the year covers the halves that it is split into',
    had: [yearly('2026-10-01', 1200)],
    done: ['order', '2026-10'],
    // 1,200 were ordered for the year, and the two halves of 600 add up to that, so the second
    // isn't asked for.
    now: ([term]) => ({ payments: [{ ...term!, payment_price: 600 }, yearly('2026-11-01', 600)] }),
    made: ['2026-10-01 1200 ordered'],
  },
  {
    case: 'halves become quarters after the first was sent: one quarter is covered, and only one',
    had: [yearly('2026-03-01', 600), yearly('2026-10-01', 600)],
    done: ['order', '2026-03'],
    // 600 were ordered in March. The first quarter takes 300 of them and the one of October the
    // other 300; November and December are made in full.
    now: ([first, second]) => ({
      payments: [
        { ...first!, payment_price: 300 },
        { ...second!, payment_price: 300 },
        yearly('2026-11-01', 300),
        yearly('2026-12-01', 300),
      ],
    }),
    made: ['2026-03-01 600 ordered', '2026-11-01 300', '2026-12-01 300'],
  },
  {
    case: 'halves become one after the first was sent: the rest is offered',
    had: [yearly('2026-10-01', 600), yearly('2026-11-01', 600)],
    done: ['order', '2026-10'],
    // Just October was ordered, as the range ends there. The one term left costs 1,200, of which
    // 600 were sent, so 600 are offered as a raise.
    now: ([term]) => ({ payments: [{ ...term!, payment_price: 1200 }] }),
    made: ['2026-10-01 600 ordered'],
    offered: ['2026-10-01 600 raised'],
  },
  {
    case: 'rent that is raised and divided into halves at once asks for no half of a year before',
    had: [yearly('2024-03-01', 1200)],
    // The 1,200 due in March were the rent of the whole year under the old agreement. The new half
    // of October would ask for part of that year again, so it starts with the next one.
    now: ([term]) => ({ payments: [{ ...term!, payment_price: 700 }, yearly('2024-10-01', 700)] }),
    made: ['2026-03-01 1200'],
  },
  {
    case: 'a year that was paid is raised since January and becomes months from next year on',
    had: [yearly('2024-03-01', 1200)],
    done: ['Pay', '2026-06'],
    // Twelve months of 110 are 1,320 a year. Raised since January, 2026 lacks 120 to the 1,200
    // that were paid, though the months themselves begin in 2027.
    now: ([term]) => ({ payments: [{ ...monthly('2027-01-05', 110, term!.id), raised_since: at('2026-01-01') }] }),
    made: ['2026-03-01 1200 paid'],
    offered: ['2026-03-01 120 raised'],
  },
]

test.each(CASES)('payments follow their lease: $case', async ({ had, until, done, now, made, offered = [] }) => {
  clear()
  const _id = await lease({ ...half, ...(until && { valid_to: at(until) }), payments: had })
  if (done) {
    // Payments have to be written down before something can be done to them. The range ends with
    // the month that the case names, so later ones stay unwritten.
    await generate('2026-01', done[1])
    const due = await list('2026-01', done[1])
    // An order goes to the bank for the range as a whole. Pay and DeletePayment are called for
    // each payment, and the word in the case is the end of the method's name.
    if (done[0] === 'order')
      await jana.call('Orvana_Rentals_GenerateAboForAllPayments', { ...months('2026-01', done[1]), today: new Date() })
    else for (const { _id } of due) await jana.call(`Orvana_Rentals_${done[0]}`, { _id })
  }
  await change(_id, now(Rentals.findOne(_id)!.payments as Term[]))
  // The second round comes after the lease has been saved unchanged. It has to show the same
  // payments and offers, which catches a change that is worked out anew with each save.
  for (const again of [false, true]) {
    await generate('2026-01', '2026-12')
    const marks = ({ paid, ordered, isGone }: ListedPayment) =>
      [paid && 'paid', ordered && 'ordered', isGone && 'gone'].filter(Boolean).map(mark => ` ${mark}`)
    const payments = await list('2026-01', '2026-12')
    const lines = payments.map(each => `${dayOf(each.payment_date)} ${each.price}${marks(each).join('')}`)
    expect(lines, again ? 'saved again' : 'at once').toEqual(made)
    // Asking for December alone brings the open offers of earlier months too.
    const offers = await jana.call<OfferedPayment[]>('Orvana_Rentals_GetOfferedPayments', months('2026-12'))
    expect(
      offers.map(({ payment_date, price, doubt, covered }) =>
        [dayOf(payment_date), price, doubt, covered || ''].join(' ').trim(),
      ),
    ).toEqual(offered)
    await change(_id, {})
  }
})

// Rent of one year, what is paid of it and what it costs afterwards. overdue is what the farm owes
// by 1 August, missing what is still offered, and over what was paid too much. A sum that isn't
// named is expected to be undefined.
test.each([
  ['a part of the rent typed by hand leaves the rest owed', 5000, 2000, 5000, { overdue: 3000, missing: 3000 }],
  ['all of it leaves nothing', 5000, 5000, 5000, {}],
  ['a lease that became cheaper after it was paid was overpaid', 4000, 4000, 3000, { over: 1000 }],
  ['one that became dearer owes the difference', 4000, 4000, 4500, { overdue: undefined, missing: 500 }],
])('%s', async (_, price, paid, later, { overdue, missing, over }: Partial<Record<string, number | undefined>>) => {
  clear()
  const _id = await lease({ ...half, payments: [yearly('2026-07-01', price)] })
  // The payment is typed by hand on the due day, so it may be less than the instalment: 2,000 of
  // 5,000 leave 3,000.
  await jana.call('Orvana_Rentals_GeneratePayment', { rental_id: _id, payment_date: at('2026-07-01'), price: paid })
  for (const payment of await list('2026-07')) await jana.call('Orvana_Rentals_Pay', { _id: payment._id })
  const [term] = Rentals.findOne(_id)!.payments
  // Saving with the same price would add nothing to these cases, so that is skipped.
  if (later !== price) await change(_id, { payments: [{ ...term!, payment_price: later }] })
  const owed = await jana.call<{ price: number } | undefined>('Orvana_Rentals_GetOverdue', { before: at('2026-08-01') })
  const [offer] = await jana.call<OfferedPayment[]>('Orvana_Rentals_GetOfferedPayments', months('2026-12'))
  // A raised offer already has the difference as its price: 4,500 − 4,000 = 500. For any other
  // offer the covered part has to be taken off first.
  const rest = offer && (offer.doubt === 'raised' ? offer.price : restOfOffer(offer))
  const [payment] = await list('2026-07')
  // The raise of 500 is offered but not overdue, because it hasn't been decided on. Paid in part,
  // the rest is both.
  expect([owed?.price, rest, payment?.over]).toEqual([overdue, missing, over])
  const next = await jana.call<NextPayment[]>('Orvana_Rentals_GetNextPayments', { rental_id: _id })
  // The page of a single lease works the rest out by another method, and has to come to the same
  // sum.
  expect(next.find(({ isRest }) => isRest)?.price, 'in the lease itself').toBe(missing)
})

test('what was paid too much is told also once a dearer rent is agreed for next year', async () => {
  clear()
  const _id = await lease({ ...half, payments: [yearly('2026-07-01', 4000)] })
  await generate('2026-07')
  for (const payment of await list('2026-07')) await jana.call('Orvana_Rentals_Pay', { _id: payment._id })
  // The first change makes the year cheaper since January, so 1,000 of the 4,000 were too much.
  // The second is agreed for 2027 and must not be measured against the payment of 2026.
  for (const [payment_price, since] of [
    [3000, '2026-01-01'],
    [5000, '2027-01-01'],
  ] as const) {
    const [term] = Rentals.findOne(_id)!.payments
    await change(_id, { payments: [{ ...term!, payment_price, raised_since: at(since) }] })
  }
  expect((await list('2026-07')).map(({ over }) => over)).toEqual([1000])
})

// The costs are those of the three Octobers from 2024 to 2026. The first two are overdue; the
// third is still to come and takes the new price in all cases.
test.each([
  ['a dearer one from today on', 6000, undefined, [5000, 5000, 6000]],
  ['a cheaper one from today on', 4000, undefined, [5000, 5000, 4000]],
  ['one that holds since last autumn', 6000, '2025-10-01', [5000, 6000, 6000]],
])('rent that is overdue costs what it did then, whatever the new price is: %s', async (_, price, since, costs) => {
  clear()
  const _id = await lease({ ...half, payments: [yearly('2024-10-01', 5000)] })
  const [term] = Rentals.findOne(_id)!.payments
  // raised_since is added just where a day is given. Since 1 October 2025 includes that very day,
  // so the rent due then costs 6,000 in the last case.
  await change(_id, { payments: [{ ...term!, payment_price: price, ...(since && { raised_since: at(since) }) }] })
  // A save that touches no price follows, since the former prices have to survive it.
  await change(_id, { note: 'beze změny' })
  // One call covers at most a year, hence three of them.
  for (const year of [2024, 2025, 2026]) await generate(`${year}-01`, `${year}-12`)
  expect((await list('2024-01', '2026-12')).map(payment => payment.price)).toEqual(costs)
  const owed = await jana.call<{ price: number }>('Orvana_Rentals_GetOverdue', { before: at(TODAY) })
  // The sum of the two overdue years: 5,000 + 5,000 where the price changes today, 5,000 + 6,000
  // where it holds since last autumn.
  expect(owed.price).toBe(costs[0]! + costs[1]!)
})

test('a price that is typed again as it was leaves what was due since it was raised', async () => {
  clear()
  const _id = await lease({ ...half, payments: [yearly('2024-10-01', 10_000)] })
  // raised_since is taken off the stored term, as in a form where just the price is typed. The
  // price then counts from the day of saving.
  const cost = (payment_price: number) => {
    const { raised_since: _, ...term } = Rentals.findOne(_id)!.payments[0]!
    return change(_id, { payments: [{ ...term, payment_price }] })
  }
  await cost(12_000)
  // In December the same 12,000 are typed again. If that counted as a new price from December on,
  // the rent of 1 October would fall back to 10,000.
  vi.setSystemTime('2026-12-05T09:00Z')
  await cost(12_000)
  await generate('2026-10')
  // The clock goes back before the check, so a failure doesn't leave later tests in December.
  vi.setSystemTime(`${TODAY}T09:00Z`)
  expect(await told('2026-10')).toEqual(['2026-10-01 12000'])
})

test('an instalment that was taken out by mistake and is entered again is owed once a year', async () => {
  clear()
  const _id = await lease({ ...half, payments: [yearly('2026-03-01', 500), yearly('2026-11-01', 700)] })
  // The first term, due in March, is cut off. It comes back without its id, so to the server it is
  // a new one with the same day and price.
  await change(_id, { payments: Rentals.findOne(_id)!.payments.slice(1) })
  await change(_id, { payments: [yearly('2026-03-01', 500), ...Rentals.findOne(_id)!.payments] })
  await generate('2026-01', '2026-12')
  // 2027 shows that both terms run on as usual, while March 2026 was asked for once and nothing is
  // left to decide.
  await generate('2027-01', '2027-12')
  expect(await told('2026-01', '2027-12')).toEqual([
    '2026-03-01 500',
    '2026-11-01 700',
    '2027-03-01 500',
    '2027-11-01 700',
  ])
  expect(await offersOf('2027-12')).toEqual([])
})

test('of a rent that was paid in part what is overdue stays the same when the price changes, and sinks with each payment', async () => {
  clear()
  const _id = await lease({ ...half, payments: [yearly('2026-03-01', 5000)] })
  // Returns the overdue sum and the rest of the first offer. Both describe the same debt and have
  // to stay equal after each step.
  const owed = async () => {
    const overdue = await jana.call<{ price: number }>('Orvana_Rentals_GetOverdue', { before: at(TODAY) })
    const [offer] = await jana.call<OfferedPayment[]>('Orvana_Rentals_GetOfferedPayments', months('2026-06'))
    return [overdue.price, restOfOffer(offer!)]
  }
  const pay = (day: string, price: number) =>
    jana.call('Orvana_Rentals_GeneratePayment', { rental_id: _id, payment_date: at(day), price })
  // The price holds from today on, since raised_since is left out of the form.
  const cost = (payment_price: number) => {
    const { raised_since: _, ...term } = Rentals.findOne(_id)!.payments[0]!
    return change(_id, { payments: [{ ...term, payment_price }] })
  }
  await pay('2026-03-01', 2000)
  for (const payment of await list('2026-03')) await jana.call('Orvana_Rentals_Pay', { _id: payment._id })
  // 5,000 due in March less 2,000 paid are 3,000. The later prices of 6,000 and 4,000 don't touch
  // that; the payment of 1,000 in between brings it down to 2,000.
  expect(await owed()).toEqual([3000, 3000])
  await cost(6000)
  expect(await owed(), 'dearer from today on').toEqual([3000, 3000])
  await pay('2026-06-14', 1000)
  for (const payment of await list('2026-06')) await jana.call('Orvana_Rentals_Pay', { _id: payment._id })
  expect(await owed(), 'another part paid').toEqual([2000, 2000])
  await cost(4000)
  expect(await owed(), 'changed once more').toEqual([2000, 2000])
})

// The typed parts and what the next instalment gets of them. Rent of 1,000 in October falls to
// 800: 900 leave 100, and 1,000 in two or three parts leave 200.
test.each([
  ['one that was more than it costs now', [900], 100],
  ['two that made it up', [600, 400], 200],
  ['three that made it up', [600, 100, 300], 200],
])('a rent that becomes cheaper leaves to the next what was paid ahead in parts: %s', async (_, parts, left) => {
  clear()
  const rental_id = await lease({ ...half, payments: [yearly('2026-10-01', 1000), yearly('2026-12-01', 500)] })
  // The parts are typed for the same day. again: true keeps the later ones from being refused as a
  // repetition.
  for (const price of parts)
    await jana.call('Orvana_Rentals_GeneratePayment', { rental_id, payment_date: at(TODAY), price, again: true })
  const [first, second] = Rentals.findOne(rental_id)!.payments
  await change(rental_id, { payments: [{ ...first!, payment_price: 800 }, second] })
  // The October instalment is paid in full and no longer offered. What remains open is December
  // with its 500, less what was left over.
  expect(await coverageOf()).toEqual([[500, left]])
})

test('what was added to a part of a rent becomes the whole once that part is deleted', async () => {
  clear()
  const rental_id = await lease({ ...half, payments: [yearly('2026-03-01', 1000)] })
  // 300 are typed some days before the due day, so the March rent is offered with a rest of 700,
  // which is then accepted.
  await jana.call('Orvana_Rentals_GeneratePayment', { rental_id, payment_date: at('2026-02-20'), price: 300 })
  await accept({ ...(await offersOf())[0]!, price: 700 })
  expect(await told('2026-01', '2026-12')).toEqual(['2026-02-20 300', '2026-03-01 700'])
  // Without the 300 the year would lack them. The accepted payment hasn't been paid or ordered
  // yet, so it can grow from 700 to 1,000.
  await jana.call('Orvana_Rentals_DeletePayment', (await list('2026-02'))[0])
  expect(await told('2026-01', '2026-12')).toEqual(['2026-03-01 1000'])
})

// After the parts, last makes up the 1,000: a number is typed by hand, the two words accept the
// offered rest and then pay or order it.
test.each([
  ['the rest is typed too', [300], 700],
  ['two more are typed', [300, 200], 500],
  ['the rest was offered and paid', [300], 'accept'],
  ['the rest was offered and ordered', [300], 'order'],
])('a part of a rent that is deleted is owed again: %s', async (_, parts, last) => {
  clear()
  const rental_id = await lease({ ...half, payments: [yearly('2026-03-01', 1000)] })
  const type = async (price: number, i: number) => {
    // The clock moves on by a minute for each sum, so that the payments are created one after
    // another and not all at the same moment. The days in May differ too, and the first listed is
    // the first typed.
    vi.setSystemTime(new Date(`${TODAY}T09:0${i + 1}Z`))
    const typed = { rental_id, price, payment_date: at(`2026-05-0${i + 1}`), paid_on: at('2026-05-20') }
    await jana.call('Orvana_Rentals_GeneratePayment', typed)
  }
  for (const [i, price] of parts.entries()) await type(price, i)
  vi.setSystemTime(new Date(`${TODAY}T09:05Z`))
  if (typeof last === 'number') await type(last, 5)
  else {
    // The offer comes with its full price, of which 300 are covered, so 700 has to be named. The
    // payment made from it carries the term's own day in March.
    await accept({ ...(await offersOf())[0]!, price: 700 })
    // The range of abo starts in January, so ordering up to May includes the payment of March.
    if (last === 'order') await abo('2026-05')
    else await jana.call('Orvana_Rentals_Pay', { _id: (await list('2026-03'))[0]!._id })
  }
  const owed = async () =>
    (await jana.call<{ price: number } | undefined>('Orvana_Rentals_GetOverdue', { before: at(TODAY) }))?.price ?? 0
  const before = await owed()
  await jana.call('Orvana_Rentals_DeletePayment', (await list('2026-05'))[0])
  vi.setSystemTime(new Date(`${TODAY}T09:00Z`))
  // Nothing is owed before; afterwards the deleted 300 are. This differs from the case above where
  // the accepted rest was still open: what was paid or ordered can't grow, so the 300 are offered
  // with 700 covered.
  expect([before, await owed(), await coverageOf()]).toEqual([0, 300, [[1000, 700]]])
})

test('what was typed for a dearer price and is deleted leaves that to be decided again', async () => {
  clear()
  const rental_id = await lease({ ...half, payments: [yearly('2026-03-01', 1000)] })
  // The minute serves twice: it sets the clock, so the second sum is created later, and it gives
  // the day in May.
  const type = (price: number, minute: number) => {
    vi.setSystemTime(new Date(`${TODAY}T09:0${minute}Z`))
    const payment_date = at(`2026-05-0${minute}`)
    return jana.call('Orvana_Rentals_GeneratePayment', { rental_id, price, payment_date })
  }
  // The 1,000 settle the year at its first price. The raise to 1,200 since January then asks for
  // 200, which the second sum answers.
  await type(1000, 1)
  const [term] = Rentals.findOne(rental_id)!.payments
  await change(rental_id, { payments: [{ ...term!, payment_price: 1200, raised_since: at('2026-01-01') }] })
  const offers = await offersOf()
  await type(200, 2)
  const decided = await offersOf()
  // The payment of 2 May is the one of 200. Once it is gone, the offers have to equal those before
  // it was typed, in every field.
  await jana.call('Orvana_Rentals_DeletePayment', (await list('2026-05'))[1])
  vi.setSystemTime(new Date(`${TODAY}T09:00Z`))
  expect([offers.map(({ doubt }) => doubt), decided, await offersOf()]).toEqual([['raised'], [], offers])
})

test('a part of a rent stays with it, though a month that is agreed later costs as much', async () => {
  clear()
  // Rent of 1,200 was due on 10 June, and 100 were paid five days before.
  const _id = await lease({ ...half, payments: [yearly('2026-06-10', 1200)] })
  const owed = async () =>
    (await jana.call<{ price: number }>('Orvana_Rentals_GetOverdue', { before: at(TODAY) })).price
  await jana.call('Orvana_Rentals_GeneratePayment', { rental_id: _id, payment_date: at('2026-06-05'), price: 100 })
  for (const payment of await list('2026-06')) await jana.call('Orvana_Rentals_Pay', { _id: payment._id })
  const before = await owed()
  // A term of 100 a month begins in July, exactly the sum that was typed. If the 100 were matched
  // by amount, they would move to July and the overdue sum would rise from 1,100 to 1,200.
  await change(_id, { payments: [monthly('2026-07-05', 100)] })
  expect([before, await owed()]).toEqual([1100, 1100])
})

// What the lease holds, the price that the list is to show and, in the last case, a price that
// follows next year. There total_price already says 15,000, but 12,000 are paid until 2027.
test.each([
  ['its instalments, where nothing else has a price', {}, 12_000],
  ['the sum agreed for the whole', { total_price: 9000 }, 9000],
  ['its parcels', { total_price: 500, plats: [{ plat_code: '1', overlay_area: 100, price: 5 }] }, 500],
  ['what holds until its price changes next year', { total_price: 15_000 }, 12_000, 15_000],
])('the list says that a lease costs %s', async (_, values: Partial<Rental>, price, next?: number) => {
  clear()
  const _id = await lease({ ...values, payments: [yearly('2026-10-01', 12_000)] })
  const [term] = Rentals.findOne(_id)!.payments
  if (next) await change(_id, { payments: [{ ...term!, payment_price: next, raised_since: at('2027-01-01') }] })
  const asked = { page: 1, itemsPerPage: 10 }
  const { items } = await jana.call<{ items: ListedRental[] }>('Orvana_Rentals_GetRentals', asked)
  // The third case has a parcel of 100 at 5, which gives 500; its instalments of 12,000 don't
  // decide where parcels have a price. Both columns of the list must agree.
  expect(items.map(({ price: land, total_price }) => [land, total_price])).toEqual([[price, price]])
})

test('an offer is accepted or dismissed once, and stays so whatever becomes of the lease', async () => {
  clear()
  const _id = await lease({ ...half, payments: [monthly('2026-01-05', 100)] })
  await generate('2026-01', '2026-02')
  for (const payment of await list('2026-01', '2026-02')) await jana.call('Orvana_Rentals_Pay', { _id: payment._id })
  const [term] = Rentals.findOne(_id)!.payments
  // The monthly term becomes a yearly one with the same id, and a second is added. The lease ends
  // on 20 August, between the two days, so both are left to be decided on.
  const payments = [yearly('2026-08-01', 1000, term!.id), yearly('2026-09-01', 500)]
  await change(_id, { valid_to: at('2026-08-20'), payments })
  const offers = () => jana.call<OfferedPayment[]>('Orvana_Rentals_GetOfferedPayments', months('2026-12'))
  const [first, second] = await offers()
  const { term_id, period, payment_date } = first!
  // An offer can be accepted with another price. term_id and period tell which instalment the 250
  // are meant for, so a second attempt is recognised and refused.
  const accepted = { rental_id: _id, term_id, period, payment_date, price: 250 }
  await jana.call('Orvana_Rentals_GeneratePayment', accepted)
  await expect(jana.call('Orvana_Rentals_GeneratePayment', accepted)).rejects.toMatchObject({ error: 409 })
  // The loop runs once for each of the five letters. Dismissing the same offer repeatedly neither
  // fails nor changes what the first call has done.
  for (const _ of 'twice')
    await jana.call('Orvana_Rentals_DismissOffer', { rental_id: _id, term_id: second!.term_id, period: '2026' })
  await change(_id, { note: 'beze změny' })
  await generate('2026-01', '2026-12')
  // January and February were paid, so March to June remain of the months. The accepted 250 stand
  // for August, and September stays dismissed although the lease was saved again.
  expect([await offers(), await told('2026-03', '2026-12')]).toEqual([[], [...months6(100).slice(2), '2026-08-01 250']])
})

test('what was paid and taken back is owed as the lease stands then', async () => {
  clear()
  const _id = await lease({ ...half, payments: [yearly('2026-10-01', 1200)] })
  // Generates October, marks its payment as paid and returns its id, for the first round and again
  // after the price has changed.
  const paid = async () => {
    await generate('2026-10')
    const [payment] = await list('2026-10')
    await jana.call('Orvana_Rentals_Pay', { _id: payment!._id })
    return { _id: payment!._id }
  }
  const first = await paid()
  const [term] = Rentals.findOne(_id)!.payments
  await change(_id, { payments: [{ ...term!, payment_price: 900 } as Term] })
  // While it was paid, the payment kept 1,200. Taken back, it is owed again and takes the price
  // that holds now, 900.
  expect(await jana.call('Orvana_Rentals_Unpay', first)).toBe(true)
  expect(await told('2026-10')).toEqual(['2026-10-01 900'])
  const again = await paid()
  await jana.call('Orvana_Rentals_DeleteRental', { _id })
  // The lease is deleted while its payment is marked as paid. Without the mark nothing keeps it,
  // so Unpay answers false and the bank gets nothing.
  expect(await jana.call('Orvana_Rentals_Unpay', again), 'nobody owes it').toBe(false)
  const abo = { ...months('2026-10'), today: new Date() }
  expect(await jana.call('Orvana_Rentals_GenerateAboForAllPayments', abo)).toBe('')
})

/**
 * Although the range starts with the named month, open offers of earlier months come too, which is
 * why December alone is enough for a year. Tests further up use these helpers as well: their
 * bodies run after the whole module has been loaded.
 */
const offersOf = (until = '2026-12') => jana.call<OfferedPayment[]>('Orvana_Rentals_GetOfferedPayments', months(until))
/** What is offered, each with what was paid of it. */
const coverageOf = async () => (await offersOf()).map(({ price, covered }) => [price, covered])
/**
 * term_id and period tie the payment to its instalment. To accept a different sum, tests pass a
 * copy of the offer with another price.
 */
const accept = ({ rental, term_id, period, payment_date, price }: OfferedPayment) =>
  jana.call('Orvana_Rentals_GeneratePayment', { rental_id: rental._id, term_id, period, payment_date, price })
/**
 * The range starts in January 2026, so it takes in whatever is unordered up to the end of the
 * named month.
 */
const abo = (month = '2026-10') =>
  jana.call<string>('Orvana_Rentals_GenerateAboForAllPayments', { ...months('2026-01', month), today: new Date() })

// The raise from 1,000 to 1,200 since January is owed once for the yearly term, 200. The monthly
// one was due six times by TODAY: 6 × 200 = 1,200.
test.each([
  ['a yearly price', yearly('2026-03-01', 1000), 200],
  ['a monthly price since January', monthly('2026-01-05', 1000), 1200],
])('a supplement for %s goes when that was mistyped, but not once it was sent', async (_, had, owed) => {
  clear()
  const _id = await lease({ ...half, payments: [had] })
  await generate('2026-01', '2026-06')
  // The rent is ordered at its first price, so a later raise can't change these payments and needs
  // a supplement.
  await abo('2026-06')
  const cost = (payment_price: number) =>
    change(_id, {
      payments: [{ ...Rentals.findOne(_id)!.payments[0]!, payment_price, raised_since: at('2026-01-01') }],
    })
  // Reads the collection itself, as a supplement is told from other payments by its field
  // supplements. Its parts are those of the periods that it makes dearer.
  const supplements = () =>
    Payments.find({ rental_id: _id, supplements: { $exists: true } })
      .fetch()
      .map(({ price }) => price)
  await cost(1200)
  const [offer] = await offersOf()
  expect(offer?.price).toBe(owed)
  await accept(offer!)
  await expect(accept(offer!)).rejects.toMatchObject({ error: 409 })
  expect([await offersOf(), supplements()]).toEqual([[], [owed]])
  // Half the raise leaves half the supplement, and the first price leaves none: until it is sent,
  // the supplement follows the price downwards without a new question.
  await cost(1100)
  expect(supplements()).toEqual([owed / 2])
  await cost(1000)
  expect([await offersOf(), supplements()]).toEqual([[], []])
  await cost(1200)
  await accept((await offersOf())[0]!)
  // Now the supplement goes to the bank. Back at 1,000 it stays as it was sent, and at 1,300 just
  // the part beyond 1,200 is offered, again half of what was owed.
  await abo('2026-06')
  await cost(1000)
  expect(supplements()).toEqual([owed])
  await cost(1300)
  expect((await offersOf()).map(({ price }) => price)).toEqual([owed / 2])
})

/**
 * All parcels share one cadastral area, so two leases speak of the same land exactly when the plat
 * codes agree.
 */
const parcels = (...codes: string[]) =>
  codes.map(plat_code => ({ plat_code, cadastral_community_code: '643205' })) as never
const people = (...names: string[]) => names.map(name => ({ type: 'FO', name })) as never

test.each(['before', 'after'])(
  'a joint lease that is divided %s the other half is entered is not paid anew',
  async when => {
    clear()
    // Two lenders, two parcels and 1,000 a year, which the bank has been told to pay as one sum
    // before the lease is divided.
    const joint = { ...half, lenders: people('Jan Novák', 'Eva Malá'), plats: parcels('1', '2') }
    const _id = await lease({ ...joint, contract_number: '1', payments: [yearly('2026-10-01', 1000)] })
    await generate('2026-10')
    await abo()
    const [term] = Rentals.findOne(_id)!.payments
    // One owner keeps the first parcel and 600; the other gets a lease of the second for 400.
    // Together that is the 1,000 already sent.
    const divide = () =>
      change(_id, {
        lenders: people('Jan Novák'),
        plats: parcels('1'),
        payments: [{ ...term!, payment_price: 600 }],
      })
    // Whoever enters the change may do it in either order. In between, the land or the money seems
    // to be there twice or not at all, and both ways must end alike.
    if (when === 'before') await divide()
    // The name is written with two spaces and capitals, and symbol and account differ, so the
    // co-owner has to be recognised in spite of that.
    const own = { ...half, lenders: people('Eva  MALÁ'), plats: parcels('2'), variable_symbol: '9' }
    await lease({ ...own, bank_account_number: '19-2000145399/0800', payments: [yearly('2026-10-01', 400)] })
    await generate('2026-10')
    if (when === 'after') await divide()
    await generate('2026-10')
    expect(await abo()).toBe('')
    // Her 400 are offered as fully covered: she had her part of the joint payment, and nothing is
    // sent.
    expect((await offersOf()).map(({ price, covered }) => [price, covered])).toEqual([[400, 400]])
    // somebody else on the same land has his own money
    await lease({ ...own, lenders: people('Petr Dub'), payments: [yearly('2026-10-01', 400)] })
    await generate('2026-10')
    expect(await abo()).toContain('AV:')
    // the next year is paid to both
    await generate('2027-10')
    // From 2027 on the coverage is used up. Three payments fall due, 600 for the divided lease and
    // 400 for each of the other two.
    expect((await told('2027-10')).sort()).toEqual(['2027-10-01 400', '2027-10-01 400', '2027-10-01 600'])
  },
)

/** A lease of two owners, each with a parcel, and what becomes of it when they part. */
async function jointLease(...payments: Term[]) {
  const lenders = people('Jan Novák', 'Eva Malá')
  const _id = await lease({ ...half, lenders, plats: parcels('1', '2'), payments })
  // The one who stays keeps 60 per cent: a term of 1,000 becomes 600. The terms keep their ids, so
  // they are changed and not replaced.
  const without = (term: RentalPaymentTerm) => ({ ...term, payment_price: term.payment_price * 0.6 })
  // What is left to the old lease can be given, for cases where the lenders or the parcels are
  // divided another way.
  const divide = (left: Partial<Rental> = { lenders: people('Jan Novák'), plats: parcels('1') }) =>
    change(_id, { ...left, payments: Rentals.findOne(_id)!.payments.map(without) })
  return { _id, divide }
}

test.each(['paid', 'unpaid'])(
  'what was due to a joint lease, %s or not, is no matter of one that a co-owner gets later',
  async done => {
    clear()
    const { divide } = await jointLease(yearly('2024-03-01', 1000))
    await generate('2025-03')
    await generate('2026-03')
    // Recorded before the lease is divided, to compare with at the end. The two Marches were due
    // to both owners together.
    const due = await told('2025-03', '2026-03')
    if (done === 'paid')
      for (const payment of await list('2025-03', '2026-03'))
        await jana.call('Orvana_Rentals_Pay', { _id: payment._id })
    const own = { ...half, lenders: people('Eva Malá'), plats: parcels('2'), payments: [yearly('2024-03-01', 400)] }
    await divide()
    // Submitted without the helper lease, so it keeps today as its day of entry. Its term names
    // March 2024, but those days belonged to the joint lease, and neither a payment nor an offer
    // may come of them.
    await jana.call('Orvana_Rentals_SubmitRental', own as never)
    await generate('2026-01', '2026-12')
    expect([await told('2025-03', '2026-12'), await offersOf()]).toEqual([due, []])
  },
)

// Each case says what remains of the joint lease, what the new one holds and, if something more
// happens, how the joint lease changes once again before the new one is entered.
test.each<[string, Partial<Rental>, Partial<Rental>, Partial<Rental>?]>([
  [
    'a co-owner with a lease of her own',
    { lenders: people('Jan Novák'), plats: parcels('1') },
    { lenders: people('Eva Malá'), plats: parcels('2') },
  ],
  [
    'an owner who has sold a parcel and inherited the other half of one',
    { plats: parcels('1') },
    { lenders: people('Jan Novák'), plats: parcels('1') },
  ],
  [
    'a co-owner, when the other one has parted with his son meanwhile,',
    { lenders: people('Jan Novák', 'Petr Novák'), plats: parcels('1') },
    { lenders: people('Eva Malá'), plats: parcels('2') },
    { lenders: people('Jan Novák') },
  ],
])('%s is asked for what was due since then, though that is written down late', async (_, left, own, later = {}) => {
  clear()
  const { _id, divide } = await jointLease(yearly('2024-10-01', 1000))
  // The joint lease is divided in June, before its October rent is due. The new lease is entered
  // on 5 October, four days after its own due day.
  await divide(left)
  vi.setSystemTime('2026-10-05T09:00Z')
  // The old lease is saved once more in between. What it looked like when it was divided in June
  // must still be known after that.
  await change(_id, { note: 'beze změny', ...later })
  const payments = [yearly('2026-10-01', 400)]
  await jana.call('Orvana_Rentals_SubmitRental', { ...half, ...own, valid_from: at(TODAY), payments } as never)
  const offers = await coverageOf()
  vi.setSystemTime(`${TODAY}T09:00Z`)
  // The 400 are asked about because the entry came late, and nothing is covered: the joint lease
  // had no longer been due for this share in October.
  expect(offers).toEqual([[400, 0]])
})

test('a lease of another share of a parcel owes its rent, also once the other one loses that parcel', async () => {
  clear()
  const { divide } = await jointLease(yearly('2024-03-01', 1000))
  const other = { ...half, lenders: people('Jan Novák'), plats: parcels('2'), payments: [yearly('2025-10-01', 400)] }
  // This lease stood beside the joint one since January 2025, on the second parcel. It is a share
  // of its own and hasn't come out of the division.
  await lease(other, '2025-01-10')
  await divide({ plats: parcels('1') })
  await generate('2026-10')
  // The joint lease loses the second parcel, but its money must not be counted for the other
  // lease, so the 400 are made in full.
  expect([await told('2026-10'), await offersOf()]).toEqual([['2026-10-01 400'], []])
})

/** 1,200 Kč a year for both, of which 480 are hers. */
const jointly = {
  inSpring: [yearly('2024-03-01', 1200)],
  inAutumn: [yearly('2024-10-01', 1200)],
  inHalves: [yearly('2024-03-01', 600), yearly('2024-10-01', 600)],
  monthly: [monthly('2024-01-05', 100)],
}
/**
 * Her part is 40 per cent in each rhythm: 480 of 1,200 a year, 240 of 600 for a half, 40 of 100 a
 * month. The days needn't be those of the joint lease.
 */
const hers = {
  inSpring: [yearly('2024-03-01', 480)],
  inAutumn: [yearly('2026-10-01', 480)],
  inHalves: [yearly('2024-03-01', 240), yearly('2024-10-01', 240)],
  monthly: [monthly('2026-01-05', 40)],
}
// The rhythm of the joint lease, that of her own and what she is still owed in 2026. By June, rent
// due in spring has asked for the whole year, that of autumn for nothing, and halves or months for
// one half: 0, 480 and 240.
test.each<[keyof typeof jointly, keyof typeof hers, number]>([
  ['inSpring', 'inAutumn', 0],
  ['inSpring', 'monthly', 0],
  ['inAutumn', 'inSpring', 480],
  ['inAutumn', 'inHalves', 480],
  ['inAutumn', 'monthly', 480],
  ['inHalves', 'inAutumn', 240],
  ['inHalves', 'monthly', 240],
  ['monthly', 'inAutumn', 240],
  ['monthly', 'inHalves', 240],
  ['monthly', 'monthly', 240],
])(
  'rent due %s for two, then %s for one of them: she is owed what the year has not asked for',
  async (both, own, owed) => {
    clear()
    const { divide } = await jointLease(...jointly[both])
    await generate('2026-01', '2026-06')
    // What was due to both by June is paid before the division, so her part of it is settled.
    for (const { _id } of await list('2026-01', '2026-06')) await jana.call('Orvana_Rentals_Pay', { _id })
    await divide()
    const rental_id = await jana.call<string>('Orvana_Rentals_SubmitRental', {
      ...half,
      lenders: people('Eva Malá'),
      plats: parcels('2'),
      payments: hers[own],
    })
    await generate('2026-01', '2026-12')
    // Payments that were made for her lease count in full. The offers are added below with their
    // covered part taken off; they are told apart by the field doubt, which payments lack.
    const made = (await list('2026-01', '2026-12')).filter(payment => payment.rental_id === rental_id)
    const asked = [...made, ...(await offersOf())].map(each => each.price - ('doubt' in each ? each.covered : 0))
    // The shares are fractions of the old prices, so the sum is compared with a small tolerance.
    expect(asked.reduce((sum, each) => sum + each, 0)).toBeCloseTo(owed)
  },
)

test('a lease that is prolonged owes what was dismissed because it had ended', async () => {
  clear()
  const _id = await lease({ ...half, valid_to: at('2026-09-20'), payments: [yearly('2026-10-01', 1200)] })
  const [offer] = await jana.call<OfferedPayment[]>('Orvana_Rentals_GetOfferedPayments', months('2026-12'))
  // The October rent comes after the end on 20 September, and the farmer says that it isn't owed.
  // That answer holds as long as the lease has ended.
  await jana.call('Orvana_Rentals_DismissOffer', { rental_id: _id, term_id: offer!.term_id, period: '2026' })
  await generate('2026-10')
  expect(await told('2026-10')).toEqual([])
  // With an end in 2030 the same day lies within the lease. The reason for the dismissal is gone,
  // so the rent is made after all.
  await change(_id, { valid_to: at('2030-12-31') })
  await generate('2026-10')
  expect(await told('2026-10')).toEqual(['2026-10-01 1200'])
})

test('what was sent for a lease that was deleted and entered anew is not sent again', async () => {
  clear()
  const same = { ...half, contract_number: '7/2024', payments: [yearly('2026-10-01', 1200)] }
  const abo = { ...months('2026-10'), today: new Date() }
  // The first lease is sent to the bank, then deleted and entered again with the same contract
  // number. The new one has other ids, so the money has to be recognised by what the two leases
  // have in common.
  const _id = await lease(same)
  await generate('2026-10')
  expect(await jana.call('Orvana_Rentals_GenerateAboForAllPayments', abo)).toContain('AV:')
  await jana.call('Orvana_Rentals_DeleteRental', { _id })
  await lease(same)
  await generate('2026-10')
  expect(await jana.call('Orvana_Rentals_GenerateAboForAllPayments', abo)).toBe('')
  // another owner with the same symbol and number has his own money
  const own = { bank_account_number: '19-2000145399/0800' }
  // Contract number and symbol are the same here, but lender and account aren't. That is somebody
  // else's rent, and it goes to the bank.
  await lease({ ...same, ...own, lenders: [{ type: 'FO', name: 'Božena Malá' }] as never })
  await generate('2026-10')
  expect(await jana.call('Orvana_Rentals_GenerateAboForAllPayments', abo)).toContain('AV:')
})

/**
 * A firm is lent from by its name and, where one is given, its company number. Without a number
 * the field is left out.
 */
const firm = (company_name: string, company_id?: string) =>
  [{ type: 'PO', company_name, ...(company_id && { company: { company_id } }) }] as never
const born = (name: string, personal_id: string) => [{ type: 'FO', name, personal_id }] as never
const elsewhere = { bank_account_number: '19-2000145399/0800', variable_symbol: '99' }

/**
 * had changes the first lease, and now changes the second on top of that. isPaid marks the cases
 * in which the new lease belongs to somebody else or is for other land, so that its rent is due in
 * full.
 */
interface Anew {
  case: string
  had: Partial<Omit<Rental, 'payments'>>
  now: Partial<Omit<Rental, 'payments'>>
  isPaid?: true
}
test.each<Anew>([
  { case: 'the family name first', had: { lenders: people('Petr Jelínek') }, now: { lenders: people('Jelínek Petr') } },
  { case: 'a polite word', had: { lenders: people('Hana Malá') }, now: { lenders: people('paní Hana Malá, BBA') } },
  { case: 'a title', had: { lenders: people('Hana Malá') }, now: { lenders: people('Ing. Hana Malá') } },
  { case: 'a title behind it', had: { lenders: people('Jan Novák') }, now: { lenders: people('Jan Novák, CSc.') } },
  { case: 'the legal form apart', had: { lenders: firm('Agro s.r.o.') }, now: { lenders: firm('AGRO, s. r. o.') } },
  {
    case: 'another name of the same firm',
    had: { lenders: firm('Agro', '00045675') },
    now: { lenders: firm('Statek Lhota a.s.', '45675') },
  },
  {
    case: 'the name of her husband',
    had: { lenders: born('Hana Malá', '605101/1234') },
    now: { lenders: born('Hana Dubová', '6051011234') },
  },
  {
    case: 'spaces in its number',
    had: { plats: [], contract_number: '7/2024' },
    now: { plats: [], contract_number: '7 / 2024', ...elsewhere },
  },
  { case: 'neither land nor its number', had: { plats: [] }, now: { plats: [], contract_number: null } },
  { case: 'another number, symbol and account', had: {}, now: { contract_number: '8', ...elsewhere } },
  {
    case: 'the number of his son',
    had: { lenders: born('Jan Novák', '500101/111') },
    now: { lenders: born('Jan Novák', '800101/1111'), ...elsewhere },
    isPaid: true,
  },
  {
    case: 'two digits of his number exchanged',
    had: { lenders: born('Jan Novák', '755512/1234') },
    now: { lenders: born('Jan Novák', '755512/1243') },
  },
  {
    case: 'his number in place of his birthday',
    had: { lenders: born('Jan Novák', '1. 1. 1950') },
    now: { lenders: born('Jan Novák', '500101/111') },
  },
  {
    case: 'two digits of its number exchanged',
    had: { lenders: firm('Agro s.r.o.', '27074358') },
    now: { lenders: firm('Agro s.r.o.', '27074385') },
  },
  {
    case: 'other land, both without a cadastral area',
    had: { plats: [{ plat_code: '1' }] as never },
    now: { plats: [{ plat_code: '2' }] as never, contract_number: '8' },
    isPaid: true,
  },
])('a lease that is deleted and entered anew with $case', async ({ had, now, isPaid = false }) => {
  clear()
  const whole = { ...half, plats: parcels('1'), contract_number: '7', payments: [yearly('2026-10-01', 1200)] }
  const _id = await lease({ ...whole, ...had })
  await generate('2026-10')
  await abo()
  await jana.call('Orvana_Rentals_DeleteRental', { _id })
  // The new lease is dated a day after the old one was deleted, so the two never stood side by
  // side. Values from now win over those from had, which win over the common ones.
  await lease({ ...whole, ...had, ...now }, '2026-06-16')
  await generate('2026-10')
  // An empty file becomes false. Where the same lease was recognised, the bank gets nothing and
  // the rent is offered as covered in full; otherwise it is sent, and there is nothing to decide.
  expect(!!(await abo())).toBe(isPaid)
  expect((await offersOf()).map(({ covered }) => covered)).toEqual(isPaid ? [] : [1200])
})

test('of two leases that stood side by side, one is not paid with the money of the other', async () => {
  clear()
  // Both leases are entered in this order, but just the id of the first is needed. They stand at
  // the same time, with the same lender and different contract numbers.
  const [_id] = [
    await lease({ ...half, contract_number: '1', payments: [yearly('2026-10-01', 1200)] }),
    await lease({ ...half, contract_number: '2', payments: [yearly('2026-11-01', 800)] }),
  ]
  await generate('2026-10')
  await abo()
  await jana.call('Orvana_Rentals_DeleteRental', { _id })
  // The first lease is deleted after its October rent was sent. The second was there all along
  // with its own rent, so its 800 are made whole and not reduced by the 1,200.
  await generate('2026-11')
  expect([await told('2026-11'), await offersOf()]).toEqual([['2026-11-01 800'], []])
})

test('one payment makes up for two new leases only as far as it goes', async () => {
  clear()
  const payments = [yearly('2026-10-01', 1200)]
  // One lease of two parcels is paid with 1,200. It is then replaced by two leases of one parcel
  // each, for 1,000 each.
  const _id = await lease({ ...half, plats: parcels('1', '2'), payments })
  await generate('2026-10')
  await abo()
  await jana.call('Orvana_Rentals_DeleteRental', { _id })
  for (const code of ['1', '2']) await lease({ ...half, plats: parcels(code), payments: [yearly('2026-10-01', 1000)] })
  await generate('2026-10')
  const coverage = async () => (await offersOf()).map(({ covered }) => covered).sort()
  // The 1,200 cover the first 1,000 and 200 of the second. sort without a comparison orders
  // numbers as text, so 1000 comes before 200.
  expect(await coverage()).toEqual([1000, 200])
  const offers = await offersOf()
  // The rest of the second lease is accepted: 1,000 − 200 = 800. The first stays on offer with
  // everything covered, as nobody has dismissed it.
  await accept({ ...offers.find(({ covered }) => covered === 200)!, price: 800 })
  expect([await coverage(), await told('2026-10')]).toEqual([[1000], ['2026-10-01 1200', '2026-10-01 800']])
})

test('a third lease of a parcel is told of the two that hold a half each', async () => {
  clear()
  const land = (part: string) => [{ plat_code: '1', cadastral_community_code: '643205', part }] as never
  const ids = [await lease({ ...half, plats: land('1/2'), payments: [] })]
  // Asks which leases already hold this land, for a lease that is about to be entered with the
  // given share.
  const others = (part: string) => jana.call<{ _id: string }[]>('Orvana_Rentals_GetSameLeases', { plats: land(part) })
  // One half is let, and another half still fits beside it, so no lease is named. With both halves
  // let, a third makes too much and both are named.
  expect(await others('1/2')).toEqual([])
  ids.push(await lease({ ...half, plats: land('1/2'), payments: [] }))
  expect((await others('1/2')).map(({ _id }) => _id).sort()).toEqual(ids.sort())
})

test('an instalment that was covered and dismissed is offered again when it becomes dearer', async () => {
  clear()
  const _id = await lease({ ...half, payments: [yearly('2026-10-01', 1200)] })
  await generate('2026-10')
  await abo()
  // Sets both halves to one price. In the first call there is no second term yet, so it is entered
  // anew; later calls pass its id and change it.
  const cost = async (price: number) => {
    const [first, second] = Rentals.findOne(_id)!.payments
    await change(_id, {
      payments: [{ ...first!, payment_price: price }, yearly('2026-11-01', price, second?.id)],
    })
    return (await offersOf()).map(({ price, covered }) => [price, covered])
  }
  // 1,200 were sent. At 700 the first half takes 700 of them and leaves 500 for the second.
  expect(await cost(700)).toEqual([[700, 500]])
  const [{ term_id, period }] = (await offersOf()) as [OfferedPayment]
  await jana.call('Orvana_Rentals_DismissOffer', { rental_id: _id, term_id, period })
  // The same price brings no new question after the dismissal. At 900 the first half takes more
  // and leaves 300, so the second lacks 600 instead of 200 and is offered again.
  expect(await cost(700)).toEqual([])
  expect(await cost(900)).toEqual([[900, 300]])
})

test('rent that was due before its lease was entered is offered, and follows its price until it is sent', async () => {
  clear()
  // Entered through the method alone, so the lease counts from today. It can be called again for
  // the same lease after that was deleted.
  const enter = () =>
    jana.call<string>('Orvana_Rentals_SubmitRental', {
      ...half,
      lenders: people('Jan Novák'),
      bank_account_number: '1011038930/5500',
      plats: parcels('1'),
      payments: [yearly('2024-03-31', 6000), yearly('2024-10-01', 6000)],
    })
  const _id = await enter()
  const offers = await offersOf()
  // Of the days since 2024, one for each term is offered, the last that has passed.
  expect(offers.map(({ payment_date, doubt }) => [dayOf(payment_date), doubt])).toEqual([
    ['2025-10-01', 'enteredLate'],
    ['2026-03-31', 'enteredLate'],
  ])
  await accept(offers[1]!)
  const [first, second] = Rentals.findOne(_id)!.payments
  // The accepted payment is unpaid and follows the price down to 600; the term is then set back to
  // 6,000 before the file is made.
  await change(_id, { payments: [{ ...first!, payment_price: 600 }, second!] })
  expect(await told('2026-03')).toEqual(['2026-03-31 600'])
  await change(_id, { payments: [first!, second!] })
  await abo('2026-03')
  // what was sent in March is the rent of March
  await jana.call('Orvana_Rentals_DeleteRental', { _id })
  await enter()
  await generate('2026-01', '2026-12')
  // After the new entry March is recognised as paid. The one offer left is that of October 2025,
  // with nothing covered: the money of March must not be moved to an earlier instalment.
  expect([await told('2026-04', '2026-12'), await coverageOf()]).toEqual([['2026-10-01 6000'], [[6000, 0]]])
})

test('whoever opens the months of older rent decides on it too', async () => {
  clear()
  const payments = [yearly('2023-10-01', 6000), monthly('2024-10-05', 100)]
  await jana.call('Orvana_Rentals_SubmitRental', { ...half, payments })
  // The method also returns offers after the range, so what lies beyond its end is cut off here.
  const offers = async (from: string, to: string) =>
    (await jana.call<OfferedPayment[]>('Orvana_Rentals_GetOfferedPayments', months(from, to))).filter(
      ({ payment_date }) => payment_date <= months(to).end_date,
    )
  const days = async (from: string, to: string) =>
    (await offers(from, to)).map(({ payment_date, price }) => `${dayOf(payment_date)} ${price}`)
  // Seen from 2026, the latest passed day of each term is enough. Whoever opens autumn 2024 is
  // asked about the instalments of those months instead.
  expect(await days('2026-01', '2026-12')).toEqual(['2025-10-01 6000', '2026-06-05 100'])
  expect(await days('2024-10', '2024-11')).toEqual(['2024-10-01 6000', '2024-10-05 100', '2024-11-05 100'])

  const [rent, month] = (await offers('2024-10', '2024-11')) as [OfferedPayment, OfferedPayment]
  // The yearly rent is accepted and the month of October dismissed. Both answers belong to one
  // period, so November is still open.
  await accept(rent)
  await jana.call('Orvana_Rentals_DismissOffer', {
    rental_id: month.rental._id,
    term_id: month.term_id,
    period: month.period,
  })
  await generate('2024-10', '2024-11')
  expect(await told('2024-10', '2024-11')).toEqual(['2024-10-01 6000'])
  expect(await days('2024-10', '2024-11')).toEqual(['2024-11-05 100'])
})

test('rent that was due before its lease was entered costs what it did then, also once it has been raised', async () => {
  clear()
  const entry = { ...half, payments: [yearly('2023-10-01', 6000)] }
  const _id = await jana.call<string>('Orvana_Rentals_SubmitRental', entry)
  const [term] = Rentals.findOne(_id)!.payments
  // The raise holds from July 2026. The offers asked for here were due before that and cost 6,000,
  // while October 2026 costs 7,000.
  await change(_id, { payments: [{ ...term!, payment_price: 7000, raised_since: at('2026-07-01') }] })
  const costs = async (month: string) =>
    (await jana.call<OfferedPayment[]>('Orvana_Rentals_GetOfferedPayments', months(month))).map(({ price }) => price)
  expect(await costs('2024-10')).toEqual([6000, 6000])
  await generate('2026-10')
  expect(await told('2026-10')).toEqual(['2026-10-01 7000'])
})

test('a higher price asks for nothing that was paid before, and what was dismissed stays so', async () => {
  clear()
  const _id = await lease({ ...half, payments: [yearly('2024-05-01', 12_000)] })
  // Without a day the price counts from today; with one it reaches back to it. Returned is what is
  // offered after the change.
  const cost = async (payment_price: number, since?: string) => {
    const [term] = Rentals.findOne(_id)!.payments
    await change(_id, { payments: [{ ...term!, payment_price, raised_since: since && at(since) }] })
    return (await offersOf()).map(({ payment_date, price }) => [dayOf(payment_date), price])
  }
  for (const year of [2024, 2025, 2026]) await generate(`${year}-05`)
  for (const { _id } of await list('2024-01', '2026-12')) await jana.call('Orvana_Rentals_Pay', { _id })
  expect(await cost(13_000)).toEqual([])
  // All three Mays were paid with 12,000. Since January 2026 just the last of them has become
  // dearer, by 1,000.
  expect(await cost(13_000, '2026-01-01')).toEqual([['2026-05-01', 1000]])
  const [{ term_id, period }] = (await offersOf()) as [OfferedPayment]
  await jana.call('Orvana_Rentals_DismissOffer', { rental_id: _id, term_id, period })
  // That raise was dismissed. The next one, to 14,000, holds from today, so it neither asks for
  // May nor brings the old question back.
  expect(await cost(14_000)).toEqual([])
})

test('a lease entered twice is paid once, whichever of the two is deleted afterwards', async () => {
  clear()
  const land = [{ plat_code: '12/3', cadastral_community_code: '643205' }] as never
  const same = { ...half, plats: land, payments: [yearly('2026-10-01', 1200)] }
  const abo = { ...months('2026-10'), today: new Date() }
  const _id = await lease({ ...same, contract_number: '1' })
  await generate('2026-10')
  await jana.call('Orvana_Rentals_GenerateAboForAllPayments', abo)
  // The second entry differs in contract number and symbol but has the same lender, land and
  // instalment, and stands beside the first while that still exists.
  await lease({ ...same, contract_number: '2', variable_symbol: '8' })
  await generate('2026-10')
  await jana.call('Orvana_Rentals_DeleteRental', { _id })
  // Deleting the first, whose rent was sent, leaves the second with the same debt. It must count
  // as paid.
  expect(await jana.call('Orvana_Rentals_GenerateAboForAllPayments', abo)).toBe('')
})

test('what was due before a lease was entered is settled, and can be typed by hand', async () => {
  clear()
  const overdue = () =>
    jana.call<{ price: number } | undefined>('Orvana_Rentals_GetOverdue', { before: at('2026-07-01') })
  // The lease is entered today with a term that began in January 2024. Today's instalment is the
  // first that is simply owed; the earlier ones lie before the entry.
  const _id = await lease({ ...half, payments: [monthly('2024-01-15', 100)] }, TODAY)
  await generate('2026-01', '2026-12')
  expect((await told('2024-01', '2026-12'))[0]).toBe('2026-06-15 100')
  expect((await overdue())?.price).toBe(100)
  const old = { rental_id: _id, price: 100, payment_date: at('2026-03-15') }
  await jana.call('Orvana_Rentals_GeneratePayment', old)
  // Rent of earlier months can still be typed, with the price of a month or any other sum.
  await jana.call('Orvana_Rentals_GeneratePayment', { ...old, price: 250, payment_date: at('2026-05-20') })
  await change(_id, {})
  expect((await told('2026-03', '2026-06')).slice(0, 3)).toEqual(['2026-03-15 100', '2026-05-20 250', '2026-06-15 100'])
  expect(await offersOf(), 'later months are owed all the same').toEqual([])
  // The same sum for the same day is refused, also after the lease has been saved in between.
  await expect(jana.call('Orvana_Rentals_GeneratePayment', old)).rejects.toMatchObject({ error: 409 })
})

test('money beyond what is overdue stands for what was due just after the end', async () => {
  clear()
  const payments = [yearly('2026-03-01', 500), yearly('2026-06-10', 700)]
  // The lease ends on 31 May. 500 were due in March and are overdue; 700 would fall due ten days
  // after the end and are merely offered.
  const _id = await lease({ ...half, valid_to: at('2026-05-31'), payments })
  expect(await coverageOf()).toEqual([[700, 0]])
  // The 1,200 typed today pay the 500 first, and the 700 that are left answer the offer.
  await jana.call('Orvana_Rentals_GeneratePayment', { rental_id: _id, price: 1200, payment_date: at(TODAY) })
  expect(await coverageOf()).toEqual([])
})

// The typed day and sum, what is offered afterwards with its covered part, and the same after
// typing it a second time. The instalment costs 500.
test.each([
  ['some days before it is due', '2026-09-20', 500, [], []],
  ['on its day with another sum', '2026-10-01', 400, [[500, 400]], [[500, 300]]],
  ['on its day with more than it costs', '2026-10-01', 600, [[500, 100]], []],
])('a payment typed by hand %s', async (_, day, price, offered, offeredAfterSecond) => {
  clear()
  const _id = await lease({ ...half, payments: [yearly('2024-10-01', 500)] })
  const typed = { rental_id: _id, price, payment_date: at(day) }
  await jana.call('Orvana_Rentals_GeneratePayment', typed)
  await change(_id, {})
  await generate('2026-01', '2026-12')
  // The typed payment takes the place of the one for 1 October: generating the year adds none
  // beside it, even when the sum differs.
  expect(await told('2026-01', '2026-12')).toEqual([`${day} ${price}`])
  expect(await coverageOf()).toEqual(offered)
  await expect(jana.call('Orvana_Rentals_GeneratePayment', typed)).rejects.toMatchObject({
    reason: 'rentals.payment.twice',
  })
  await jana.call('Orvana_Rentals_GeneratePayment', { ...typed, again: true })
  expect(await told('2026-01', '2026-12')).toHaveLength(2)
  // Two payments of 400 are 800: 500 fill one instalment and 300 go towards another. With 500 or
  // 600 twice, nothing is left open.
  expect(await coverageOf(), 'the second stands for what is still open').toEqual(offeredAfterSecond)
})

// The term that is agreed later, the sum and day typed before that, and what is then offered. A
// yearly term recognises the payment though its day differs by a month.
test.each([
  ['an instalment', yearly('2026-10-01', 1200), 1200, '2026-10-01', []],
  ['one that is due later', yearly('2026-11-01', 1200), 1200, '2026-10-01', []],
  ['a dearer one', yearly('2026-10-01', 1200), 1100, '2026-10-01', [[1200, 1100]]],
  ['months', monthly('2026-10-05', 100), 100, '2026-11-05', []],
  ['a whole quarter', monthly('2026-10-05', 100), 300, '2026-10-05', []],
])('rent typed by hand is not paid again when its lease gets %s', async (_, term, price, day, offered) => {
  const typed = (rental_id: string) =>
    jana.call('Orvana_Rentals_GeneratePayment', { rental_id, price, payment_date: at(day) })
  // The months begin in October, so three of them fall into 2026: 3 × 100 = 300.
  const all = term.payment_period === 'monthly' ? 300 : 1200
  const left = async () => {
    await generate('2026-01', '2026-12')
    return (await list('2026-01', '2026-12')).reduce((sum, { price }) => sum + price, 0)
  }
  clear()
  // The lease has no instalments yet, so the typed sum can't stand for one until a term is
  // entered.
  const _id = await lease({ ...half, payments: [] })
  await typed(_id)
  await abo('2026-12')
  await change(_id, { payments: [term] })
  // If the sum covers the instalment or some of the months, typed and made payments add up to the
  // rent of the year. A sum of 1,100 for 1,200 leaves just itself, and the missing 100 are
  // offered.
  expect([await left(), await coverageOf()]).toEqual([offered.length ? price : all, offered])

  // The same once more, but the lease is deleted after the payment and entered anew a day later.
  // The typed sum then has to be found for the new lease, and is covered to its full amount.
  clear()
  const gone = await lease({ ...half, payments: [] })
  await typed(gone)
  await abo('2026-12')
  await jana.call('Orvana_Rentals_DeleteRental', { _id: gone })
  await lease({ ...half, payments: [term] }, '2026-06-16')
  await left()
  const covered = (await offersOf()).reduce((sum, offer) => sum + offer.covered, 0)
  expect(covered, 'deleted and entered anew').toBe(price)
})

const year = [yearly('2020-10-01', 12_000)]
// Each case names the day of entry, the terms, what happens before the payment, the day and sum
// that are typed, and the next instalment as it has to stand afterwards, untouched by that sum.
test.each<[string, string, Term[], (_id: string) => Promise<unknown>, string, number, string]>([
  [
    'was said not to be owed by mistake',
    '2026-10-05',
    year,
    async rental_id => {
      // The rent is said not to be owed, and in November it is typed after all. The 12,000 then
      // have to count for 2026 and not be kept for October 2027.
      for (const { term_id, period } of await offersOf('2026-10'))
        await jana.call('Orvana_Rentals_DismissOffer', { rental_id, term_id, period })
    },
    '2026-11-12',
    12_000,
    '2027-10-01 12000',
  ],
  ['was due before its lease came here', '2027-01-10', year, async () => {}, '2027-01-12', 12_000, '2027-10-01 12000'],
  [
    'was sent back by the bank',
    '2026-01-05',
    [yearly('2020-03-31', 6000), yearly('2020-10-01', 6000)],
    async () => {
      // The March rent is made and deleted, which settles it. The 6,000 typed in July take its
      // place again, so October is still owed in full.
      await generate('2026-03')
      await jana.call('Orvana_Rentals_DeletePayment', (await list('2026-03'))[0])
    },
    '2026-07-10',
    6000,
    '2026-10-01 6000',
  ],
  [
    'is missing since the price was raised',
    '2026-01-05',
    year,
    async _id => {
      // 12,000 were sent and the price rises to 13,000. The 1,000 typed in November are the
      // difference and don't reduce the 13,000 of the next year.
      await generate('2026-10')
      await abo()
      await change(_id, { payments: [{ ...Rentals.findOne(_id)!.payments[0]!, payment_price: 13_000 }] })
    },
    '2026-11-20',
    1000,
    '2027-10-01 13000',
  ],
  [
    'is missing for one quarter',
    '2026-01-05',
    ['03-31', '06-30', '09-30', '12-31'].map(day => yearly(`2026-${day}`, 5000)),
    async () => {},
    '2026-05-31',
    5000,
    '2026-06-30 5000',
  ],
  [
    'is missing for two instalments',
    '2026-01-05',
    [yearly('2026-03-31', 1000), yearly('2026-06-30', 2000), yearly('2026-09-30', 3000)],
    async () => {},
    '2026-08-24',
    3000,
    '2026-09-30 3000',
  ],
  [
    'is overdue in part after it was divided into halves',
    '2026-01-05',
    [yearly('2026-03-01', 12_000)],
    async _id => {
      // In June, the year of 12,000 that was due in March is divided into two halves. The 6,000
      // typed on 24 June are to be taken for this year and not for the March after it.
      vi.setSystemTime(`${TODAY}T09:00Z`)
      const [term] = Rentals.findOne(_id)!.payments
      await change(_id, { payments: [{ ...term!, payment_price: 6000 }, yearly('2026-10-01', 6000)] })
    },
    '2026-06-24',
    6000,
    '2027-03-01 6000',
  ],
  [
    'is missing for two quarters, some days before the third,',
    '2026-01-05',
    ['01-10', '04-10', '07-10', '10-10'].map(day => yearly(`2026-${day}`, 5000)),
    async () => {},
    '2026-09-24',
    5000,
    '2026-10-10 5000',
  ],
  [
    'is paid in whole crowns',
    '2026-01-05',
    [yearly('2026-03-31', 1234.4)],
    async () => {},
    '2026-05-31',
    1235,
    '2027-03-31 1234.4',
  ],
  [
    'is missing twice, paid in whole crowns,',
    '2026-01-05',
    [yearly('2026-03-31', 617.2), yearly('2026-05-15', 617.2)],
    async () => {},
    '2026-05-31',
    1235,
    '2027-03-31 617.2',
  ],
])(
  'rent that %s and is typed later leaves the next instalment whole',
  async (_, entered, payments, before, ...then) => {
    const [day, price, next] = then
    clear()
    vi.setSystemTime(`${entered}T09:00Z`)
    // The lease is dated to the day on which the clock stands, since in some cases it matters that
    // an instalment was due before the entry.
    const _id = await lease({ valid_from: at('2020-01-01'), payments }, entered)
    await before(_id)
    vi.setSystemTime(`${day}T09:00Z`)
    await jana.call('Orvana_Rentals_GeneratePayment', { rental_id: _id, price, payment_date: at(day) })
    const month = next.slice(0, 7)
    // The clock moves to the first of the month in which the next instalment falls due, as when
    // the farmer opens that month.
    vi.setSystemTime(`${month}-01T09:00Z`)
    await generate(month)
    const isNext = ({ payment_date }: OfferedPayment) => next.startsWith(dayOf(payment_date))
    // An offer for that same day with a rest would mean that a part of the instalment was taken as
    // paid.
    const open = (await offersOf(month)).filter(offer => isNext(offer) && restOfOffer(offer))
    vi.setSystemTime(`${TODAY}T09:00Z`)
    // 1,235 typed for 1,234.40 leave 0.60 over. That comes from paying in whole crowns, so the
    // next instalment isn't reduced by it.
    expect([await told(month), open]).toEqual([[next], []])
  },
)

test('what was typed for a quarter takes the place of its months, and gives it back when it is removed', async () => {
  clear()
  const _id = await lease({ ...half, payments: [monthly('2026-07-05', 100)] })
  await generate('2026-01', '2026-12')
  // Payments of 100 exist for July to December. The 300 typed for October take the place of
  // October, November and December, and those three disappear from the list.
  await jana.call('Orvana_Rentals_GeneratePayment', { rental_id: _id, price: 300, payment_date: at('2026-10-05') })
  expect(await told('2026-01', '2026-12')).toEqual([
    '2026-07-05 100',
    '2026-08-05 100',
    '2026-09-05 100',
    '2026-10-05 300',
  ])
  await jana.call('Orvana_Rentals_DeletePayment', (await list('2026-10'))[0])
  await generate('2026-01', '2026-12')
  // Once the 300 are deleted, the three months are made again. This differs from deleting a month
  // itself, which would settle it.
  expect([await told('2026-01', '2026-12'), await offersOf()]).toEqual([rest6(100), []])
})

// No price means that the payment comes from the lease. The other two are typed; owed is what the
// lease asks for again once the payment is deleted.
test.each([
  ['that was made from the lease', undefined, []],
  ['that was typed for the whole instalment', 1200, ['2026-10-01 1200']],
  ['that was typed with another sum', 1300, ['2026-10-01 1200']],
])('the question before a payment is deleted says whether its rent is owed again: one %s', async (_, price, owed) => {
  clear()
  const rental_id = await lease({ ...half, payments: [yearly('2026-10-01', 1200)] })
  if (price) await jana.call('Orvana_Rentals_GeneratePayment', { rental_id, price, payment_date: at('2026-09-20') })
  await generate('2026-10')
  const [payment] = await list('2026-09', '2026-10')
  // The payment is even marked as paid before it is deleted; what matters is where it came from.
  await jana.call('Orvana_Rentals_Pay', { _id: payment!._id })
  await jana.call('Orvana_Rentals_DeletePayment', payment)
  await generate('2026-10')
  // standsForTerm is what the question to the user rests on. It has to be true exactly where
  // nothing is asked for again, so it is compared with what really happens.
  expect([await told('2026-09', '2026-10'), standsForTerm(payment!)]).toEqual([owed, !owed.length])
})

const rentOf2025 = yearly('2025-02-01', 1000)
const monthsOf2026 = monthly('2026-01-05', 100)
/**
 * What stays open after the months up to May: June and July 2026 and February 2027, since those
 * are the months that are generated before the check.
 */
const nextMonths = ['2026-06 100', '2026-07 100', '2027-02 100']
// A step is a day and a sum that is typed for it, or a day whose payment is deleted. The last list
// holds what remains open for each period, first the rests of offers and then unpaid payments made
// from the lease.
test.each<[string, Term, string[], string[]]>([
  [
    'another sum by mistake, and taken back',
    rentOf2025,
    ['2025-02-01 deleted', '2025-03-01 500', '2025-03-01 deleted'],
    ['2026 1000', '2027 1000'],
  ],
  [
    'a part anew that was deleted, and then some of the next year',
    rentOf2025,
    ['2026-02-01 300', '2026-02-02 700', '2026-02-01 deleted', '2026-02-03 300', '2026-06-10 600'],
    ['2027 400'],
  ],
  ['part of the next year', rentOf2025, ['2025-02-01 deleted', '2026-02-01 600'], ['2026 400', '2027 1000']],
  ['the same, typed before', rentOf2025, ['2026-02-01 600', '2025-02-01 deleted'], ['2026 400', '2027 1000']],
  ['more than the next year costs', rentOf2025, ['2025-02-01 deleted', '2026-02-01 1500'], ['2027 500']],
  ['the next year in two parts', rentOf2025, ['2025-02-01 deleted', '2026-02-01 600', '2026-05-01 400'], ['2027 1000']],
  [
    'less for the same year',
    rentOf2025,
    ['2025-02-01 deleted', '2026-02-01 deleted', '2026-02-01 600'],
    ['2026 400', '2027 1000'],
  ],
  [
    'less for the same year, months later',
    yearly('2025-12-10', 1000),
    ['2025-12-10 deleted', '2026-05-10 800'],
    ['2025 200'],
  ],
  [
    'its whole rent, after the next',
    rentOf2025,
    ['2026-02-01 1000', '2025-02-01 deleted', '2026-06-01 1000'],
    ['2027 1000'],
  ],
  [
    'less for the same month',
    monthsOf2026,
    ['2026-04-05 deleted', '2026-05-05 deleted', '2026-05-05 60'],
    ['2026-05 40', ...nextMonths],
  ],
  [
    'three months at once',
    monthsOf2026,
    ['2026-03-05 deleted', '2026-04-05 deleted', '2026-05-05 deleted', '2026-05-20 300'],
    nextMonths,
  ],
])(
  'rent whose payment was deleted stays settled, and what is typed then pays what it was meant for: %s',
  async (_, had, steps, open) => {
    clear()
    const rental_id = await lease({ valid_from: had.payment_date, payments: [had] })
    const all = async () => [...(await list('2025-01', '2025-12')), ...(await list('2026-01', '2027-02'))]
    await generate('2025-01', '2025-12')
    await generate('2026-01', '2026-05')
    // The year 2026 of a yearly term is left unpaid, so that sums typed later can count for it.
    // Months have periods such as 2026-05 and are therefore all paid.
    const paid = (await all()).filter(({ period }) => period !== '2026')
    for (const { _id } of paid) await jana.call('Orvana_Rentals_Pay', { _id })
    for (const [i, step] of steps.entries()) {
      // A minute lies between the steps, so the order in which payments were typed and deleted can
      // be told from their times.
      vi.setSystemTime(new Date(`${TODAY}T09:0${i + 1}Z`))
      const [day = '', price] = step.split(' ')
      if (price === 'deleted') {
        // Found by its day among the listed payments, so a step can delete a typed one as well as
        // one from the lease.
        const payment = (await all()).find(({ payment_date }) => dayOf(payment_date) === day)
        await jana.call('Orvana_Rentals_DeletePayment', payment)
      } else {
        const typed = { rental_id, price: Number(price), payment_date: at(day), again: true }
        await jana.call('Orvana_Rentals_GeneratePayment', typed)
      }
    }
    vi.setSystemTime(new Date(`${TODAY}T09:00Z`))
    // A rest is named with its period. If 2025 was deleted and 600 are typed in February 2026,
    // that year is offered with 400 left, and 2027 is whole.
    const rests = (await offersOf('2027-02')).map(offer => `${offer.period} ${restOfOffer(offer)}`)
    for (const month of ['2026-02', '2026-06', '2026-07', '2027-02']) await generate(month)
    const unpaid = (await all()).filter(payment => !payment.paid && !payment.by_hand)
    // Payments typed by hand aren't debts, so they are left out; what the lease still asks for is
    // compared as one list.
    expect([...rests, ...unpaid.map(({ period, price }) => `${period} ${price}`)]).toEqual(open)
  },
)

test('cash that was typed for a returned order takes its place once that is deleted, and the next rent stays whole', async () => {
  clear()
  const rental_id = await lease({ valid_from: at('2025-02-01'), payments: [yearly('2026-02-01', 1000)] })
  await generate('2026-02')
  await abo('2026-02')
  const [order] = await list('2026-02')
  // The 1,000 in cash come while the ordered payment still stands, so at first they are money
  // beyond what is owed for 2026.
  await jana.call('Orvana_Rentals_GeneratePayment', { rental_id, price: 1000, payment_date: at('2026-06-10') })
  await jana.call('Orvana_Rentals_DeletePayment', order)
  await generate('2027-02')
  // Once the order is deleted, the cash has to become the rent of 2026. Otherwise it would be kept
  // for February 2027, and that payment would be missing here.
  expect([await told('2026-01', '2027-02'), await offersOf()]).toEqual([['2026-06-10 1000', '2027-02-01 1000'], []])
})

test('the rest of a dearer instalment goes with its price, until it is sent', async () => {
  clear()
  const _id = await lease({ ...half, payments: [yearly('2026-10-01', 1200)] })
  await generate('2026-10')
  await abo()
  // Both halves get the same price; the second is entered with the first call and then kept by its
  // id.
  const cost = (price: number) => {
    const [first, second] = Rentals.findOne(_id)!.payments
    return change(_id, { payments: [{ ...first!, payment_price: price }, yearly('2026-11-01', price, second?.id)] })
  }
  await cost(900)
  // At 900 the two halves cost 1,800, of which 1,200 were sent. The rest of 600 is accepted as the
  // payment for November.
  await accept({ ...(await offersOf())[0]!, price: 600 })
  await cost(900)
  expect(await told('2026-11')).toEqual(['2026-11-01 600'])
  await cost(700)
  // At 700 the rest is 1,400 − 1,200 = 200, and at 600 it is 0. The payment is then removed
  // altogether, and the bank gets an empty file.
  expect(await told('2026-11')).toEqual(['2026-11-01 200'])
  await cost(600)
  expect([await told('2026-11'), await abo('2026-11')]).toEqual([[], ''])
})

test('another farm neither sees nor pays them, and a change by nobody is refused', async () => {
  clear()
  const _id = await lease({ payments: [yearly('2025-09-01', 100)] })
  await generate('2025-09')
  const [payment] = await list('2025-09')
  // A person of another farm. Lists and single leases look empty to him, and no error tells him
  // that there is something.
  const karel = await server.person('karel@platby.cz')
  expect(await karel.call('Orvana_Rentals_GetAllPayments', months('2025-09'))).toEqual([])
  expect(await karel.call('Orvana_Rentals_GetRental', { _id })).toBeUndefined()
  // Each method that changes something is called with ids that do exist. They are refused as not
  // found, just as ids that don't exist would be.
  for (const [method, asked] of [
    ['Orvana_Rentals_Pay', { _id: payment!._id }],
    ['Orvana_Rentals_DeletePayment', payment!],
    ['Orvana_Rentals_GenerateAbo', { _id: payment!._id, today: new Date() }],
    ['Orvana_Rentals_GeneratePayment', { rental_id: _id, price: 1, payment_date: new Date() }],
    ['Orvana_Rentals_DeleteRental', { _id }],
  ] as const)
    await expect(karel.call(method, asked), method).rejects.toMatchObject({ error: 404 })
})

test('a lease has as many instalments and typed sums as can be held against one another', async () => {
  clear()
  // Makes the wanted number of monthly terms. The days repeat after nine, but the prices 100 × day
  // + i differ, so no two of them are alike.
  const parts = (count: number, day: number) =>
    Array.from({ length: count }, (_, i) => monthly(`2023-01-${day + (i % 9)}`, 100 * day + i))
  const _id = await lease({ payments: parts(50, 10) })
  const type = (price: number) =>
    jana.call('Orvana_Rentals_GeneratePayment', { rental_id: _id, price, payment_date: at('2026-06-01') })
  await type(7)
  // those that are replaced were due until now
  await expect(change(_id, { payments: parts(30, 20) })).rejects.toMatchObject({ reason: 'rentals.form.tooManyDues' })
  await change(_id, { payments: parts(50, 10).slice(1) })

  const { _id: typed, ...sum } = Payments.findOne({ rental_id: _id, by_hand: true })!
  // The copies go straight into the collection, as typing 400 sums through the method would take
  // long. After that another one is refused, but deleting must stay possible, or the lease could
  // never get below the limit.
  for (let i = 0; i < 400; i++) Payments.direct.insert(sum)
  await expect(type(8)).rejects.toMatchObject({ reason: 'rentals.payment.tooMany' })
  await jana.call('Orvana_Rentals_DeletePayment', { _id: typed })
})

test('a lease that was raised very often stays as it is, and another change needs a new one', async () => {
  clear()
  const _id = await lease({ payments: [yearly('2020-10-01', 100)] })
  // Raises the price from a day that lies the given number of days after 1 January 2021, so each
  // raise in the loop begins a day after the one before.
  const raise = (payment_price: number, since: number) => {
    const [term] = Rentals.findOne(_id)!.payments
    const raised_since = new Date(+at('2021-01-01') + since * 86_400_000)
    return change(_id, { payments: [{ ...term!, payment_price, raised_since }] })
  }
  for (let time = 1; time <= 50; time++) await raise(100 + time, time)
  // The 51st change of the price is refused. A change that leaves the prices alone, such as an
  // end, still goes through.
  await expect(raise(200, 51)).rejects.toMatchObject({ reason: 'rentals.form.tooManyPriceChanges' })
  await change(_id, { note: 'končí', valid_to: at('2026-12-31') })

  // one of earlier years may have more
  const [term] = Rentals.findOne(_id)!.payments
  const [first] = term!.former_prices!
  const former_prices = [{ ...first!, until: at('2020-01-01') }, ...term!.former_prices!]
  // Puts one more former price in front, past the limit. A raise that begins on the same day as
  // the last one adds no further price and is accepted; one from a later day would, and is
  // refused.
  Rentals.update(_id, { $set: { payments: [{ ...term!, former_prices }] } })
  await raise(180, 50)
  await expect(raise(200, 51)).rejects.toMatchObject({ reason: 'rentals.form.tooManyPriceChanges' })
})

test('an accountant writes down what was paid', async () => {
  clear()
  await lease({ payments: [yearly('2026-05-01', 100)] })
  const companyId = Users.findOne(jana.userId)!.companyId!
  // The ready template for accountants is given to a person in the same company. Its rights have
  // to be enough both to write payments down and to mark them as paid.
  const roles = { [companyId]: [...READY_TEMPLATES.accountant] }
  const vera = await server.person('vera@platby.cz', { companyId, roles })
  await vera.call('Orvana_Rentals_GenerateAllPayments', months('2026-05'))
  const [payment] = await list('2026-05')
  await vera.call('Orvana_Rentals_Pay', { _id: payment!._id })
  expect((await list('2026-05')).map(({ paid }) => dayOf(paid))).toEqual([TODAY])
})

test('rent that a colleague who may only look has taken to the bank is offered to nobody again', async () => {
  clear()
  await lease({ payments: [yearly('2026-09-01', 100), yearly('2026-10-01', 50)] })
  // The second lease has no account. Its payment is listed, but can't go into a file for the bank.
  await lease({ payments: [yearly('2026-09-02', 70)], bank_account_number: '' })
  const companyId = Users.findOne(jana.userId)!.companyId!
  const roles = { [companyId]: ['real_estates.view'] }
  const petr = await server.person('petr@platby.cz', { companyId, roles })
  const seen = () => petr.call<ListedPayment[]>('Orvana_Rentals_GetAllPayments', months('2026-09'))
  const file = (by: typeof jana, month: string) =>
    by.call<string>('Orvana_Rentals_GenerateAboForAllPayments', { ...months(month), today: at(TODAY) })
  // Reads the prices out of a file: leading zeros are skipped, the two digits of the hundredths
  // are cut off and the ten digits of the symbol have to follow. 000000000011000 gives 110.
  const prices = (abo: string) => [...abo.matchAll(/^\S+ 0*(\d+)00 \d{10} /gm)].map(([, price]) => Number(price))

  // nobody who may edit has opened the month
  expect(await seen()).toMatchObject([
    { price: 100, isPlanned: true },
    { price: 70, isPlanned: true },
  ])
  // He sees payments that are planned from the leases, and the collection is still empty after
  // that.
  expect(Payments.find({}).count(), 'looking writes nothing').toBe(0)
  // Asking for the file has to write down what it holds, even for someone who may just look.
  // Otherwise the same rent would be offered to the next person.
  expect(prices(await file(petr, '2026-09'))).toEqual([100])
  await generate('2026-09')
  expect(await list('2026-09')).toMatchObject([{ price: 100, ordered: at(TODAY) }, { price: 70 }])
  // The payment of 100 carries the day of the order after the farmer has opened the month, so
  // neither of the two gets it a second time.
  expect([await file(jana, '2026-09'), await file(petr, '2026-09')]).toEqual(['', ''])

  // The other order of events: the farmer has written October down before her colleague takes it
  // to the bank.
  await generate('2026-10')
  expect(prices(await file(petr, '2026-10'))).toEqual([50])
  expect(await file(jana, '2026-10')).toBe('')
})

test('hundreds of payments go to the bank in portions, and each once though a colleague takes them there meanwhile', async () => {
  clear()
  const _id = await lease({ payments: [yearly('2026-09-01', 100)] })
  await generate('2026-09')
  const { _id: _, ...payment } = Payments.findOne({ rental_id: _id })!
  // 1,199 copies at prices from 101 to 1,299 join the first of 100. As each price occurs once, it
  // also tells the payments apart in the files.
  for (let price = 101; price < 1300; price++) Payments.direct.insert({ ...payment, price })
  const companyId = Users.findOne(jana.userId)!.companyId!
  const olga = await server.person('olga@platby.cz', { companyId, roles: { [companyId]: ['real_estates.view'] } })

  const asked = { ...months('2026-09'), today: at(TODAY) }
  // Both ask at the same moment and nothing is awaited yet, so the two calls run into each other
  // on the server.
  const files = Promise.all([jana, olga].map(by => by.call<string>('Orvana_Rentals_GenerateAboForAllPayments', asked)))
  const prepared = new Set<number>()
  const marked = new Set<number>()
  await turnsDuring(
    () => files,
    () => {
      // While the files are being made, each turn counts how many payments are prepared and how
      // many are marked as ordered. Sets keep the different counts that were seen.
      prepared.add(Payments.find({ payee: { $exists: true } }).count())
      marked.add(Payments.find({ ordered: { $ne: null } }).count())
    },
  )
  // More than two different counts mean that the preparation has paused between portions, and
  // others had their turn.
  expect(prepared.size, 'others are served meanwhile').toBeGreaterThan(2)
  // The marks are set in one go: at any moment either none or all 1,200 are ordered. A half marked
  // file would leave payments that nobody orders any more, or orders twice.
  expect([...marked], 'no half file, whenever the server breaks off').toEqual([0, 1200])
  const prices = [...(await files).join('').matchAll(/^\S+ 0*(\d+)00 \d{10} /gm)].map(([, price]) => Number(price))
  // Both files together hold each price from 100 to 1,299 once, whichever of the two got it.
  expect(prices.toSorted((one, other) => one - other)).toEqual(Array.from({ length: 1200 }, (_, i) => 100 + i))
})

test('the bank is told what a lease costs by now, though that changes while the file is made', async () => {
  clear()
  const _id = await lease({ payments: [yearly('2026-09-01', 100)] })
  const other = await lease({ payments: [yearly('2026-09-01', 7)] })
  await generate('2026-09')
  const [term] = Rentals.findOne(_id)!.payments
  const { _id: _, ...payment } = Payments.findOne({ rental_id: other })!
  // 1,199 further payments make the file large enough to be prepared in several turns, so that a
  // change can fall in between. by_hand keeps them from following the lease they were copied from.
  for (let price = 1001; price < 2200; price++) Payments.direct.insert({ ...payment, price, by_hand: true })
  const companyId = Users.findOne(jana.userId)!.companyId!
  const ota = await server.person('ota@platby.cz', { companyId, roles: { [companyId]: ['real_estates.view'] } })

  const asked = { ...months('2026-09'), today: at(TODAY) }
  const file = ota.call<string>('Orvana_Rentals_GenerateAboForAllPayments', asked)
  let changed: Promise<unknown> | undefined
  await turnsDuring(
    () => file,
    () => {
      // payee appears once the payment has been prepared. Exactly then the lease is raised to 110,
      // and ??= sees to it that this happens once although the check runs in each turn.
      if (Payments.findOne({ rental_id: _id })!.payee)
        changed ??= change(_id, { payments: [yearly('2026-09-01', 110, term!.id)] })
    },
  )
  await changed
  // The payment prepared at 100 must reach the file and the collection with the same new price,
  // 110, and be marked as ordered.
  expect(Payments.findOne({ rental_id: _id })).toMatchObject({ price: 110, ordered: at(TODAY) })
  expect(await file).toContain(' 000000000011000 ')
})

// 8.64e15 milliseconds is the last moment that a Date can hold, and a year such as 202 comes from
// a slip of the keyboard. Both are refused before anything is worked out from them.
test.each([
  ['Orvana_Rentals_GetOverdue', { before: new Date(8.64e15) }],
  ['Orvana_Rentals_GetOverdue', { before: new Date('0202-01-01') }],
  ['Orvana_Rentals_GenerateAboForAllPayments', { ...months('2026-09'), today: new Date(8.64e15) }],
])('%s refuses a day that nobody means', async (method, asked) => {
  await expect(jana.call(method, asked)).rejects.toMatchObject({ error: 501 })
})

test('the rest of a rent that was paid in part belongs to its own month', () => {
  const offer = (day: string, doubt: OfferedPayment['doubt'] = 'covered') =>
    ({ payment_date: at(day), price: 1000, covered: 400, doubt }) as OfferedPayment
  const offers = [offer('2026-02-10'), offer('2026-03-10'), offer('2026-03-20', 'afterEnd'), offer('2026-05-10')]
  // In March 1,000 − 400 = 600 are missing. February and May lie outside, and the offer of 20
  // March doesn't count, as nobody has decided whether it is owed after the end.
  expect(restOfMonths(offers, months('2026-03'))).toBe(600)
})

/** Years in which the lease of the random farm runs. */
const YEARS = [2021, 2022, 2023, 2024, 2025]

test('whatever people do, each year of a term is paid once, and a payment that was deleted stays away', async () => {
  // A step is a number from 0 to 7 for what is done and another that chooses the year, the payment
  // or the price. Such plain pairs can be shortened by fast-check when a run fails.
  const steps = fc.array(fc.tuple(fc.nat(7), fc.nat(1000)), { minLength: 4, maxLength: 18 })
  await fc.assert(
    fc.asyncProperty(steps, async steps => {
      clear()
      const dates = { valid_from: at('2021-01-01'), valid_to: at('2025-12-31') }
      const _id = await lease({ ...dates, payments: [yearly('2021-06-10', 100)] })
      /** Years whose payment somebody has deleted. */
      const deleted = new Set<number>()
      const termNow = () => Rentals.findOne(_id)!.payments[0]!
      // Submits the stored lease with this one term instead of its own. With the old id the term
      // is changed, without it replaced.
      const setTerm = (term: Term) => {
        const { user_id: _u, company_id: _c, created: _n, updated: _d, ...stored } = Rentals.findOne(_id)!
        return jana.call('Orvana_Rentals_SubmitRental', { ...stored, payments: [term] })
      }
      const yearOf = ({ period }: Payment) => Number(period)
      for (const [step, n] of steps) {
        const year = YEARS[n % YEARS.length]!
        const { id, payment_date, payment_price } = termNow()
        const made = Payments.find({ rental_id: _id, deleted: null }).fetch()
        // Math.max avoids a remainder by zero: without payments the index is 0 and one is
        // undefined, so the steps that need a payment do nothing.
        const one = made[n % Math.max(1, made.length)]
        if (step < 2) await generate(`${year}-01`, `${year}-12`)
        // The day moves within the first nine months: n = 4 gives 14 May. The term always starts
        // in 2021, so all five years stay covered.
        if (step === 2) await setTerm(yearly(`2021-0${1 + (n % 9)}-1${n % 9}`, payment_price, id))
        if (step === 3) await setTerm(yearly(dayOf(payment_date), 100 + (n % 7), id))
        if (step === 4 && one) await jana.call('Orvana_Rentals_Pay', { _id: one._id })
        if (step === 5 && one) {
          await jana.call('Orvana_Rentals_DeletePayment', { _id: one._id })
          // Deleting settles a year if the payment stood for its term. After deleting another one
          // the rent is owed again, so its year still has to turn up.
          if (standsForTerm(one)) deleted.add(yearOf(one))
        }
        // taken out and entered anew
        if (step === 6) await setTerm(yearly(dayOf(payment_date), payment_price))
        if (step === 7) {
          const today = new Date(`${year}-${dayOf(payment_date).slice(5)}T00:00Z`)
          // what is overdue costs what it did then
          const asked = { rental_id: _id, payment_date: today, price: priceOn(termNow(), dayOf(today)) }
          // A refusal is fine here: the same sum may have been typed for that day before.
          await jana.call('Orvana_Rentals_GeneratePayment', asked).catch(() => undefined)
          // by hand it returns, as long as that stands
          for (const payment of Payments.find({ rental_id: _id, deleted: null, by_hand: { $ne: true } }).fetch())
            deleted.delete(yearOf(payment))
        }
      }
      for (const year of YEARS) await generate(`${year}-01`, `${year}-12`)
      // what was typed beside a payment has covered another year
      for (const offer of await offersOf())
        if (offer.doubt === 'covered') await accept(offer).catch(() => 'made meanwhile')
      await change(_id, {})
      // what had been typed beside another one may take the place of one that is gone
      for (const payment of Payments.find({ rental_id: _id, deleted: null, by_hand: true }).fetch())
        if (payment.term_id) deleted.delete(yearOf(payment))
      const paid = Payments.find({ rental_id: _id, deleted: null, period: { $lt: '2026' }, term_id: { $ne: null } })
        .map(yearOf)
        .sort()
      // With DBG set, the steps and payments of a run are printed. fast-check gets the same value
      // as the path of the run to repeat and stops at its first failure.
      if (process.env.DBG)
        console.log(
          JSON.stringify(steps),
          [...deleted],
          Payments.find({ rental_id: _id })
            .map(
              p =>
                `${dayOf(p.payment_date)} ${p.period} ${p.price} term:${p.term_id === termNow().id} ${p.by_hand ? 'hand' : ''} ${p.deleted ? 'deleted' + p.deleted.toISOString() : ''} created ${p.created.toISOString()}`,
            )
            .join('\n'),
        )
      // Compared are whole lists: a year that was paid twice would appear twice, one that was
      // forgotten would be missing, and a deleted one that came back would be too much.
      expect(paid).toEqual(YEARS.filter(year => !deleted.has(year)))
    }),
    { numRuns: 40, seed: 7, ...(process.env.DBG && { path: process.env.DBG, endOnFailure: true }) },
  )
})

test('whatever a term costs meanwhile, its owner gets the last price for each period, or what was sent already', async () => {
  const steps = fc.array(fc.tuple(fc.nat(6), fc.nat(1000)), { minLength: 4, maxLength: 16 })
  await fc.assert(
    fc.asyncProperty(fc.boolean(), steps, async (isMonthly, steps) => {
      clear()
      // Either the twelve months of 2025 or the five years from 2021 to 2025. Both end with the
      // lease, so the number of periods is known beforehand.
      const [had, periods] = isMonthly ? [monthly('2025-01-10', 100), 12] : [yearly('2021-06-10', 100), YEARS.length]
      const dates = { valid_from: at('2021-01-01'), valid_to: at('2025-12-31') }
      const _id = await lease({ ...dates, payments: [had] })
      const standing = () => Payments.find({ rental_id: _id, deleted: null }).fetch()
      // The price is dated back to the first day of the term, so it holds for all periods, past
      // ones included. Without an id the term is entered anew.
      const cost = (payment_price: number, id?: string) =>
        change(_id, { payments: [{ ...had, payment_price, id, raised_since: had.payment_date }] })
      const all = async () => {
        for (const year of YEARS) await generate(`${year}-01`, `${year}-12`)
      }
      // Supplements are offered first and become payments once they are accepted; until then they
      // would be missing in the sums.
      const acceptRaises = async () => {
        for (const offer of await offersOf()) if (offer.doubt === 'raised') await accept(offer)
      }
      for (const [step, n] of steps) {
        const one = standing()[n % Math.max(1, standing().length)]
        const { id, payment_price } = Rentals.findOne(_id)!.payments[0]!
        const year = YEARS[n % YEARS.length]!
        if (step === 0) await all()
        if (step === 1) await cost(100 + 10 * (n % 5), id)
        // Passing no id replaces the term, at the same price or 10 more. What was paid for the old
        // one has to be found for the new one.
        if (step === 2) await cost(payment_price + 10 * (n % 2))
        if (step === 3 && one) await jana.call('Orvana_Rentals_Pay', { _id: one._id })
        if (step === 4 && one) await jana.call('Orvana_Rentals_Unpay', { _id: one._id })
        if (step === 5)
          await jana.call('Orvana_Rentals_GenerateAboForAllPayments', {
            ...months(`${year}-01`, `${year}-12`),
            today: new Date(),
          })
        if (step === 6) await acceptRaises()
      }
      await all()
      await acceptRaises()
      const sums = (payments: Payment[]) => {
        const sum: Record<string, number> = {}
        // A supplement can belong to several periods, and its parts are added to those. Any other
        // payment counts for its own period with its full price.
        for (const { period, price, supplements } of payments)
          for (const part of supplements ?? [{ period: period!, price }])
            sum[part.period] = (sum[part.period] ?? 0) + part.price
        return sum
      }
      // got counts what stands at the end, sent just what was paid or ordered. ?? falls back to
      // ordered where paid is missing.
      const [got, sent] = [sums(standing()), sums(standing().filter(({ paid, ordered }) => paid ?? ordered))]
      const { payment_price } = Rentals.findOne(_id)!.payments[0]!
      expect(Object.keys(got)).toHaveLength(periods)
      // An owner gets the present price, and where more was sent already, that remains: at a price
      // of 120 with 140 sent it is 140, with 100 sent it is 120.
      for (const period of Object.keys(got)) expect(got[period]).toBe(Math.max(payment_price, sent[period] ?? 0))
    }),
    {
      numRuns: 40,
      seed: 7,
      // only the supplement is paid when the term is entered anew
      examples: [
        [
          false,
          [
            [0, 0],
            [3, 0],
            [1, 1],
            [6, 0],
            [3, 5],
            [4, 0],
            [2, 0],
          ] as [number, number][],
        ],
      ],
    },
  )
})

/** One owner's name as different people write it. */
const SPELLINGS = ['Jan Novák', 'Novák Jan', 'Ing. Jan  Novák, CSc.', 'JAN NOVAK']

test('however leases are divided, deleted and entered anew, their owner gets what they cost, or what was sent', async () => {
  const steps = fc.array(fc.tuple(fc.nat(9), fc.nat(1000)), { minLength: 4, maxLength: 14 })
  await fc.assert(
    fc.asyncProperty(steps, async steps => {
      clear()
      // The spelling of the name depends on n, while land, price and day stay comparable. The same
      // owner has to be recognised under each of the four.
      const enter = (code: string, price: number, n: number) =>
        lease({
          ...half,
          plats: parcels(code),
          lenders: people(SPELLINGS[n % SPELLINGS.length]!),
          payments: [yearly('2026-10-01', price)],
        })
      const leases = () => Rentals.find({ deleted: null }, { sort: { _id: 1 } }).fetch()
      /** People pay what is left of an offer, and dismiss what was paid. */
      const decide = async (until = '2026-12') => {
        for (const offer of await offersOf(until)) {
          // A rest above zero is accepted with just that sum, so money that covers a part isn't
          // paid twice. An offer without a rest is dismissed.
          const rest = offer.price - offer.covered
          if (rest) await accept({ ...offer, price: rest })
          else
            await jana.call('Orvana_Rentals_DismissOffer', {
              rental_id: offer.rental._id,
              term_id: offer.term_id,
              period: offer.period,
            })
        }
      }
      /** With the price of an instalment or another one, on its day or some other. */
      const type = ({ _id, payments }: Rental, n: number) =>
        jana
          .call('Orvana_Rentals_GeneratePayment', {
            rental_id: _id,
            payment_date: at(['2026-10-01', '2026-11-01', '2026-08-20'][n % 3]!),
            price: n % 2 ? (payments[0]?.payment_price ?? 1000) : 100 * (1 + (n % 12)),
          })
          .catch((failure: { error: number }) => expect(failure.error).toBe(409))
      await enter('1', 1000, 0)
      for (const [step, n] of steps) {
        // There is always at least one lease: the steps that delete one enter another right after
        // that.
        const one = leases()[n % leases().length]!
        const prices = one.payments.map(({ payment_price }) => payment_price)
        if (step === 0) await generate('2026-10', '2026-11')
        if (step === 1) await abo('2026-11')
        if (step === 2) await decide()
        // Deleted and entered anew at the same price, or at 100 or 200 more. Whatever was sent for
        // the old lease counts for the new one.
        if (step === 3) {
          await jana.call('Orvana_Rentals_DeleteRental', { _id: one._id })
          await enter('1', prices[0]! + 100 * (n % 3), n)
        }
        if (step === 4)
          await change(one._id, {
            payments: one.payments.map(term => ({ ...term, payment_price: 100 * (5 + (n % 9)) })),
          })
        // One instalment is divided into two halves in October and November; the first keeps its
        // id. A lease that has two already is left alone.
        if (step === 5 && one.payments.length === 1)
          await change(one._id, {
            payments: [{ ...one.payments[0]!, payment_price: prices[0]! / 2 }, yearly('2026-11-01', prices[0]! / 2)],
          })
        // One lease is replaced by two on the same parcel, one at the old price and one at half of
        // it.
        if (step === 7 && n % 3 === 0) {
          await jana.call('Orvana_Rentals_DeleteRental', { _id: one._id })
          for (const part of [1, 2]) await enter('1', prices[0]! / part, n)
        }
        if (step === 6) await change(one._id, { lenders: people(SPELLINGS[n % SPELLINGS.length]!) })
        if (step === 8) await type(one, n)
        // its first payment is typed before anybody enters what it costs
        if (step === 9) {
          await jana.call('Orvana_Rentals_DeleteRental', { _id: one._id })
          const _id = await lease({ ...half, plats: parcels('1'), lenders: people(SPELLINGS[0]!), payments: [] })
          await type(Rentals.findOne(_id)!, n)
          // In one of four cases the typed sum goes to the bank before the lease gets its
          // instalment.
          if (n % 4 === 0) await abo('2026-11')
          await change(_id, { payments: [yearly('2026-10-01', prices[0]!)] })
        }
      }
      // what was typed may be meant for later years
      for (const year of [2026, 2027, 2028, 2029]) {
        vi.setSystemTime(`${year}-06-15T09:00Z`)
        await generate(`${year}-10`, `${year}-11`)
        await decide(`${year}-12`)
      }
      vi.setSystemTime(`${TODAY}T09:00Z`)
      const sum = (values: number[]) => values.reduce((all, value) => all + value, 0)
      const payments = Payments.find({ deleted: null }).fetch()
      const cost = sum(leases().flatMap(rental => rental.payments.map(({ payment_price }) => payment_price)))
      const got = sum(payments.map(({ price }) => price))
      // Four years have to bring at least four times what the leases cost at the end.
      expect(got).toBeGreaterThanOrEqual(4 * cost)
      // what one of several gets too much stays with that one
      if (leases().length > 1) return
      const sentFor = (year: number) =>
        sum(
          payments
            .filter(
              ({ paid, ordered, by_hand, period, term_id }) =>
                (paid ?? ordered ?? by_hand) && term_id && period === String(year),
            )
            .map(({ price }) => price),
        )
      // For each year the owner is due the present price, or what was sent or typed for that year
      // if it was more.
      const due = sum([2026, 2027, 2028, 2029].map(year => Math.max(cost, sentFor(year))))
      // what was typed as a part of a year's rent stays with that when it becomes cheaper
      const parts = sum(payments.filter(({ term_id }) => !term_id).map(({ price }) => price))
      expect(got).toBeGreaterThanOrEqual(due)
      // Sums without a term, such as parts that became superfluous when the rent sank, may come on
      // top. Nothing beyond them is allowed.
      expect(got).toBeLessThanOrEqual(due + parts)
    }),
    { numRuns: 60, seed: 7 },
  )
})

test('whoever pays each month what is due pays the rent of each year once, less what was typed ahead', async () => {
  /** What happens in a month: nothing, money typed, a higher price, or the lease is entered anew. */
  const month = fc.tuple(fc.nat(5), fc.nat(1000))
  await fc
    .assert(
      fc.asyncProperty(fc.nat(3), fc.array(month, { minLength: 6, maxLength: 26 }), async (kind, steps) => {
        clear()
        // The months are counted from 2 June, early enough for the instalments of the first month
        // to be still ahead.
        vi.setSystemTime('2026-06-02T09:00Z')
        // The kinds are rent due on the last day of the year, in its first month and in autumn,
        // and rent by the month on the 30th, a day that February doesn't have.
        const term = [
          yearly('2024-12-31', 1200),
          yearly('2024-01-15', 1200),
          yearly('2024-10-05', 1200),
          monthly('2024-01-30', 100),
        ][kind]!
        let price = term.payment_price
        const enter = () =>
          jana.call<string>('Orvana_Rentals_SubmitRental', {
            ...half,
            lenders: people('Jan Novák'),
            bank_account_number: '1011038930/5500',
            plats: parcels('1'),
            payments: [{ ...term, payment_price: price }],
          })
        /** Whoever types a year's rent soon after he has said that it isn't owed has thought better of it. */
        let doubted = 0
        /** The farmer knows that all earlier months are paid. */
        const enterKnown = async () => {
          const rental_id = await enter()
          const today = new Date()
          // Remembered for yearly rent alone; for months it stays 0, which lies far enough back to
          // have no effect.
          doubted = term.payment_period === 'yearly' ? +today : 0
          // Dismisses what was due before the entry. Instalments of the current month that are
          // still ahead stay open.
          for (const { term_id, period, payment_date } of await offersOf(dayOf(today).slice(0, 7)))
            if (payment_date < today) await jana.call('Orvana_Rentals_DismissOffer', { rental_id, term_id, period })
          return rental_id
        }
        let _id = await enterKnown()
        // The count kept beside the server: typed is all money typed so far, ahead what of it no
        // instalment has used, and owed what instalments have asked for beyond that.
        let [typed, ahead, owed, isAnew] = [0, 0, 0, false]
        for (const [i, [step, n]] of steps.entries()) {
          // Each step lies a month after the last. Date.UTC carries months beyond 11 over into the
          // next year, so the seventh step after June is January 2027.
          const now = new Date(Date.UTC(2026, 5 + i, 2, 9))
          vi.setSystemTime(now)
          const name = dayOf(now).slice(0, 7)
          if (step === 1 || step === 2) {
            // For 122 days after such a dismissal the price less one crown is typed, 1,199 instead
            // of 1,200, so that it can't be taken for the year that was said not to be owed.
            const isPart = +now - doubted < 122 * 86_400_000
            // no raise: what is missing since then would count for that
            const sum = step === 1 ? price - Number(isPart) : 15 + 10 * (n % 200)
            const payment_date = at(`${name}-${10 + (n % 18)}`)
            await jana.call('Orvana_Rentals_GeneratePayment', { rental_id: _id, payment_date, price: sum, again: true })
            typed += sum
            ahead += sum
          }
          // The raise of 10 holds from today, as raised_since is emptied. It is left out once the
          // lease has been entered anew, just as a new entry is left out after a raise.
          if (step === 3 && !isAnew) {
            price += 10
            await change(_id, {
              payments: Rentals.findOne(_id)!.payments.map(each => ({
                ...each,
                payment_price: price,
                raised_since: undefined,
              })),
            })
          }
          // a lease that is entered anew knows no earlier price
          if (step === 4 && price === term.payment_price) {
            await jana.call('Orvana_Rentals_DeleteRental', { _id })
            _id = await enterKnown()
            isAnew = true
          }
          // What follows happens a minute later than the typing or the change, so the order of
          // their times is clear.
          vi.setSystemTime(new Date(+now + 60_000))
          const isDue = term.payment_period === 'monthly' || name.slice(5) === dayOf(term.payment_date).slice(5, 7)
          if (isDue) {
            // Money typed before pays first: with 1,500 ahead and a price of 1,200 nothing is
            // owed, and 300 are kept for the next instalment.
            const used = Math.min(ahead, price)
            ahead -= used
            owed += price - used
          }
          await generate(name)
          for (const offer of await offersOf(name)) {
            const rest = offer.price - offer.covered
            const { term_id, period } = offer
            // the farmer knows that all earlier months are paid
            if (dayOf(offer.payment_date) >= name && rest) await accept({ ...offer, price: rest })
            else await jana.call('Orvana_Rentals_DismissOffer', { rental_id: _id, term_id, period })
          }
          await jana.call('Orvana_Rentals_GenerateAboForAllPayments', { ...months(name), today: now })
          // Typed payments go to the bank too, and those of deleted leases are still counted.
          // After each month the sum sent has to equal what was typed and what was owed beyond it.
          const sent = Payments.find({ ordered: { $ne: null } }).map(each => each.price)
          expect(
            sent.reduce((sum, each) => sum + each, 0),
            name,
          ).toBe(typed + owed)
        }
      }),
      { numRuns: 60, seed: 7 },
    )
    .finally(() => vi.setSystemTime(`${TODAY}T09:00Z`))
})

test('what is owed on a day stays owed, whatever is agreed from then on; one that had ended and is prolonged runs through', async () => {
  // A step is the way in which the lease changes, a number that shapes the change, and 1 to 300
  // days that pass before it.
  const step = fc.tuple(fc.nat(10), fc.nat(1000), fc.integer({ min: 1, max: 300 }))
  const owedBefore = async (day: string) =>
    (await jana.call<{ price: number } | undefined>('Orvana_Rentals_GetOverdue', { before: at(day) }))?.price ?? 0
  // Nine ways to change a lease, each built from its present terms and the day. The numbers drawn
  // go up to 10, so 9 and 10 find no way here and stand for a payment instead.
  const ways: ((terms: Term[], today: string, n: number) => Partial<Rental> | { payments: Term[] })[] = [
    terms => ({ payments: terms.map(term => ({ ...term, raised_since: undefined })) }),
    (terms, _, n) => ({
      payments: terms.map(term => ({ ...term, payment_price: 100 * (1 + (n % 20)), raised_since: undefined })),
    }),
    // counted another way from today on, or from a later day
    (terms, today, n) => ({
      payments: terms.map(term => ({
        ...term,
        payment_period: term.payment_period === 'yearly' ? ('monthly' as const) : ('yearly' as const),
        ...(n % 2 && { payment_date: at(later(today, n % 400)) }),
      })),
    }),
    // other instalments in place of all these
    (_, today, n) => ({
      payments: [1, 2, 3].slice(n % 3).map(part => yearly(later(today, 30 + 100 * part), 400)),
    }),
    (terms, today, n) => ({ payments: terms.map(term => ({ ...term, payment_date: at(later(today, n)) })) }),
    terms => ({ payments: terms.map(({ id: _, ...term }) => term) }),
    terms => ({ payments: terms.slice(1) }),
    // renewed in place
    (_, today, n) => ({ valid_from: at(later(today, n % 200)), valid_to: at(later(today, 2000)) }),
    (_, today, n) => ({ valid_to: at(later(today, 400 + n)) }),
  ]
  // Adds days to a day. It is defined after the ways that use it, which is no problem, as those
  // are called later.
  const later = (day: string, days: number) => dayOf(new Date(+at(day) + days * 86_400_000))
  await fc
    .assert(
      fc.asyncProperty(fc.nat(2), fc.array(step, { minLength: 2, maxLength: 8 }), async (kind, steps) => {
        clear()
        let today = '2025-02-10'
        vi.setSystemTime(`${today}T09:00Z`)
        const payments = [
          [yearly('2023-10-01', 1200)],
          [yearly('2023-04-01', 600), yearly('2023-10-01', 600)],
          [monthly('2024-06-05', 100)],
        ][kind]!
        const _id = await lease({ valid_from: at('2023-01-01'), valid_to: at('2035-12-31'), payments })
        // last is the day of the previous step and left what was owed on it, after whatever was
        // done then.
        let [last, left] = [today, await owedBefore(today)]
        for (const [way, n, days] of steps) {
          today = later(today, days)
          vi.setSystemTime(`${today}T09:00Z`)
          // Time alone must not change an old debt: asked about the previous day, the server has
          // to give the same sum as it did then.
          expect(await owedBefore(last), `of ${last} on ${today}`).toBe(left)
          const owed = await owedBefore(today)
          const change_ = ways[way]
          if (change_) {
            const stored = Rentals.findOne(_id)!
            const now = change_(stored.payments as Term[], today, n)
            // Worked out before the change is saved, from the lease as it stands and as it will
            // be. When an ended lease is prolonged, this is what has fallen due since the end and
            // is owed now.
            const sinceEnd = owedSinceEnd(stored, { ...stored, ...now } as Rental, Payments.find({}).fetch())
            await change(_id, now)
            // The debt of today is the same before and after the change, apart from that sum; for
            // the other ways it adds nothing.
            expect(await owedBefore(today), `${today} ${JSON.stringify(now)}`).toBe(owed + sinceEnd)
          } else if (owed) {
            // a part of it, or all
            const price = n % 2 ? owed : Math.ceil(owed / 3)
            // The payment is all that is owed or a third, rounded up: of 1,000 that is 334. It is
            // typed as paid today, and the debt has to sink by exactly that.
            await jana.call('Orvana_Rentals_GeneratePayment', {
              rental_id: _id,
              payment_date: at(today),
              price,
              again: true,
              paid_on: at(today),
            })
            expect(await owedBefore(today), `${price} paid`).toBe(owed - price)
          }
          ;[last, left] = [today, await owedBefore(today)]
        }
      }),
      { numRuns: 60, seed: 7 },
    )
    .finally(() => vi.setSystemTime(`${TODAY}T09:00Z`))
})
