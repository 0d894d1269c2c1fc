import { endOfDay, startOfDay } from '../../core/data/dates.ts'
import {
  as,
  collection,
  currentCaller,
  date,
  type DocumentOf,
  free,
  number,
  method,
  publication,
  record,
  securityQueryWrapper,
  type Selector,
  text,
  userIsCompanyAdmin,
  userIsInRole,
  userIsInRoleOrIsCompanyAdmin,
} from '../../platform/data.ts'
import { HourlyPricesSchema } from './schemas/hourlyPrices.ts'
import { currentUser, getMachinesFromRoles } from './users.ts'

/** Of several rates for a day the first one pays, so everybody has to get them in one order. */
export const LATEST_FIRST = { valid_from: -1, _id: -1 } as const

export const HourlyPrices = collection('Orvana.Users.HourlyPrices', HourlyPricesSchema, {
  indexes: ['user_id', 'company_id'],
  finders: {
    /** Rates that hold on any day of the period, for the user's company. */
    findByDate(from: Date, to: Date, user: string | undefined) {
      const during = { valid_from: { $lte: endOfDay(to) }, valid_to: { $gte: startOfDay(from) } }
      return this.find(securityQueryWrapper(during, user), { sort: LATEST_FIRST }).fetch()
    },
  },
})

export type HourlyPrice = DocumentOf<typeof HourlyPrices>

/** Wages are for those who plan work and count its cost. */
const SEE_WAGES = ['machines.edit', 'business_economy.view', 'business_economy.edit'] as const
/** Who looks at the machines sees who drove them and for how long, not what he earned by it. */
const SEE_HOURS = ['machines.view', ...SEE_WAGES] as const

/**
 * Everybody sees his own. Without a person it is asked for those of all: whoever is limited to his own work or to some
 * machines doesn't see them, whatever else he may.
 */
function maySee(roles: readonly string[], personId: string | undefined): boolean {
  const { userId } = currentCaller()
  if (!userId) return false
  if (userId === personId || userIsCompanyAdmin()) return true
  const isLimited = userIsInRole('activities.owner.view') || getMachinesFromRoles(currentUser()).length > 0
  return !isLimited && roles.some(userIsInRole)
}

/** The one rule for rates and pay. */
export const maySeeWages = (personId?: string): boolean => maySee(SEE_WAGES, personId)
/** The one rule for hours without money. */
export const maySeeHours = (personId?: string): boolean => maySee(SEE_HOURS, personId)
/** Nobody sets his own rate who may not see those of others. */
export const mayEditWages = (): boolean => userIsInRoleOrIsCompanyAdmin('machines.edit') && maySeeWages()

/**
 * The rates that end with the year before and have nothing after them: without new ones the work of that year earns
 * nothing.
 */
export function endingBefore(year: number, rates: readonly HourlyPrice[]): HourlyPrice[] {
  const [first, last] = [startOfDay(`${year}-01-01`), endOfDay(`${year}-12-31`)]
  const key = ({ user_id, activity_type }: HourlyPrice) => `${user_id} ${activity_type ?? ''}`
  const going = new Set(rates.filter(rate => rate.valid_to >= first && rate.valid_from <= last).map(key))
  const eve = startOfDay(`${year - 1}-12-31`)
  const ending = rates.filter(rate => rate.valid_from < first && rate.valid_to >= eve && !going.has(key(rate)))
  // of several for a day the latest pays, and stands first
  const carried = new Set<string>()
  return ending.filter(rate => carried.size < carried.add(key(rate)).size)
}

/** The rates that the caller may see, of those that his farm pays. */
export const seenRates = (): Selector => (maySeeWages() ? {} : { user_id: currentCaller().userId })

/** What an editor held when editing began, so that two people don't undo each other's change. */
const before = free<Partial<HourlyPrice>>().optional()

export const HourlyPricesApi = {
  PUB: { ALL_HOURLY_PRICES: publication('Orvana_Users_AllHourlyPrices', { may: SEE_WAGES }) },

  getPrices: method('Orvana_Users_GetHourlyPrices', {
    args: [record({ user_id: text() })],
    may: ({ user_id }) => maySeeWages(user_id),
    on: 'server',
    gives: as<HourlyPrice[]>(),
  }),

  getPricesByDate: method('Orvana_Users_GetHourlyPricesByDate', {
    args: [record({ dateFrom: date(), dateTo: date() })],
    clean: true,
    may: SEE_WAGES,
    on: 'server',
    gives: as<HourlyPrice[]>(),
  }),

  savePrice: method('Orvana_Users_SaveHourlyPrice', {
    args: [HourlyPricesSchema.extend({ company_id: text().optional(), before })],
    clean: true,
    may: mayEditWages,
    on: 'server',
  }),

  /** Carries the rates of all who work for the farm into this year; gives how many it made. */
  carryPrices: method('Orvana_Users_CarryHourlyPrices', {
    args: [record({ year: number().min(2000).max(2100) })],
    may: mayEditWages,
    on: 'server',
    gives: as<number>(),
  }),

  deletePrice: method('Orvana_Users_DeleteHourlyPrice', {
    args: [record({ _id: text() })],
    may: mayEditWages,
    on: 'server',
  }),
}
