import { ownerOfFarm } from '../../accounts/data/farmOwner.ts'
import { PlatUserData } from '../../cadastre/data/platUserData.ts'
import { cadastralArea } from '../../core/data/cadastralAreas.ts'
import { dayOf, endOfDay, startOfDay } from '../../core/data/dates.ts'
import { pageOf } from '../../core/data/listRequest.ts'
import { round } from '../../core/data/numbers.ts'
import { currentCaller, edited, Failure, latinise, owned, ownedWhere, randomId } from '../../platform/data.ts'
import { answer, publish, transact } from '../../platform/server.ts'
import { Attachments } from '../../widgets/data/attachments.ts'
import { formerAgreements } from '../data/agreements.ts'
import { termsOf } from '../data/dues.ts'
import { entered } from '../data/entered.ts'
import {
  alive,
  lendersText,
  plainNumber,
  platKey,
  type Rental,
  type RentalLender,
  Rentals,
  RentalsApi,
  rentalStatusText,
  type SameLease,
} from '../data/rentals.ts'
import { overlayAreaSum, priceSum, readShare, taxSum } from '../data/sums.ts'
import { countDues, countPriceChanges, MOST_DUES, MOST_PRICE_CHANGES, yearlyRent, yearlyTotal } from '../data/terms.ts'
import { withoutEmpty, tidyLender, tidyPlat } from '../data/tidy.ts'
import { keepFormer } from './earlierLeases.ts'
import { followLeases, forgetUnpaid, keepPayee } from './payments.ts'

publish(Rentals.PUB.ALL, () => Rentals.find({ ...alive }))

const standing = (_id: string) => Rentals.findOne({ $and: [owned(_id), { ...alive }] })

const sheetKeys = (sheets: readonly string[]) =>
  new Set(
    PlatUserData.parcelsOnSheets(sheets).map(({ plat_code, cadastral_area_code }) =>
      platKey({ plat_code, cadastral_community_code: cadastral_area_code }),
    ),
  )

/**
 * What a lease costs this day. Where its parcels have no prices that is what was agreed as a whole, or what its instalments
 * come to. Of a price that is agreed for a coming day only the instalments know what holds until then.
 */
function yearlyCost(rental: Rental) {
  const { payments } = rental
  const tax = taxSum(rental)
  const rent = round(yearlyRent(dayOf(new Date()), payments), 2)
  const isChanging = rent !== round(yearlyTotal(payments), 2)
  const total_price = isChanging ? rent : rental.total_price || rent
  const land = isChanging ? 0 : priceSum(rental)
  return { total_price, tax, price: land || Math.max(0, total_price - tax) }
}

answer(RentalsApi.getRentals, ({ search, cadastral_area, propertySheets, ...page }) => {
  const words = latinise(search ?? '')
    .split(/\s+/)
    .filter(Boolean)
  const sheets = propertySheets?.length ? sheetKeys(propertySheets) : undefined
  const found = Rentals.find(ownedWhere({ ...alive }))
    .fetch()
    .filter(rental => {
      const { plats, contract_number } = rental
      if (cadastral_area && !plats.some(plat => plat.cadastral_community_code === cadastral_area)) return false
      if (sheets && !plats.some(plat => sheets.has(platKey(plat)))) return false
      const text = words.length
        ? latinise([lendersText(rental), contract_number, ...plats.map(plat => plat.plat_code)].join(' '))
        : ''
      return words.every(word => text.includes(word))
    })
    .map(rental => ({
      ...rental,
      area: overlayAreaSum(rental),
      ...yearlyCost(rental),
      state: rentalStatusText(Rentals.getStatus(rental)),
    }))
  const { items, totalItems } = pageOf(found, page)
  return { items: items.map(({ state: _, ...rental }) => rental), totalItems }
})

answer(RentalsApi.getTenant, () => {
  const { name, id, street, city, zip, accountNumber } = ownerOfFarm()?.profile?.company ?? {}
  return { name, id, street, city, zip, accountNumber }
})

answer(RentalsApi.getRental, ({ _id }) => standing(_id))

/** Stores a whole lease and gives its id. What a new one has owed so far is settled, unless its terms say when they were entered. */
export const submitRental = ({ _id, before, ...sent }: Parameters<typeof RentalsApi.submitRental.here>[0]): string =>
  transact(() => {
    const values = { ...sent, ...tidied(sent) }
    if (!_id) return Rentals.insert({ ...values, contract_number: values.contract_number ?? nextNumber() })
    const stored = standing(_id)
    if (!stored) throw new Failure(404, 'common.notFound')
    const change = edited(lists(stored), values, before ? lists(before) : undefined)
    const payments = change.payments && entered(change.payments as Rental['payments'], stored, change.valid_from)
    const next = { ...stored, ...change, ...(payments && { payments }) } as Rental
    const agreements = formerAgreements(stored, next, new Date())
    // instalments that were replaced are still owed until then
    const duesOf = (rental: Rental) => countDues(termsOf(rental))
    if (payments && duesOf({ ...next, agreements }) > Math.max(MOST_DUES, duesOf(stored)))
      throw new Failure(422, 'rentals.form.tooManyDues')
    if (payments && countPriceChanges(payments) > Math.max(MOST_PRICE_CHANGES, countPriceChanges(stored.payments)))
      throw new Failure(422, 'rentals.form.tooManyPriceChanges')
    Rentals.update(_id, { $set: { ...change, ...(payments && { payments }), agreements } })
    const now = standing(_id)!
    keepFormer(now, stored)
    keepPayee(now, stored)
    followLeases(standing(_id)!)
    return _id
  })
/** The largest farms have some thousands. Lists, payments and the map go through all that a farm has. */
export const MOST_LEASES = 20_000

answer(RentalsApi.submitRental, ({ payments, ...sent }) => {
  // deleted ones count: what was paid for them may be another's
  if (!sent._id && Rentals.find(ownedWhere()).count() >= MOST_LEASES) throw new Failure(413, 'common.farmKindFull')
  return submitRental({ ...sent, ...(payments && { payments: sent._id ? payments : entered(payments) }) })
})

type Sent = Omit<Parameters<typeof RentalsApi.submitRental.here>[0], '_id' | 'before'>

/** New leases begin with a lender and a parcel that nobody has filled in, and forms leave them out. */
const lists = <R extends Partial<Rental>>(rental: R): R => ({
  ...rental,
  ...(rental.lenders && { lenders: withoutEmpty(rental.lenders) }),
  ...(rental.plats && { plats: withoutEmpty(rental.plats) }),
})

/** Callers may send null for what is empty. */
const known = <T>(value: T): Known<T> => value as Known<T>
type Known<T> = { [K in keyof T]: Exclude<T[K], null> }

/** A lease runs to the end of its last day. Terms get their ids here, so that each is known to its payments. */
function tidied({ lenders, plats, payments, ...dates }: Sent): Sent {
  const ids = new Set<string>()
  const idOf = (id: string | undefined) => {
    const own = id && !ids.has(id) ? id : randomId()
    ids.add(own)
    return own
  }
  return {
    ...(dates.valid_from && { valid_from: startOfDay(dates.valid_from) }),
    ...(dates.valid_to && { valid_to: endOfDay(dates.valid_to) }),
    ...(dates.notice_period_end_date && { notice_period_end_date: endOfDay(dates.notice_period_end_date) }),
    ...(lenders && { lenders: lenders.map(lender => tidyLender(known(lender) as RentalLender)) }),
    ...(plats && {
      plats: plats.map(plat => {
        const tidy = tidyPlat(known(plat))
        return {
          ...tidy,
          cadastral_community: cadastralArea(tidy.cadastral_community_code ?? '')?.n_katuz ?? plat.cadastral_community,
        }
      }),
    }),
    ...(payments && { payments: payments.map(term => ({ ...term, id: idOf(term.id ?? undefined) })) }),
  }
}

const thisYear = () => String(new Date().getFullYear())
/** Deleted ones count: their numbers stand on paper. */
function countOfYear(): number {
  const begin = new Date(Number(thisYear()), 0)
  return Rentals.find(ownedWhere({ created: { $gte: begin } })).count()
}
function nextNumber(): string {
  let count = countOfYear() + 1
  const isKnown = () => !!Rentals.find(ownedWhere({ contract_number: `${thisYear()}/${count}` }), { limit: 1 }).count()
  while (isKnown()) count++
  return `${thisYear()}/${count}`
}

answer(RentalsApi.getCountOfRentalsForCurrentYear, countOfYear)

answer(RentalsApi.getSameLeases, ({ _id, contract_number, plats }) => {
  const found = new Map<string, SameLease>()
  const tell = ({ _id, contract_number: number, lenders }: Rental): SameLease => {
    const hasNumber = !!plainNumber(contract_number) && plainNumber(number) === plainNumber(contract_number)
    const told = found.get(_id) ?? { _id, contract_number: number, lenders, hasNumber, plats: [] }
    found.set(_id, told)
    return told
  }
  if (plainNumber(contract_number))
    Rentals.find(ownedWhere({ ...alive, ...(_id && { _id: { $ne: _id } }) }))
      .fetch()
      .filter(other => plainNumber(other.contract_number) === plainNumber(contract_number))
      .filter(other => Rentals.getStatus(other) !== Rentals.STATUS.AFTER_VALIDITY)
      .forEach(tell)
  const written = { _id: _id ?? '', user_id: currentCaller().userId, plats } as Rental
  for (const { plat, rentals } of Rentals.getPlatsAndContractsInfo(written).plats) {
    const parts = rentals.flatMap(other => other.plats.filter(each => platKey(each) === platKey(plat)))
    // owners of one parcel often lease their shares apart
    const shares = parts.reduce((sum, { part }) => sum + readShare(part), readShare(plat.part))
    if (shares > 1.0001) for (const rental of rentals) tell(rental).plats.push(plat.plat_code!)
  }
  return [...found.values()].slice(0, 5)
})

answer(RentalsApi.deleteRental, ({ _id }) =>
  transact(() => {
    const rental = standing(_id)
    if (!rental) throw new Failure(404, 'common.notFound')
    Rentals.update(_id, { $set: { deleted: new Date() } })
    forgetUnpaid(_id)
    followLeases(Rentals.findOne(_id)!)
  }),
)

answer(RentalsApi.getPlatCodesInRentals, () => Rentals.getPlatCodes(currentCaller().userId))

// a lease that is marked as deleted keeps its papers
Rentals.after.remove.push(
  ({ _id }) => void Attachments.documents.remove({ 'meta.context': 'rental', 'meta.context_id': _id }),
)
