import {
  as,
  collection,
  companyIdByUser,
  currentCaller,
  date,
  type DocumentOf,
  Failure,
  findUser,
  method,
  publication,
  record,
  securityQueryWrapper,
  text,
  userIsInRoleOrIsCompanyAdmin,
} from '../../platform/data.ts'
import { HourlyPricesSchema } from './schemas/hourlyPrices.ts'

export const HourlyPrices = collection('Orvana.Users.HourlyPrices', HourlyPricesSchema, {
  indexes: ['user_id', 'company_id'],
  finders: {
    /** Rates that hold on any day of the period, for the user's company. */
    findByDate(from: Date, to: Date, user: string | undefined) {
      const inside = { $gte: from, $lte: to }
      const overlap = [
        { valid_from: inside },
        { valid_to: inside },
        { valid_from: { $lte: from }, valid_to: { $gte: to } },
      ]
      return this.find(securityQueryWrapper({ $and: [{ $or: overlap }] }, user)).fetch()
    },
  },
})

export type HourlyPrice = DocumentOf<typeof HourlyPrices>

/** Wages are for those who plan work and count its cost; everybody else sees his own. */
const SEE_WAGES = ['machines.view', 'machines.edit', 'business_economy.view', 'business_economy.edit'] as const

const myCompany = () => companyIdByUser(currentCaller().userId)

export const HourlyPricesApi = {
  PUB: { ALL_HOURLY_PRICES: publication('Orvana_Users_AllHourlyPrices', { may: SEE_WAGES }) },

  getPrices: method('Orvana_Users_GetHourlyPrices', {
    args: [record({ user_id: text() })],
    may: ({ user_id }) => {
      const { userId } = currentCaller()
      return userId !== undefined && (user_id === userId || SEE_WAGES.some(userIsInRoleOrIsCompanyAdmin))
    },
    on: 'server',
    gives: as<HourlyPrice[]>(),
  }),

  getPricesByDate: method('Orvana_Users_GetHourlyPricesByDate', {
    args: [record({ dateFrom: date(), dateTo: date() })],
    clean: true,
    may: ['business_economy.view', 'business_economy.edit'],
    on: 'server',
    gives: as<HourlyPrice[]>(),
  }),

  savePrice: method('Orvana_Users_SaveHourlyPrice', {
    args: [HourlyPricesSchema.extend({ company_id: text().optional() })],
    clean: true,
    may: 'machines.edit',
    run({ _id, ...given }) {
      const company_id = myCompany()
      if (!company_id || findUser(given.user_id)?.companyId !== company_id)
        throw new Failure(404, 'accounts.people.notFound')
      const price = { ...given, company_id }
      if (!_id) HourlyPrices.insert(price)
      // a rate that no longer names an activity type holds for any
      else HourlyPrices.update({ _id, company_id }, { $set: { ...price, activity_type: given.activity_type } })
    },
  }),

  deletePrice: method('Orvana_Users_DeleteHourlyPrice', {
    args: [record({ _id: text() })],
    may: 'machines.edit',
    run({ _id }) {
      const company_id = myCompany()
      if (company_id) HourlyPrices.remove({ _id, company_id })
    },
  }),
}
