/*
 * Pins down how a lease gets its status, which sent leases are refused, how sums and prices come
 * out, and how a property sheet fills a lease. The tables run one body over many rows, and a row's
 * first entry goes into the test's name. The status tests share one fixed moment and a helper that
 * counts days from it. The last test hands its first result on to the later steps, so their order
 * matters.
 */
import { expect, test } from 'vitest'
import './rentals.ts'
import { filledBySheet } from './filledBySheet.ts'
import { RealEstateHelper } from './realEstates.ts'
import { type Rental, Rentals, SentRentalSchema } from './rentals.ts'
import { overlayAreaSum, priceSum, taxSum } from './sums.ts'
import { pricedByKind } from './pricing.ts'

const DAY = 86_400_000
const now = new Date('2026-03-10T09:00:00Z')
/**
 * Negative counts lie in the past. Undefined stays undefined, so that a row can leave a date out
 * altogether.
 */
const days = (count: number | undefined) => (count === undefined ? undefined : new Date(now.getTime() + count * DAY))

// Exactly 31 days are 2,678,400,000 ms, which isn't more than `inAlert`, so that lease is in
// alert; 31.00001 days are 864 ms longer and it is still plainly active. Without any end a lease
// is active before its beginning is even looked at, hence the first row.
test.each([
  ['open-ended, though it begins next year', 300, undefined, undefined, 'active_rental'],
  ['31 days before its end', -1, 31, undefined, 'active_in_alert'],
  ['a moment earlier', -1, 31.00001, undefined, 'active_rental'],
  ['with a notice that ends first', -1, 10, 5, 'active_in_cancel'],
  ['with a notice beyond its end', -1, 10, 30, 'active_in_alert'],
  ['with a notice alone', -1, undefined, 60, 'active_rental'],
  ['since yesterday over', -9, -1, undefined, 'after_validity'],
  ['from tomorrow on', 1, 300, undefined, 'before_validity'],
])('a lease %s', (_, from, to, notice, status) => {
  const [valid_from, valid_to, notice_period_end_date] = [from, to, notice].map(days)
  // `now` is handed over because `getStatus` would otherwise take the clock's time, and the
  // results would change as days pass.
  expect(
    Rentals.getStatus(
      { valid_from: valid_from!, valid_to: valid_to!, notice_period_end_date: notice_period_end_date! },
      now,
    ),
  ).toBe(status)
})

test.each([
  ['runs until then', 100, 'active_rental'],
  ['has ended already', -5, 'before_validity'],
])('a lease that is renewed from a coming day and %s', (_, end, status) => {
  // If this agreement ends in 100 days, `getValidFrom` gives its beginning, 900 days ago, so the
  // lease has begun and its end is too far off for an alert. If it ended 5 days ago, the beginning
  // stays at day 101, which is still ahead.
  const former = { changed: days(-10)!, payments: [], valid_from: days(-900)!, valid_to: days(end)! }
  const renewed = { valid_from: days(101)!, valid_to: days(900)! }
  expect(Rentals.getStatus({ ...renewed, agreements: [former] }, now)).toBe(status)
})

// A lender's `type` or a `digitized: false` alone says nothing, and the fault of an empty lease
// stands at `lenders`, where the check hangs. A wrong year is reported at its own row, but too
// many dues at `payments` as a whole: 50 monthly terms make 600 a year.
test.each([
  [
    'nothing but its blank rows',
    { lenders: [{ type: 'FO', address: {} }], plats: [{ digitized: false }] },
    ['lenders'],
  ],
  ['its lender', { lenders: [{ type: 'FO', name: 'Jan Novák' }] }, []],
  ['its parcel', { lenders: [], plats: [{ plat_code: '12' }] }, []],
  [
    'its parcel and a price below nothing',
    { lenders: [], plats: [{ plat_code: '12' }], total_price: -5 },
    ['total_price'],
  ],
  ['no more, but is known already', { _id: 'a'.repeat(24), lenders: [] }, []],
  [
    'a year that nobody means',
    { lenders: [{ type: 'FO', name: 'Jan' }], payments: [{ payment_date: new Date('0202-10-01') }] },
    ['payments.0.payment_date'],
  ],
  [
    'a rent in twelve parts since 1950',
    { lenders: [{ type: 'FO', name: 'Jan' }], payments: Array(12).fill({ payment_date: new Date('1950-10-01') }) },
    [],
  ],
  [
    'more months than anybody has paid',
    {
      lenders: [{ type: 'FO', name: 'Jan' }],
      payments: Array(50).fill({ payment_date: new Date('1990-10-01'), payment_period: 'monthly' }),
    },
    ['payments'],
  ],
])('a lease that tells %s', (_, lease, faulty) => {
  expect(SentRentalSchema.faults(lease).map(({ name }) => name)).toEqual(faulty)
})

// The whole parcel costs 10,000 × 0.5 = 5000. A numerator that is zero or unreadable counts as 1,
// a zero denominator divides nothing, and a number without a slash doesn't multiply the price.
test.each([
  ['1/2', 2500],
  ['0/2', 2500],
  ['1/0', 5000],
  ['x/2', 2500],
  ['3', 5000],
  [undefined, 5000],
])('a share of %s costs %d Kč', (part, price) => {
  expect(priceSum({ plats: [{ overlay_area: 10_000, price: 0.5, part }] })).toBe(price)
})

test('tax counts with parcels that pay it with the rent, and every area counts', () => {
  // Only the parcel with `digitized: true` adds its tax, so the 20 is left out. Areas add up to 5
  // + 7 whatever that flag says, and a missing one adds nothing.
  const plats = [{ tax: 10, digitized: true, overlay_area: 5 }, { tax: 20 }, { overlay_area: 7, price: 1 }]
  expect([taxSum({ plats }), overlayAreaSum({ plats }), priceSum({})]).toEqual([10, 12, 0])
})

test('owners who lease their shares of one parcel lease its area once', () => {
  // Each lease counts 32,468 / 2 = 16,234, so the two halves give the whole parcel once.
  const half = { plats: [{ overlay_area: 32_468, part: '1/2' }] }
  expect(overlayAreaSum(half) + overlayAreaSum(half)).toBe(32_468)
})

test('a price agreed for a kind of land holds for all its parcels', () => {
  const plats = [
    { land_type: '2', price: 9 },
    { land_type: '7', price: 9 },
  ]
  // The agreed price is for a hectare and a parcel's own for a square metre: 5000 / 10,000 = 0.5.
  // Kind 7 is listed without a price, so its parcel keeps 9.
  const prices = [{ land_type: '2', price: 5000 }, { land_type: '7' }]
  expect(pricedByKind(plats, prices).map(({ price }) => price)).toEqual([0.5, 9])
})

test('own land is known however its number is written', () => {
  // The second parcel has no community code, so its number alone doesn't match. Spaces count
  // neither in the number nor in the code, but a capital letter does.
  const own = [{ plat_code: 'st. 12', cadastral_community_code: '643205' }, { plat_code: '123/4' }]
  const isOwn = (code: string, area = ' 643205') => RealEstateHelper.isOwnRealEstate(code, area, own)
  expect([isOwn('st.12'), isOwn('st. 1 2'), isOwn('St. 12'), isOwn('st. 12', '643211'), isOwn('123/4')]).toEqual([
    true,
    true,
    false,
    false,
    false,
  ])
})

const parcel = (id: string, number: string) => ({
  PAR_IDENT: [{ parcela: [{ id: [id], par_cis: [number] }] }],
  DRUH_POZ: ['orná půda'],
  VYMERA_PARCELY: ['1500'],
})
const sheet = {
  LIST_TEXT: [
    {
      TEXTY: [
        {
          ZAHLAVI_LV: [
            { CISLO_LV: ['12'], TEL_ID: ['77'], KATASTR_UZEMI: [{ kod: ['643205'], nazev: ['Horní Lhota'] }] },
          ],
          POZEMKY: [{ PARCELA: [parcel('1', '10'), parcel('2', '11')] }],
        },
      ],
    },
  ],
}
/**
 * One owner entry stands for two people. `rc6` and `rc7` belong together by position, so the
 * second of each make 555202/222. Both people get the one address, and both parcels the share in
 * `podil`.
 */
const spouses = {
  id: ['5'],
  bsm1_jmeno: ['Jan'],
  bsm1_prijmeni: ['Novák'],
  bsm2_jmeno: ['Marie'],
  bsm2_prijmeni: ['Nováková'],
  rc6: ['500101', '555202'],
  rc7: ['111', '222'],
  adresa: [{ obec: ['Horní Lhota'], cislo_domovni: ['7'], psc: ['58801'] }],
  podil: '1/2',
}

const begun = { plats: [{}], lenders: [{ type: 'FO' }] } as Pick<Rental, 'plats' | 'lenders'>

test('a property sheet fills a new lease, and adds nothing the second time', () => {
  const filled = filledBySheet(begun, { propertySheet: sheet, owner: spouses, fillAll: false })
  expect(filled.lenders.map(({ name, personal_id, address }) => [name, personal_id, address?.city])).toEqual([
    ['Jan Novák', '500101/111', 'Horní Lhota'],
    ['Marie Nováková', '555202/222', 'Horní Lhota'],
  ])
  expect(
    filled.plats.map(({ plat_code, part, overlay_area, land_type }) => [plat_code, part, overlay_area, land_type]),
  ).toEqual([
    ['10', '1/2', 1500, '2'],
    ['11', '1/2', 1500, '2'],
  ])
  // A name changed by hand must survive a second filling: the row still has its `personal_id`, and
  // no third lender may appear.
  const own = { ...filled, lenders: [{ ...filled.lenders[0]!, name: 'Jan Novák st.' }, filled.lenders[1]!] }
  expect(filledBySheet(own, { propertySheet: sheet, owner: spouses, fillAll: false })).toEqual(own)
  const firm = { id: ['6'], ico: ['27074358'], nazev: ['Statek s.r.o.'] }
  // With `fillAll` the sheet's owner takes the place of both spouses. `toMatchObject` lets the
  // firm have further fields, but the list of others must really be empty.
  const [lender, ...others] = filledBySheet(own, { propertySheet: sheet, owner: firm, fillAll: true }).lenders
  expect([lender, others]).toMatchObject([
    { type: 'PO', company_name: 'Statek s.r.o.', company: { company_id: '27074358' } },
    [],
  ])
})
