import { currentCaller, ownedWhere } from '../../platform/data.ts'
import { answer, publish } from '../../platform/server.ts'
import { HourlyPrices, HourlyPricesApi } from '../data/hourlyPrices.ts'

publish(HourlyPricesApi.PUB.ALL_HOURLY_PRICES, () => HourlyPrices.find())

answer(HourlyPricesApi.getPrices, ({ user_id }) =>
  HourlyPrices.find(ownedWhere({ user_id }), { sort: { valid_from: -1 } }).fetch(),
)

answer(HourlyPricesApi.getPricesByDate, ({ dateFrom, dateTo }) =>
  HourlyPrices.findByDate(dateFrom, dateTo, currentCaller().userId),
)
