/*
 * Fills the sample farm with 400 leases and a year of paid rent, provided that settings.sampleSize
 * is 'large'. leaseOf derives a lease from its index alone, apart from the account and the current
 * year, so the farm comes out alike within a year. fillLeases runs as the farmer within one
 * transact: it submits a lease, dates it back, has its payments made and then marks them as paid.
 */
import { cadastralAreas } from '../../cadastre/data/tables/cadastralAreas.ts'
import { dayOf, utcMidnight } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { asUser, sample, samplePerson, settings, transact } from '../../platform/server.ts'
import { readBankAccount } from '../data/bankAccount.ts'
import { Payments } from '../data/payments.ts'
import { type Rental, Rentals } from '../data/rentals.ts'
import { priceSum } from '../data/sums.ts'
import { earlierLeases } from './earlierLeases.ts'
import { makePayments } from './payments.ts'
import { submitRental } from './rentals.ts'

const OWNERS = 400

const given = ['Jan', 'Marie', 'Josef', 'Anna', 'Petr', 'Eva', 'Karel', 'Hana', 'Václav', 'Věra', 'Zdeněk', 'Lenka']
/** Of men and of women. */
const families = [
  ['Pokorný', 'Pokorná'],
  ['Veselý', 'Veselá'],
  ['Fiala', 'Fialová'],
  ['Sedláček', 'Sedláčková'],
  ['Doležal', 'Doležalová'],
  ['Beneš', 'Benešová'],
  ['Kolář', 'Kolářová'],
  ['Urban', 'Urbanová'],
  ['Kopecký', 'Kopecká'],
] as const

/** The next account that a bank could have. */
function* accounts(): Generator<string, never> {
  // Counts upwards and lets readBankAccount decide: a number that it refuses is skipped, so the
  // accounts rise with gaps and none comes twice. The loop never ends by itself, which is why the
  // caller takes one account at a time with next().
  for (let number = 1_200_300_400; ; number++) {
    const account = `${number}/0800`
    if (readBankAccount(account)) yield account
  }
}

const thisYear = new Date().getFullYear()
const inYears = (years: number, monthAndDay: string) => utcMidnight(`${thisYear + years}-${monthAndDay}`)

/** People of few names, some of whom have the name of their father: only numbers tell them apart. */
function leaseOf(i: number, bank_account_number: string): Partial<Rental> {
  // 388 people share 400 leases, so i = 388 is person 0 again. Names repeat sooner, after 12 × 9 =
  // 108 people, while 1000 + person in personal_id stays distinct. As the given names alternate,
  // an odd person gets a woman's name with the second form of the family name.
  const person = i % (OWNERS - 12)
  const family = families[Math.floor(person / given.length) % families.length]!
  const area = cadastralAreas[i % cadastralAreas.length]!
  const plats = Array.from({ length: 1 + (i % 9) }, (_, n) => ({
    cadastral_community_code: area.c_katuz,
    cadastral_community: area.n_katuz,
    plat_code: `${3000 + i}/${n + 1}`,
    land_type: n % 4 ? '2' : '7',
    part: i % 5 ? '1/1' : '1/2',
    overlay_area: 1800 + ((i * 37 + n * 911) % 24_000),
    price: (3600 + (i % 8) * 150) / 10_000,
  }))
  const total_price = round(priceSum({ plats }), 2)
  return {
    plats,
    total_price,
    bank_account_number,
    unit: 'ha',
    contract_number: `${thisYear - 4}/${100 + i}`,
    lenders: [
      {
        type: 'FO',
        name: `${given[person % given.length]!} ${family[person % 2]!}`,
        personal_id: `${40 + (person % 50)}${person % 2 ? 56 : '06'}${10 + (person % 18)}/${1000 + person}`,
        address: { city: area.obec_okres.split(' (')[0]!, number: String(1 + person) },
      },
    ],
    variable_symbol: String(100_000 + i),
    valid_from: inYears(-4, '10-01'),
    valid_to: inYears(2 + (i % 9), '09-30'),
    payments: [{ payment_date: inYears(-3, '10-01'), payment_period: 'yearly', payment_price: total_price }],
  }
}

/** What a farm of some thousand hectares leases: hundreds of small owners, all of them paid last year. */
function fillLeases(): void {
  const account = accounts()
  transact(() => {
    const earlier = earlierLeases()
    for (let i = 0; i < OWNERS; i++) {
      const id = submitRental(leaseOf(i, account.next().value))
      // The lease is dated back before it is read again, so makePayments gets one that was already
      // there on the first day of the year it is asked for.
      Rentals.update(id, { $set: { created: inYears(-1, '01-01') } })
      makePayments(Rentals.findOne(id)!, `${thisYear - 1}-01-01`, dayOf(inYears(-1, '12-31')), earlier)
      for (const { _id, payment_date } of Payments.find({ rental_id: id }).fetch())
        Payments.update(_id, { $set: { paid: payment_date } })
    }
  })
}

if (settings.sampleSize === 'large') sample('many leases', ['leases'], () => asUser(samplePerson('farmer'), fillLeases))
