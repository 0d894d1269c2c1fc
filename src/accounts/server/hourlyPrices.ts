import { unknownType } from '../../activities/data/tables/typesOfWork.ts'
import { typeOfWork } from '../../activities/data/typesOfWork.ts'
import { endOfDay, startOfDay } from '../../core/data/dates.ts'
import { currentCaller, edited, Failure, findUser, matcher, ownedWhere, t } from '../../platform/data.ts'
import { answer, mustHaveRoom, publish, transact } from '../../platform/server.ts'
import { Users } from '../data/users.ts'
import { endingBefore, HourlyPrices, HourlyPricesApi, LATEST_FIRST, seenRates } from '../data/hourlyPrices.ts'

publish(HourlyPricesApi.PUB.ALL_HOURLY_PRICES, () => HourlyPrices.find(seenRates()))

answer(HourlyPricesApi.getPrices, ({ user_id }) =>
  HourlyPrices.find(ownedWhere({ user_id }), { sort: LATEST_FIRST }).fetch(),
)

answer(HourlyPricesApi.getPricesByDate, ({ dateFrom, dateTo }) => {
  const { userId } = currentCaller()
  const isSeen = matcher(seenRates())
  return HourlyPrices.findByDate(dateFrom, dateTo, userId).filter(isSeen)
})

/** A rate for work that nobody can write down would never pay. */
function mustBeKnown(activity_type: string | undefined): void {
  if (!activity_type || typeOfWork(activity_type) !== unknownType) return
  const reason = 'accounts.rates.unknownType'
  throw new Failure(400, reason, [{ name: 'activity_type', message: t(reason) }])
}

/** Also somebody who has left: his last month is still to be paid, and its rate may be missing or mistyped. */
function companyPaying(personId: string): string {
  const companyId = findUser(currentCaller().userId)?.companyId
  if (!companyId || findUser(personId)?.companyId !== companyId) throw new Failure(404, 'accounts.people.notFound')
  return companyId
}

answer(HourlyPricesApi.savePrice, ({ _id, before, ...given }) => {
  const company_id = companyPaying(given.user_id)
  // whole days of the farm, whatever time of them a date field hands over
  const days = { valid_from: startOfDay(given.valid_from), valid_to: endOfDay(given.valid_to) }
  // a rate that no longer names an activity type holds for any
  const price = { ...given, ...days, activity_type: given.activity_type || undefined, company_id }
  transact(() => {
    const known = _id ? HourlyPrices.findOne({ _id, company_id, user_id: given.user_id }) : undefined
    if (_id && !known) throw new Failure(404, 'common.notFound')
    // the farm may have given up its own type since
    if (price.activity_type !== known?.activity_type) mustBeKnown(price.activity_type)
    if (!known) return void HourlyPrices.insert(price)
    HourlyPrices.update(_id, { $set: edited(known, price, before) })
  })
})

answer(HourlyPricesApi.carryPrices, ({ year }) =>
  transact(() => {
    const companyId = Users.findOne(currentCaller().userId)?.companyId
    const people = companyId ? Users.find({ companyId, deleted: null }, { fields: { _id: 1 } }).fetch() : []
    const rates = HourlyPrices.find(ownedWhere({ user_id: { $in: people.map(({ _id }) => _id) } }), {
      sort: LATEST_FIRST,
    }).fetch()
    const ending = endingBefore(year, rates)
    mustHaveRoom(HourlyPrices, ending.length)
    const days = { valid_from: startOfDay(`${year}-01-01`), valid_to: endOfDay(`${year}-12-31`) }
    for (const { _id: _, ...rate } of ending) HourlyPrices.insert({ ...rate, ...days })
    return ending.length
  }),
)

answer(HourlyPricesApi.deletePrice, ({ _id }) => {
  if (!HourlyPrices.remove(ownedWhere({ _id }))) throw new Failure(404, 'common.notFound')
})
