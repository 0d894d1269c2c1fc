import { EDIT_ACTIVITIES } from '../../../activities/data/rights.ts'
import type { InsurancePrice } from '../../../machines/data/insurancePrices.ts'
import { as, date, flag, list, method, record, text } from '../../../platform/data.ts'
import type { GrownCrop } from './land.ts'
import type { PricePart } from './stock.ts'

/** The goods that a work has taken from a store, or fuel that was taken by hand, with what they cost. */
export interface PricedMove {
  _id: string
  store_item_id: string
  prices: readonly Pick<PricePart, 'price' | 'unitPrice'>[]
  /** How much of them has no price: more was taken than had come in, or nobody has said what was paid. */
  unpriced: number
  /** The first delivery without a price that they came from, where one can still be written down. */
  unpricedAt?: string | undefined
  /** Fuel that went into a machine without any work: those that burn it don't take it from the store again. */
  filled?: boolean
}

const asked = {
  args: [record({ dateFrom: date(), dateTo: date() }).period('dateFrom', 'dateTo')],
  clean: true,
  may: 'business_economy.view',
  on: 'server',
} as const

/** What the economics of a period are worked out from, beside what other areas answer. */
export const EconomicsApi = {
  /** What grew on each field. The field's own crops go first; a group's crop comes once for each of its fields. */
  getGrownCrops: method('Orvana_Economics_GetGrownCrops', { ...asked, on: 'reader', gives: as<GrownCrop[]>() }),
  /** Of the works that began in the period, and of fuel that was taken by hand. What they took is priced from the first delivery that the farm has recorded. */
  getPricedMoves: method('Orvana_Economics_GetPricedMoves', { ...asked, on: 'reader', gives: as<PricedMove[]>() }),
  /**
   * Cards whose goods would have cost otherwise, had these works been one that had begun then. A single work has one price
   * for all its crops, so where there are several their goods must have had one, too.
   */
  getCardsOfOtherPrice: method('Orvana_Economics_GetCardsOfOtherPrice', {
    args: [record({ ids: list(text()).max(1000), begun: date(), areOfOneCrop: flag() })],
    may: EDIT_ACTIVITIES,
    on: 'reader',
    gives: as<string[]>(),
  }),
  getInsurancePrices: method('Orvana_Machines_GetInsurancePricesByDate', { ...asked, gives: as<InsurancePrice[]>() }),
}
