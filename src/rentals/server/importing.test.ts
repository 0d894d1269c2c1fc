/*
 * Runs the import of a contracts file and a parcels file against a test server, and checks both
 * the leases it stores and the report it returns. The tests build small semicolon-separated files,
 * have the columns guessed from their headings or name them by hand, and import them as one user.
 * Server and user are shared by all tests, so each test after the first empties `Rentals` before
 * it starts. The first one counts on finding no leases at all. Many tests import the same files
 * twice, since a repeated import must add nothing.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../core/server/index.ts'
import './index.ts'
import { dayOf } from '../../core/data/dates.ts'
import { asUser, transact } from '../../platform/server.ts'
import { testServer, turnsDuring } from '../../platform/testing.ts'
import { contractColumns, flat, guessed, type Mapping, nested, platColumns } from '../data/importing.ts'
import { Rentals } from '../data/rentals.ts'
import { importRentals as importFiles } from './importing.ts'
import { MOST_LEASES } from './rentals.ts'

/**
 * The importer takes the bytes of files, so the texts are encoded as UTF-8 here, and their
 * accented letters pass through its decoding too.
 */
const importRentals = (contracts: string, plats: string, mapping: Mapping) =>
  importFiles(Buffer.from(contracts), Buffer.from(plats), mapping)

/**
 * Both are filled before the first test runs, so they may be used inside tests only, not in the
 * tables that are built while the file loads.
 */
let server: Awaited<ReturnType<typeof testServer>>
let userId: string
beforeAll(async () => {
  server = await testServer()
  userId = (await server.person('jana@import.cz')).userId!
})
afterAll(() => server.close())

const contracts = `Číslo smlouvy;Jméno;Příjmení;Název firmy;IČO;Platí od;Platí do;Datum splatnosti;Číslo účtu;Kód banky
12/2020;Jan;Novák;;;1. 10. 2020;30.09.2030;1.10.2021;1011038930;5500
12 / 2020;Marie;Nováková;;;;;;;
13/2020;;;Statek s.r.o.;27074358;2020-01-01;31.4.2030;;;
1/2019;Stará;Smlouva;;;;;;;`
const plats = `Smlouva;Katastrální území;Parcela;Druh pozemku;Výměra;Cena;Podíl
12/2020;643205;123/4;orná půda;1,5;4 000;1/2
12/2020;Horní Lhota;st.7;zahrada;0,05;4000;
13/2020;Kocourkov;9;Louka;kus;4000;
99/2020;643205;1;orná půda;1;1;`

/**
 * Splits at each semicolon and line feed without regard to quotes or carriage returns, so it suits
 * only plain headings with bare line feeds, as in these tests.
 */
const headings = (file: string) => file.split('\n')[0]!.split(';')

test('two files become leases, each line that could not be used is named, and known leases stay as they are', async () => {
  // The unit is a value of its own and not the heading of a column. It comes last so that it wins
  // over anything guessed. The contract and parcel columns share one object, which works because
  // the keys of parcels have a prefix.
  const mapping: Mapping = {
    ...guessed(contractColumns, headings(contracts)),
    ...guessed(platColumns, headings(plats)),
    'plat.overlay_area_unit': 'ha',
  }
  // The mapping has dotted keys, and it must survive being turned into nested objects and back
  // without losing or renaming one.
  expect(flat(nested(mapping))).toEqual(mapping)
  const run = () => asUser(userId, () => importRentals(contracts, plats, mapping))
  // This lease stands before the import and has a note that no file contains, so the note shows
  // afterwards whether the import has overwritten it.
  asUser(userId, () => Rentals.insert({ contract_number: '1/2019', note: 'upraveno ručně' }))
  const { created, plats: count, faults, noDue, noEnd } = await run()
  expect([created, count, faults.map(({ file, line, reason }) => `${file} ${line} ${reason}`)]).toEqual([
    2,
    3,
    [
      'contracts 4 rentals.import.noDate',
      'contracts 5 rentals.import.known',
      'plats 4 rentals.import.noArea',
      'plats 4 rentals.import.noCadastralArea',
      'plats 4 rentals.import.noLandType',
      'plats 5 rentals.import.noContract',
    ],
  ])

  // The contract has no due day in the file, and its end was refused as a date, so it is named in
  // both lists although it was created.
  expect([noDue, noEnd]).toEqual([['13/2020'], ['13/2020']])

  // The second row of this contract has only a name, so account, dates and due day come from the
  // first. The rent is 1.5 × 4000 × 1/2 = 3000 and 0.05 × 4000 = 200, together 3200. Prices are
  // stored for a square metre: 4000 / 10 000 = 0.4.
  const lease = Rentals.findOne({ contract_number: '12/2020' })!
  expect(lease).toMatchObject({
    lenders: [
      { type: 'FO', name: 'Jan Novák' },
      { type: 'FO', name: 'Marie Nováková' },
    ],
    bank_account_number: '1011038930/5500',
    // 1.5 ha of which half is leased, and 0.05 ha
    total_price: 3200,
    payments: [{ payment_period: 'yearly', payment_price: 3200 }],
    plats: [
      { cadastral_community: 'Horní Lhota', plat_code: '123/4', land_type: '2', overlay_area: 15_000, price: 0.4 },
      { cadastral_community_code: '643205', plat_code: 'st. 7', land_type: '5', overlay_area: 500 },
    ],
  })
  expect([lease.valid_from, lease.valid_to].map(dayOf)).toEqual(['2020-10-01', '2030-09-30'])
  expect(Rentals.findOne({ contract_number: '13/2020' })?.lenders).toMatchObject([
    { type: 'PO', company_name: 'Statek s.r.o.', company: { company_id: '27074358' } },
  ])
  // The second run creates nothing: the three leases are the two from the files and the one
  // inserted by hand.
  expect([(await run()).created, Rentals.find({ note: 'upraveno ručně' }).count(), Rentals.find().count()]).toEqual([
    0, 1, 3,
  ])
})

const A = '1011038930/5500'
const B = '2000145399/0100'
interface Rows {
  case: string
  /** Name, account, Kč, due day. */
  rows: [string, string, number | '', string][]
  /** What the one parcel costs by its own price. */
  cost?: number
  /**
   * Each text is put together like `told` below: lenders, account or a dash, share of the parcel,
   * then month, day and sum of each instalment. With 1000 and 500 the shares are 1000/1500 = 2/3
   * and 1/3.
   */
  leases: string[]
}
/**
 * Rows of one contract become several leases or a single one, depending on lenders, accounts, sums
 * and the price of the land. The second and third case differ in that price: two sums of 500 are
 * two halves of land that costs 1000, but one sum written twice where it costs 500. A row without
 * a due day takes that of the other row, as Eva does in the first case.
 */
const ROWS: Rows[] = [
  {
    case: 'siblings with accounts of their own get their own leases',
    rows: [
      ['Jan', A, 1000, '1.10.2025'],
      ['Eva', B, 500, ''],
    ],
    leases: [`Jan ${A} 2/3 10-01 1000`, `Eva ${B} 1/3 10-01 500`],
  },
  {
    case: 'the same with equal sums',
    rows: [
      ['Jan', A, 500, '1.10.2025'],
      ['Eva', B, 500, '1.11.2025'],
    ],
    cost: 1000,
    leases: [`Jan ${A} 1/2 10-01 500`, `Eva ${B} 1/2 11-01 500`],
  },
  {
    case: 'a sum that only repeats what the land costs is paid once',
    rows: [
      ['Jan', A, 500, '1.10.2025'],
      ['Eva', B, 500, '1.10.2025'],
    ],
    cost: 500,
    leases: [`Jan, Eva ${A} 1/1 10-01 500`],
  },
  {
    case: 'spouses share an account and a sum',
    rows: [
      ['Jan', A, 500, '1.10.2025'],
      ['Eva', '', 500, ''],
    ],
    leases: [`Jan, Eva ${A} 1/1 10-01 500`],
  },
  {
    case: 'instalments of one lender keep their sums',
    rows: [
      ['Jan', A, 500, '1.3.2025'],
      ['Jan', '', 700, '1.10.2025'],
    ],
    leases: [`Jan ${A} 1/1 03-01 500 10-01 700`],
  },
  {
    case: 'somebody who is paid in cash is not paid to the account of another',
    rows: [
      ['Jan', '', 300, '1.10.2025'],
      ['Eva', B, 700, '1.10.2025'],
    ],
    leases: ['Jan - 3/10 10-01 300', `Eva ${B} 7/10 10-01 700`],
  },
]

test.each(ROWS)('several rows of one contract: $case', async ({ rows, cost, leases }) => {
  Rentals.remove({})
  const lines = rows.map(([name, account, price, due]) => ['5/2025', name, account, price, due].join(';'))
  const contracts = ['Číslo smlouvy;Jméno;Číslo účtu;Celkem;Datum splatnosti', ...lines].join('\n')
  // The parcel has one hectare and is leased whole, so its price is also its yearly cost. Without
  // `cost` the cell stays empty and only the sums in the rows tell the rent.
  const plats = `Smlouva;Parcela;Podíl;Výměra;Cena\n5/2025;12;1/1;1;${cost ?? ''}`
  const mapping: Mapping = {
    ...guessed(contractColumns, headings(contracts)),
    ...guessed(platColumns, headings(plats)),
    'plat.overlay_area_unit': 'ha',
  }
  // The number of faults depends on the accounts. Two different ones give one fault even where a
  // single lease results, as in the third case. With one account a fault comes only with a
  // division: none for the spouses, one where somebody is paid in cash.
  const { faults } = await asUser(userId, () => importRentals(contracts, plats, mapping))
  // Sorting by creation makes the order of divided leases comparable with the order of their rows.
  const told = Rentals.find({}, { sort: { created: 1 } })
    .fetch()
    .map(({ lenders, bank_account_number, plats, payments }) =>
      [
        lenders.map(({ name }) => name).join(', '),
        bank_account_number ?? '-',
        plats[0]?.part,
        ...payments.map(({ payment_date, payment_price }) => `${dayOf(payment_date).slice(5)} ${payment_price}`),
      ].join(' '),
    )
  expect(told).toEqual(leases)
  // whoever has an account in the file hears what became of it
  expect(faults.length).toBe(
    new Set(rows.map(([, account]) => account).filter(Boolean)).size > 1 ? 1 : leases.length - 1,
  )
  // Leases that came from dividing a contract must also be recognised by its number, or each
  // import would divide it again. Only the kinds of faults are compared, not how many there are.
  const again = await asUser(userId, () => importRentals(contracts, plats, mapping))
  expect(new Set(again.faults.map(({ reason }) => reason))).toEqual(new Set(['rentals.import.known']))
})

test.each([
  ['0,5', 2000],
  ['50%', 2000],
  ['1/4', 1000],
  ['', 4000],
  // nobody knows what it means, so nothing is paid for it unseen
  ['1.2.', 0],
])('a hectare for 4000 Kč with the share "%s" costs %i Kč a year', async (share, price) => {
  Rentals.remove({})
  const lease = 'Číslo smlouvy;Jméno;Datum splatnosti\n7/2025;Jan;1.10.2025'
  const plats = `Smlouva;Parcela;Podíl;Výměra;Cena\n7/2025;12;${share};1;4000`
  const mapping: Mapping = {
    ...guessed(contractColumns, headings(lease)),
    ...guessed(platColumns, headings(plats)),
    'plat.overlay_area_unit': 'ha',
  }
  const { faults } = await asUser(userId, () => importRentals(lease, plats, mapping))
  // The rent is compared loosely because it goes through a price for a square metre and a
  // fraction, which floating point need not render exactly.
  expect(Rentals.findOne({ contract_number: '7/2025' })!.total_price).toBeCloseTo(price)
  // The expected price also tells whether a fault is expected: only the unreadable share gives 0.
  // The file has no column for the cadastral area, and that alone is no fault.
  expect(faults.map(({ reason }) => reason)).toEqual(price ? [] : ['rentals.import.noShare'])
})

// A comma starts the decimals. A dot is taken as grouping thousands only where something after it
// settles that, as `,-` or `,50` does; alone, as in `12.500`, it leaves two readings and the cell
// is refused.
test.each<[cell: string, price: number | undefined]>([
  ['4000', 4000],
  ['4 000,50 Kč', 4000.5],
  ['12.500,-', 12_500],
  ['4000,--', 4000],
  // twelve thousand and a half, or twelve and a half
  ['12.500', undefined],
  ['12.500,50', 12_500.5],
  // what a spreadsheet says of a broken formula, and a formula itself
  ['#DIV/0!', undefined],
  ['=B2*2', undefined],
  ['3000+500', undefined],
])('the rent "%s" of a file is %s', async (cell, price) => {
  Rentals.remove({})
  const lease = `Číslo smlouvy;Jméno;Celkem;Datum splatnosti\n8/2025;Jan;${cell};1.10.2025`
  const mapping: Mapping = { ...guessed(contractColumns, headings(lease)), 'plat.overlay_area_unit': 'ha' }
  // The parcels file is a heading without rows, so no land adds to the rent and the total comes
  // from the cell alone.
  const { faults } = await asUser(userId, () => importRentals(lease, 'Smlouva', mapping))
  // A refused cell leaves a rent of 0, and the fault repeats the cell as it was written, so that
  // it can be found in the file.
  expect(Rentals.findOne({ contract_number: '8/2025' })!.total_price).toBe(price ?? 0)
  expect(faults.map(({ value }) => value)).toEqual(price === undefined ? [cell] : [])
})

// The year 9999 counts as having no end, without a fault, while the year 202 is refused as a date.
// In both cases the lease is created without an end and is listed in `noEnd`.
test.each([
  ['31.12.2030', '2030-12-31', []],
  // forms would ask for another day before anything in the lease could be changed
  ['31.12.9999', '', []],
  ['31.12.0202', '', ['rentals.import.noDate']],
])('a lease that a file lets end on %s ends on "%s"', async (cell, day, told) => {
  Rentals.remove({})
  const lease = `Číslo smlouvy;Jméno;Konec\n6/2025;Jan;${cell}`
  // The heading of the end is assigned by hand after the guessed columns, so the test does not
  // depend on whether `Konec` is guessed.
  const columns = { ...guessed(contractColumns, headings(lease)), valid_to: 'Konec', 'plat.overlay_area_unit': 'ha' }
  const { faults, noEnd } = await asUser(userId, () => importRentals(lease, 'Smlouva', columns))
  expect(dayOf(Rentals.findOne({ contract_number: '6/2025' })!.valid_to)).toBe(day)
  expect([faults.map(({ reason }) => reason), noEnd]).toEqual([told, day ? [] : ['6/2025']])
})

// A day without a year gets the first year in which it falls after the start on 1 May 2021: 1
// October is still to come in 2021, 31 March only in 2022. A full date keeps its own year. A day
// that does not exist, or two days in one cell, are refused.
test.each([
  ['1.10.2025', '2025-10-01'],
  ['1.10.', '2021-10-01'],
  ['k 1.10. každého roku', '2021-10-01'],
  ['01.X', '2021-10-01'],
  // the first one after the lease has begun
  ['31. 3.', '2022-03-31'],
  ['31.9.', undefined],
  ['1.4. a 1.10.', undefined],
])('rent that a file lets be due "%s" is due since %s', async (cell, day) => {
  Rentals.remove({})
  const lease = `Číslo smlouvy;Jméno;Platí od;Celkem;Datum splatnosti\n8/2025;Jan;1.5.2021;1200;${cell}`
  const mapping: Mapping = { ...guessed(contractColumns, headings(lease)), 'plat.overlay_area_unit': 'ha' }
  const { faults } = await asUser(userId, () => importRentals(lease, 'Smlouva', mapping))
  const { payments } = Rentals.findOne({ contract_number: '8/2025' })!
  // Without a due day the lease gets no instalment at all, even though the file names a rent of
  // 1200.
  expect(payments.map(({ payment_date }) => dayOf(payment_date))).toEqual(day ? [day] : [])
  expect(faults.map(({ value }) => value)).toEqual(day ? [] : [cell])
})

// A single unit holds for the area and for the price: 15 000 m² at 4000 each are 60 000 000. With
// `m2, ha` the area is in square metres and the price for a hectare, so 15 000 m² are 1.5 ha and
// cost 6000.
test.each([
  ['ha', '1,5', 6000],
  ['m2', '15000', 60_000_000],
  ['m2, ha', '15000', 6000],
])('parcels in %s: %s for 4000 Kč cost %i Kč a year', async (unit, area, price) => {
  Rentals.remove({})
  const lease = 'Číslo smlouvy;Jméno;Datum splatnosti\n9/2025;Jan;1.10.2025'
  const land = `Smlouva;Parcela;Výměra;Cena\n9/2025;12;${area};4000`
  const columns = { ...guessed(contractColumns, headings(lease)), ...guessed(platColumns, headings(land)) }
  await asUser(userId, () => importRentals(lease, land, { ...columns, 'plat.overlay_area_unit': unit }))
  expect(Rentals.findOne({ contract_number: '9/2025' })!.total_price).toBeCloseTo(price)
})

// The last column holds the expected `noCost` and the reasons of the faults. A price without an
// area cannot become a rent, whether it is meant for a hectare or for the whole parcel, so the
// lease is named in both.
test.each([
  ['a parcel without its area', '', '', [['2'], ['rentals.import.noAreaForPrice']]],
  ['a parcel without its area, priced as a whole', '', 'true', [['2'], ['rentals.import.noAreaForPrice']]],
  ['a parcel priced as a whole', '1', 'true', [[], []]],
])('%s adds nothing to the rent unseen', async (_, area, isWhole, told) => {
  Rentals.remove({})
  const lease = 'Číslo smlouvy;Jméno;Datum splatnosti\n2;Jan;1.10.2025'
  const land = `Smlouva;Parcela;Výměra;Cena\n2;12;${area};4000`
  const mapping: Mapping = {
    ...guessed(contractColumns, headings(lease)),
    ...guessed(platColumns, headings(land)),
    'plat.overlay_area_unit': 'ha',
    'plat.calculate_unit_price': isWhole,
  }
  const { faults, noCost } = await asUser(userId, () => importRentals(lease, land, mapping))
  expect([noCost, faults.map(({ reason }) => reason)]).toEqual(told)
  // A price for a hectare is kept as 0.4 for a square metre even while the area is missing. A
  // price for the whole parcel can only be divided by a known area: 4000 / 10 000 gives 0.4 again,
  // and without an area no price is stored.
  const [plat] = Rentals.findOne({ contract_number: '2' })!.plats
  // nobody is sent to a lease that he may have put right since
  const again = await asUser(userId, () => importRentals(lease, land, mapping))
  expect(again.faults.map(({ reason }) => reason)).toEqual(['rentals.import.known'])
  // whoever fills in the hectare later pays for a hectare
  expect(10_000 * (plat!.price ?? 0)).toBe(isWhole && !area ? 0 : 4000)
})

test('what farmers and their spreadsheets write is understood, and parcels without an area are named', async () => {
  Rentals.remove({})
  const lease = 'Č. smlouvy;Jméno;Od;Do\n1;Jan;1.1.21;31.12.45\n2;Eva;1.1.96;'
  // Spreadsheets turn fractions into dates, here with Roman months: `05.XII` was parcel 5/12,
  // `01.II` the share 1/2 and `I.16` the share 1/16. The parcel of the second contract has no
  // cadastral area.
  const land = 'Č. smlouvy;K.ú.;Č. parcely;Druh pozemku;Podíl\n1;643205;05.XII;TTP;01.II\n1;643205;7;orná;I.16\n2;;8;;1'
  const mapping: Mapping = {
    ...guessed(contractColumns, headings(lease)),
    ...guessed(platColumns, headings(land)),
    'plat.overlay_area_unit': 'ha',
  }
  const { faults, noCadastralArea } = await asUser(userId, () => importRentals(lease, land, mapping))
  // An area that is missing where no price depends on it is no fault. A missing cadastral area is
  // told by the number of the contract instead.
  expect([faults, noCadastralArea]).toEqual([[], ['2']])
  const [one, two] = ['1', '2'].map(contract_number => Rentals.findOne({ contract_number })!)
  // Years of two digits fall into either century: 21 and 45 become 2021 and 2045, 96 becomes 1996.
  expect([one!.valid_from, one!.valid_to, two!.valid_from].map(dayOf)).toEqual([
    '2021-01-01',
    '2045-12-31',
    '1996-01-01',
  ])
  expect(one!.plats).toMatchObject([
    { cadastral_community_code: '643205', plat_code: '5/12', land_type: '7', part: '1/2' },
    { cadastral_community_code: '643205', plat_code: '7', land_type: '2', part: '1/16' },
  ])
})

test('accounts and symbols that a spreadsheet has spoilt are named, and a bank code gets its zero back', async () => {
  Rentals.remove({})
  // In scientific notation the last digits are gone, so the account and the symbol of the first
  // row cannot be restored and are named. The bank code 800 has lost only a leading zero, which
  // its fixed length of four digits gives back. The symbol `0012` must stay text to keep its
  // zeros.
  const lease = `Číslo smlouvy;Jméno;Číslo účtu;Variabilní symbol
1;Jan;1,01104E+09;1,2E+11
2;Eva;2000145399/800;0012`
  const mapping: Mapping = { ...guessed(contractColumns, headings(lease)), 'plat.overlay_area_unit': 'ha' }
  const { faults } = await asUser(userId, () => importRentals(lease, 'Smlouva', mapping))
  expect(faults.map(({ line, value }) => [line, value])).toEqual([
    [2, '1,01104E+09'],
    [2, '1,2E+11'],
  ])
  const { bank_account_number, variable_symbol } = Rentals.findOne({ contract_number: '2' })!
  expect([bank_account_number, variable_symbol]).toEqual(['2000145399/0800', '0012'])
})

// The two cases are separate grounds for refusal: the first has many different owners in few rows,
// the second few owners repeated over many rows.
test.each([
  ['all owners', 201, 201],
  ['very many rows of few owners', 3001, 20],
])('where the year was chosen for the number of the contract, %s are no single lease', async (_, rows, owners) => {
  Rentals.remove({})
  const all = Array.from({ length: rows }, (_, i) => `2020;Jan ${i % owners}`)
  const lease = ['Rok;Jméno', ...all, '2021;Eva'].join('\n')
  const mapping: Mapping = { contract_number: 'Rok', 'lender.name': 'Jméno', 'plat.overlay_area_unit': 'ha' }
  const { created, faults } = await asUser(userId, () => importRentals(lease, 'Smlouva', mapping))
  const told = { file: 'contracts', line: 2, reason: 'rentals.import.everybodys', value: '2020' }
  expect([created, faults]).toEqual([1, [told]])
})

test('of a file with a wrong column the first faults are told, shortly, how many more there are, and what was left out', async () => {
  Rentals.remove({})
  // Each of these rows has a thousand letters for a date, which makes 1200 faults but still 1200
  // leases. The row added below has no number and becomes no lease.
  const rows = Array.from({ length: 1200 }, (_, i) => `${i};Jan;${'x'.repeat(1000)}`)
  rows.push(';Eva;')
  const mapping: Mapping = {
    contract_number: 'Číslo',
    'lender.name': 'Jméno',
    valid_from: 'Od',
    'plat.overlay_area_unit': 'ha',
  }
  const told = await asUser(userId, () => importRentals(['Číslo;Jméno;Od', ...rows].join('\n'), 'Smlouva', mapping))
  expect([told.created, told.faults.length, told.moreFaults]).toEqual([1200, 501, 700])
  expect(told.faults[0]).toMatchObject({ line: 2, value: 'x'.repeat(200) })
  expect(told.faults.at(-1)).toMatchObject({ line: 1202, reason: 'rentals.import.noNumber' })
})

test('the same files once more bring nothing new, also while the first import runs or after a spreadsheet has saved them', async () => {
  Rentals.remove({})
  const numbers = Array.from({ length: 300 }, (_, i) => `${i + 1}/2020`)
  const lease = ['Číslo smlouvy;Jméno;Celkem', ...numbers.map(number => `${number};Jan;100`)].join('\n')
  const land = 'Smlouva;Parcela\n3/2020;12/4'
  const columns = { ...guessed(contractColumns, headings(lease)), ...guessed(platColumns, headings(land)) }
  const run = (contracts: string, plats: string) =>
    asUser(userId, () => importRentals(contracts, plats, { ...columns, 'plat.overlay_area_unit': 'ha' }))
  // Imitates a spreadsheet that took numbers for dates: 3/2020 becomes `III.20`, 12/2020 gets a
  // Czech short name of its month, and parcel 12/4 becomes `12.IV`. The leading line feed keeps
  // 13/2020 and 112/2020 from being hit instead. The line ends change as well.
  const saved = (file: string) =>
    file
      .replace('\n3/2020', '\nIII.20')
      .replace('\n12/2020', '\npro.20')
      .replace('12/4', '12.IV')
      .replaceAll('\n', '\r\n')
  const created = async (...reports: ReturnType<typeof run>[]) => (await Promise.all(reports)).map(each => each.created)
  // Both imports start before either has finished, yet the second must find the leases of the
  // first. The spoilt file goes first, so the next check also shows that numbers and parcels are
  // stored in their restored form.
  expect(await created(run(saved(lease), saved(land)), run(lease, land))).toEqual([300, 0])
  expect(Rentals.findOne({ contract_number: '3/2020' })!.plats.map(plat => plat.plat_code)).toEqual(['12/4'])
  expect(await created(run(saved(lease), saved(land)))).toEqual([0])
})

test('others have their turn while the many leases of a farm are compared with a file, and more than it may have are refused', async () => {
  Rentals.remove({})
  const mapping: Mapping = { contract_number: 'Číslo', 'plat.overlay_area_unit': 'ha' }
  // The upper bound is left out: `run(0, 1)` sends the single number 0, which is among the leases
  // inserted below.
  const run = (from: number, to: number) => {
    const numbers = Array.from({ length: to - from }, (_, i) => from + i)
    return asUser(userId, () => importRentals(['Číslo', ...numbers].join('\n'), 'Smlouva', mapping))
  }
  asUser(userId, () =>
    transact(() => {
      for (let i = 0; i < 3000; i++) Rentals.insert({ contract_number: `${i}` })
    }),
  )
  // One row is enough here, as the work lies in comparing it with 3000 stored leases. That must be
  // done in portions that let other work run in between.
  expect(await turnsDuring(() => run(0, 1))).toBeGreaterThan(10)
  // The file has the numbers from 2000 to `MOST_LEASES`, of which 2000 to 2999 are stored already.
  // Stored and new leases together would be one more than the limit, although the file alone stays
  // below it.
  await expect(run(2000, MOST_LEASES + 1)).rejects.toMatchObject({ error: 413 })
  // The refusal comes without any lease having been added: there is no import of only as many as
  // would still fit.
  expect(Rentals.find().count()).toBe(3000)
})
