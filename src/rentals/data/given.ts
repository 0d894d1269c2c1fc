// Nothing in this program calls what stands here: callers outside it do, by these names, and load this file for them. So
// neither the names nor what they are given and answer may change.
import { endOfDay, startOfDay } from '../../core/data/dates.ts'
import { securityQueryWrapper } from '../../platform/data.ts'
import { samePrice } from './claims.ts'
import { Payments as thePayments } from './payments.ts'
import { alive, Rentals as theRentals } from './rentals.ts'

export const Payments = Object.assign(thePayments, {
  /** The payment of a lease on a day, with a price; the last one, should there be several. */
  getPaymentByDateAndPriceAndUserAndRentalSync(
    day: Date,
    price: number,
    user: { _id: string },
    rental: { _id: string },
  ) {
    const onDay = { payment_date: { $gte: startOfDay(day), $lte: endOfDay(day) } }
    const found = thePayments.find(securityQueryWrapper({ rental_id: rental._id, deleted: null, ...onDay }, user._id))
    return (
      found
        .fetch()
        .reverse()
        .find(payment => samePrice(payment.price, price)) ?? null
    )
  },
})

export const Rentals = Object.assign(theRentals, {
  findAllWithPlatsCuzkInfo(userId: string | undefined) {
    const filled = { $nin: [null, ''] }
    const coded = { 'plats.cadastral_community_code': filled, 'plats.plat_code': filled }
    return theRentals.find(securityQueryWrapper({ ...alive, ...coded }, userId))
  },
})
