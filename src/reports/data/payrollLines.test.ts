/*
 * Runs linesOf on made-up works of one person and checks the lines that come out: how works are
 * grouped, and how days, hours, hectares and prices are shared among them. `work` builds a work
 * from its local beginning and its length in hours, with `more` overriding any field, and `lines`
 * keeps just the payroll line of each result.
 */
import { expect, test } from 'vitest'
import { localInstant } from '../../core/data/dates.ts'
import { linesOf, type PaidWork, type Worker } from './payrollLines.ts'

const worker: Worker = { cprac: '1002', prof: '2', druhm: '101', multiplication: 'hodiny', rate: 210 }
/**
 * Gives each built work an id of its own. activity_id reads the number before `works` raises it,
 * so both hold the same id.
 */
let works = 0
function work(begin: string, hours: number, more: Partial<PaidWork> = {}): PaidWork {
  const from = localInstant(begin.slice(0, 10), begin.slice(11))
  return {
    from,
    to: new Date(from.getTime() + hours * 3_600_000),
    minutes: hours * 60,
    land: [],
    isSecondary: false,
    activity_id: `w${works}`,
    works: [`w${works++}`],
    activity_type: 'tilling',
    prace: '20',
    ...more,
  }
}
const lines = (who: Worker, ...done: PaidWork[]) => linesOf(who, done).map(({ line }) => line)

test('works of one kind on one day make one line, and a day in several lines stays one day', () => {
  const made = linesOf(worker, [
    work('2026-03-11 06:00', 3, { activity_type: 'transport', prace: '90' }),
    work('2026-03-10 06:00', 3),
    work('2026-03-10 10:00', 2),
    work('2026-03-10 13:00', 2, { activity_type: 'harvesting', prace: '30', isSecondary: true }),
  ])
  // The day is shared by hours: 5 and 2 of 7 make 0.71 and 0.29, which add up to 1 again. The work
  // of the 11th was given first and still comes last.
  expect(
    made.map(({ line, activities }) => [line.datpr, line.prace, line.pvedl, line.hodiny, line.dny, activities.length]),
  ).toEqual([
    ['2026-03-10', '20', '0', 5, 0.71, 2],
    ['2026-03-10', '30', '1', 2, 0.29, 1],
    ['2026-03-11', '90', '0', 3, 1, 1],
  ])
  expect(made[0]!.line).toMatchObject({
    cprac: '1002',
    prof: '2',
    druhm: '101',
    doklad: '202603',
    sazba: 210,
    mzda: 1050,
  })
})

test('a night is one day, and a work of several days counts for all on which no other began', () => {
  const days = (...done: PaidWork[]) => lines({ ...worker, multiplication: 'dny' }, ...done).map(({ dny }) => dny)
  expect(days(work('2026-03-10 22:00', 8))).toEqual([1])
  expect(days(work('2026-03-10 06:00', 60))).toEqual([3])
  // The 60 hours touch the 10th, 11th and 12th, but the 11th goes to the work that began on it.
  expect(days(work('2026-03-10 06:00', 60), work('2026-03-11 08:00', 4))).toEqual([2, 1])
  const hay = work('2026-03-10 08:00', 30, { activity_type: 'mowing' })
  // The first work reaches the 14th and leaves the 12th to the third, so the 10th counts for 4
  // days, shared by 100 and 30 hours: 3.08 and 0.92. The third runs to the 16th, but the 13th and
  // 14th are counted already, which leaves it 3.
  expect(days(work('2026-03-10 06:00', 100), hay, work('2026-03-12 05:00', 100))).toEqual([3.08, 0.92, 3])
  // of a mistyped year nobody counts all days
  expect(days(work('2026-03-10 00:00', 1100 * 24))).toEqual([1000])
})

test('hours and price of a work are shared out among its crops, and nothing is lost', () => {
  const land = [
    { crop: 'wheat', vnitr: '111', hectares: 2 },
    { crop: 'rape', vnitr: '112', hectares: 1 },
    { hectares: 1 },
  ]
  // 5/3 hours are 167 hundredths, shared 2:1:1 as 84, 42 and 41; the price is shared the same way
  // in hellers.
  const made = lines(worker, work('2026-03-10 06:00', 5 / 3, { land, price: 1000.01 }))
  expect(made.map(line => [line.vnitr, line.hodiny, line.mnoz, line.cenapr])).toEqual([
    ['111', 0.84, 2, 500.01],
    ['112', 0.42, 1, 250],
    [undefined, 0.41, 1, 250],
  ])
})

// Each work lasts 8 hours, so 210 an hour makes 1680, while 12.5 hectares at 90 make 1125. A
// personal rate of 0 counts, as only a missing one gives way to the worker's.
test.each<[string, Worker, Partial<PaidWork>, number | undefined, number | undefined]>([
  ['by hours at the rate of the type of wage', worker, {}, 210, 1680],
  ['by hours at the rate that the farm keeps for the person', worker, { rate: 250 }, 250, 2000],
  ['nothing by hours, where the farm keeps a rate of 0 for the person', worker, { rate: 0 }, 0, 0],
  ['by days, whatever an hour costs', { ...worker, multiplication: 'dny', rate: 1600 }, { rate: 250 }, 1600, 1600],
  ['by hectares', { ...worker, multiplication: 'množství', rate: 90 }, { land: [{ hectares: 12.5 }] }, 90, 1125],
  ['by what is yet to be entered', { ...worker, multiplication: 'množství', rate: 90 }, {}, 90, undefined],
  ['by hours without any rate', { cprac: '1' }, {}, undefined, undefined],
])('paid %s', (_, who, more, rate, wage) => {
  expect(lines(who, work('2026-03-10 06:00', 8, more))).toMatchObject([{ sazba: rate, mzda: wage }])
})

test('what was spent on other work is no line, and what has no times waits for its hours', () => {
  expect(lines(worker, work('2026-03-10 06:00', 2, { minutes: 0 }))).toEqual([])
  // Beginning and end are the same here, so the work isn't taken for one whose time went to
  // another.
  expect(lines(worker, work('2026-03-10 06:00', 0))).toMatchObject([{ hodiny: 0, dny: 1, mzda: 0 }])
})

test('hectares and price of a work stand in a line, also when all its time belongs to another', () => {
  // All these works run from 06:00 for 8 hours and so overlap; 0 minutes mean that attendance gave
  // the time to the other.
  const on = (crop: string, hectares: number, price: number, minutes: number) =>
    work('2026-03-10 06:00', 8, { land: [{ crop, hectares }], price, minutes })
  const byHectares: Worker = { ...worker, multiplication: 'množství', rate: 100 }
  const shown = (who: Worker, ...done: PaidWork[]) =>
    lines(who, ...done).map(({ hodiny, dny, mnoz, cenapr, mzda }) => [hodiny, dny, mnoz, cenapr, mzda])
  // One crop makes one line, paid for 5 + 7 hectares at 100.
  expect(shown(byHectares, on('wheat', 5, 1000, 0), on('wheat', 7, 2000, 480))).toEqual([[8, 1, 12, 3000, 1200]])
  // two fields of one day, entered as two works: both took their time
  expect(shown(worker, on('wheat', 5, 1000, 0), on('rape', 15, 2000, 480))).toEqual([
    [2, 0.25, 5, 1000, 420],
    [6, 0.75, 15, 2000, 1260],
  ])
  // nobody can tell how long the other kind of work took
  const other = { ...on('wheat', 5, 1000, 0), activity_type: 'harvesting' }
  // The kinds differ, so no hours are shared; the second line stays for its hectares and price,
  // with a wage of 0.
  expect(shown(worker, on('wheat', 7, 2000, 480), other)).toEqual([
    [8, 1, 7, 2000, 1680],
    [0, 0, 5, 1000, 0],
  ])
})
