import { addUnder } from '../../platform/data.ts'
import { areaCode, parcelCode } from './parcelCode.ts'
import type { Plat } from './schemas/plats.ts'

interface OnParcel {
  plat_code?: string | null | undefined
  cadastral_community_code?: string | number | null | undefined
}
/** What the farm owns, as far as a parcel's state needs it. */
export interface OwnedParcel extends OnParcel {
  _id: string
  name?: string | null | undefined
}
/** One rented parcel with its lease. */
export interface LeasedParcel {
  _id: string
  contract_number?: string | null | undefined
  valid_to?: Date | null | undefined
  notice_period_end_date?: Date | null | undefined
  plats?: OnParcel | undefined
}

const STATES = { RENTALS: 'rentals', REAL_ESTATES: 'realEstates' } as const

export type PlatState =
  | { state: typeof STATES.REAL_ESTATES; items: OwnedParcel[] }
  | { state: typeof STATES.RENTALS; items: LeasedParcel[] }
  | { state?: undefined; items?: undefined }

type Asked = Pick<Plat, 'plat_code' | 'cadastral_area_code'> & { _id?: string | undefined }

const keyOf = (area: string | number | null | undefined, code: string | null | undefined) =>
  `${areaCode(area)} ${parcelCode(code)}`

/** A map asks for a thousand parcels in lists of thousands, so each list is gone through once. */
const sorted = new WeakMap<readonly object[], { length: number; byParcel: Map<string, object[]> }>()

function onParcel<T extends object>(
  rows: readonly T[] | null | undefined,
  parcel: (row: T) => OnParcel | undefined,
  key: string,
): T[] {
  if (!rows) return []
  let known = sorted.get(rows)
  if (known?.length !== rows.length) {
    const byParcel = new Map<string, object[]>()
    for (const row of rows) {
      const on = keyOf(parcel(row)?.cadastral_community_code, parcel(row)?.plat_code)
      addUnder(byParcel, on, row)
    }
    sorted.set(rows, (known = { length: rows.length, byParcel }))
  }
  return (known.byParcel.get(key) ?? []) as T[]
}

const states = new Map<string, PlatState>()

/** Whether the farm owns a parcel or has leased it. */
export const stateHelper = {
  STATES,

  /** A state once found stays until it is forgotten, whatever the lists say later. */
  getState(
    parcel: Asked,
    realEstates: readonly OwnedParcel[] | null | undefined,
    rentals: readonly LeasedParcel[] | null | undefined,
  ): PlatState {
    const id = parcel._id
    const known = id && states.get(id)
    if (known) return known
    const key = keyOf(parcel.cadastral_area_code, parcel.plat_code)
    const own = onParcel(realEstates, estate => estate, key)
    const leased = own.length ? [] : onParcel(rentals, rental => rental.plats, key)
    if (!own.length && !leased.length) return {}
    const found: PlatState = own.length
      ? { state: STATES.REAL_ESTATES, items: own }
      : { state: STATES.RENTALS, items: leased }
    if (id) states.set(id, found)
    return found
  },
  removeFromCache: ({ _id }: { _id: string }): void => void states.delete(_id),
  removeAllFromCache: (): void => states.clear(),

  /** Whether a lease has neither run out nor been ended by notice. */
  isValid({ valid_to, notice_period_end_date }: Pick<LeasedParcel, 'valid_to' | 'notice_period_end_date'>): boolean {
    const now = new Date()
    return [valid_to, notice_period_end_date].every(end => !end || end >= now)
  },
}
