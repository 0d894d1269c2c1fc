/*
 * Fills the sample farm with leases, land of its own and two contracts. Property sheets are the
 * source: the first owner on a sheet decides whether it becomes the farm's own land, a lease or
 * nothing. Leases are collected first, because their place in the list then picks price, end,
 * account and number. Each one is stored through submitRental, backdated, given its payments and
 * partly settled, in that order, as every step works on what the one before has stored.
 */
import { ownerOfFarm } from '../../accounts/data/farmOwner.ts'
import { type CadastralOwner, cuzkData } from '../../cadastre/data/cuzkData.ts'
import type { Extract } from '../../cadastre/data/extracts.ts'
import { PlatUserData } from '../../cadastre/data/platUserData.ts'
import { addDays, dayOf, utcMidnight } from '../../core/data/dates.ts'
import { asUser, sample, samplePerson } from '../../platform/server.ts'
import { Contracts } from '../data/contracts.ts'
import { createRental } from '../data/factories.ts'
import { filledBySheet } from '../data/filledBySheet.ts'
import { Payments } from '../data/payments.ts'
import { RealEstates } from '../data/realEstates.ts'
import { type Rental, Rentals } from '../data/rentals.ts'
import { priceSum } from '../data/sums.ts'
import { makePayments } from './payments.ts'
import { fillRealEstates } from './realEstates.ts'
import { submitRental } from './rentals.ts'

/**
 * A sheet with its only owner, kept until the leases are written and their places are known.
 */
interface Lease {
  sheet: Extract
  owner: CadastralOwner
}

const year = new Date().getFullYear()
/**
 * Dates are counted from the current year, so the sample doesn't age: in 2025, -6 and '10-01' give
 * 1 October 2019.
 */
const inYears = (years: number, monthAndDay: string) => utcMidnight(`${year + years}-${monthAndDay}`)

/** Kč for a hectare, which differs from one neighbour to the next. */
const prices = [4200, 3900, 4500, 4000, 3600, 4400, 4100]

/** Accounts that a bank could have, and one lender who is paid by hand. */
const accounts = ['1011038930/5500', '19-2000145399/0800', null, '2000145399/0100', '1011038930/0600']

/**
 * Nothing here is random: the same place gives the same terms within a year.
 */
function leaseOf({ sheet, owner }: Lease, place: number): Partial<Rental> {
  // Ends are spread over three years: places 0, 1 and 2 end in 4, 5 and 6 years, and place 3 in 4
  // again.
  const begun = createRental(inYears(-6, '10-01'), inYears(4 + (place % 3), '09-30'))
  const filled = filledBySheet<Partial<Rental>>(begun, { propertySheet: sheet, owner, fillAll: true })
  // A hectare has 10,000 square metres, so 4200 becomes 0.42 for each. The eighth lease starts
  // over with the first price.
  const plats = filled.plats.map(plat => ({ ...plat, price: prices[place % prices.length]! / 10_000 }))
  // Rounded to two decimals, as an amount that can be paid.
  const total_price = Math.round(priceSum({ plats }) * 100) / 100
  // a firm wants its money monthly
  const isMonthly = filled.lenders[0]?.type === 'PO'
  // Place 0 in 2025 gets the contract number 2019/1 and the variable symbol 2019001. A monthly
  // payment is a rounded twelfth, so twelve may differ slightly from the yearly total: 1000 gives
  // 83.33 a month and 999.96 a year.
  return {
    ...filled,
    plats,
    unit: 'ha',
    signature_date: inYears(-6, '09-12'),
    total_price,
    contract_number: `${year - 6}/${place + 1}`,
    payments: [
      isMonthly
        ? {
            payment_date: inYears(-5, '01-15'),
            payment_period: 'monthly',
            payment_price: Math.round((total_price / 12) * 100) / 100,
          }
        : { payment_date: inYears(-5, '10-01'), payment_period: 'yearly', payment_price: total_price },
    ],
    bank_account_number: accounts[place % accounts.length] ?? null,
    variable_symbol: `${year - 6}${String(place + 1).padStart(3, '0')}`,
  }
}

/** What the farm leases from its neighbours, and what it owns. A few of the fields stand on land without a lease. */
sample('leases', ['accounts', 'portal accounts', 'property sheets'], () =>
  asUser(samplePerson('farmer'), () => {
    const ours = ownerOfFarm()?.profile?.company?.id
    const leases: Lease[] = []
    for (const sheet of PlatUserData.sheets({})) {
      const owners = [...cuzkData.getOwners({ property_sheet_data: sheet }).values()]
      const [owner] = owners
      if (!owner) continue
      // If the farm is the first owner, the sheet counts as its own, whoever else is on it.
      if (cuzkData.getCompanyId(owner) === ours) fillRealEstates(sheet, owner)
      // heirs haven't agreed yet
      else if (owners.length === 1) leases.push({ sheet, owner })
    }
    // The index counts leases, not sheets, so skipped sheets leave no gaps in the contract
    // numbers.
    leases.forEach((lease, i) => {
      const rental = leaseOf(lease, i)
      // one runs out within a month, and one was given notice
      if (i === 1) rental.valid_to = addDays(new Date(), 20)
      // 340 days gone and 25 to come make a notice period of 365 days.
      if (i === 2) {
        rental.notice_period_start_date = addDays(new Date(), -340)
        rental.notice_period_end_date = addDays(new Date(), 25)
      }
      // Called directly, this skips the limit on leases and the step that passes new payments
      // through entered. It still tidies the values and moves the last day to its end.
      const id = submitRental(rental)
      // the farm has kept them here for a year
      Rentals.update(id, { $set: { created: inYears(-1, '01-01') } })
      // The lease is read again so that it carries the backdated creation. Payments are made from
      // the start of last year until twenty days ago.
      makePayments(Rentals.findOne(id)!, `${year - 1}-01-01`, dayOf(addDays(new Date(), -20)))
      // whoever has no account still waits for this year's money
      const ofLastYear = { $lt: inYears(0, '01-01') }
      // With an account the filter takes in the lease's payments of both years. Without one it
      // stops before 1 January, which leaves this year's unpaid.
      const settled = { rental_id: id, ...(!rental.bank_account_number && { payment_date: ofLastYear }) }
      for (const payment of Payments.find(settled).fetch())
        Payments.update(payment._id, { $set: { paid: payment.payment_date } })
    })

    // What the building and the flat below have in common.
    const village = { cadastral_community_code: '643205', cadastral_community: 'Horní Lhota', legal_relationship: 'V' }
    RealEstates.insert({
      ...village,
      name: 'Kravín za statkem',
      registration_number: 'N-002',
      plat_code: 'st. 88',
      area: 1240,
      type: 'building',
      building_type: 'M',
      address_number: '88',
    })
    RealEstates.insert({
      ...village,
      name: 'Služební byt',
      registration_number: 'N-003',
      plat_code: 'st. 41',
      area: 68.4,
      part: '1/4',
      type: 'unit',
      unit_type: 'R',
      address_number: '41',
      unit_number: '41/3',
    })
    // This contract ends within the current year, while the next one began two years ago and runs
    // for three more.
    Contracts.insert({
      name: 'Odběr pšenice',
      number: `${year}/1`,
      price: 1_450_000,
      signature_date: inYears(0, '02-14'),
      valid_from: inYears(0, '07-01'),
      valid_to: inYears(0, '12-31'),
      content: 'Pšenice potravinářská, 300 t, kvalita A. Odběr po sklizni podle výzvy kupujícího.',
      contacts: [{ type: 'PO', name: 'Mlýn Jihlava s.r.o.', company_number: '27074358', city: 'Jihlava' }],
    })
    Contracts.insert({
      name: 'Pronájem haly na techniku',
      number: `${year - 2}/4`,
      price: 60_000,
      valid_from: inYears(-2, '01-01'),
      valid_to: inYears(3, '12-31'),
      contacts: [{ type: 'FO', first_name: 'Karel', last_name: 'Dvořák', city: 'Horní Lhota' }],
    })
  }),
)
