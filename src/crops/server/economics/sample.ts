/*
 * Fills the sample farm's economics: insurance and amortization for the farmer's machines, then
 * hourly prices for the farmer and a driver over three years. Machines are matched to the cost
 * table by their type, and the company id from the farmer's user record goes into each hourly
 * price. Users and machines are read here, not made, so they have to exist by the time this runs.
 */
import { HourlyPrices } from '../../../accounts/data/hourlyPrices.ts'
import { Users } from '../../../accounts/data/users.ts'
import { instantAt, yearOf } from '../../../core/data/clock.ts'
import { utcMidnight } from '../../../core/data/dates.ts'
import { ActivityType } from '../../../core/data/tables/activityTypes.ts'
import { InsurancePrices } from '../../../machines/data/insurancePrices.ts'
import { Machines } from '../../../machines/data/machines.ts'
import { ownedWhere } from '../../../platform/data.ts'
import { asUser, sample, samplePerson } from '../../../platform/server.ts'

/** Kč a month of insurance, and what each machine was bought for how many years ago. */
const costs: Record<string, { insurance: number; price: number; age: number }> = {
  tractor: { insurance: 420, price: 2_150_000, age: 3 },
  self_propelled_machine: { insurance: 1_350, price: 3_800_000, age: 4 },
  truck: { insurance: 1_900, price: 2_600_000, age: 7 },
  loader: { insurance: 390, price: 1_750_000, age: 4 },
}

/** In even parts over five years, but for a smaller one in the first. */
function amortization(purchase_price: number, age: number) {
  // Percent of the purchase price: 11 + 4 × 22.25 = 100, so the five years write off the whole. A
  // price of 2,150,000 gives 236,500 in the first year and 478,375 in each later one.
  const [first_year_coefficient, next_year_coefficient] = [11, 22.25]
  const bought = yearOf() - age
  const depreciation = Array.from({ length: 5 }, (_, i) => ({
    year: bought + i,
    price: Math.ceil((purchase_price * (i ? next_year_coefficient : first_year_coefficient)) / 100),
  }))
  const purchase_date = utcMidnight(`${bought}-03-15`)
  const coefficients = { first_year_coefficient, next_year_coefficient, increased_coefficient: 20 }
  return { purchase_date, purchase_price, depreciation_type: 'linear', ...coefficients, depreciation }
}

sample('economics', ['accounts', 'machines'], () => {
  const [farmer, driver] = [samplePerson('farmer'), samplePerson('driver')]
  const now = yearOf()
  asUser(farmer, () => {
    for (const { _id: machine_id, type } of Machines.find(ownedWhere()).fetch()) {
      const cost = costs[type]
      // A machine whose type has no entry in the table gets neither insurance nor amortization.
      if (!cost) continue
      const valid_from = instantAt(now - 2, 1)
      InsurancePrices.insert({ machine_id, name: 'Povinné ručení', price: cost.insurance, valid_from })
      Machines.direct.update(machine_id, { $set: { amortization: amortization(cost.price, cost.age) } })
    }
    const company_id = Users.findOne(farmer)!.companyId!
    for (const year of [now - 2, now - 1, now]) {
      const during = { company_id, valid_from: instantAt(year, 1), valid_to: instantAt(year, 12, 31) }
      // Zero this year and negative before it: the farmer's 260 becomes 250 for last year and 240
      // for the year before.
      const rise = 10 * (year - now)
      HourlyPrices.insert({ ...during, user_id: farmer, price: 260 + rise })
      HourlyPrices.insert({ ...during, user_id: driver, price: 210 + rise })
      HourlyPrices.insert({ ...during, user_id: driver, price: 250 + rise, activity_type: ActivityType.HARVESTING })
    }
  })
})
