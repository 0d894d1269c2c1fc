import { parcelCode } from '../../cadastre/data/parcelCode.ts'
import { PaginationSchema } from '../../core/data/schemas/defs.ts'
import {
  addUnder,
  as,
  collection,
  type Doc,
  type DocumentOf,
  free,
  latinise,
  list,
  method,
  owned,
  publication,
  record,
  securityQueryWrapper,
  text,
  textTable,
} from '../../platform/data.ts'
import { attachesFiles } from '../../widgets/data/attachments.ts'
import { dayOfLease } from './schemas/days.ts'
import {
  RentalLandTypePriceSchema,
  RentalLenderSchema,
  RentalPaymentTermSchema,
  RentalPlatSchema,
  RentalsSchema,
} from './schemas/rentals.ts'
import { areFewDues } from './terms.ts'
import { withoutEmpty } from './tidy.ts'

const STATUS = {
  ACTIVE_RENTAL: 'active_rental',
  ACTIVE_IN_ALERT: 'active_in_alert',
  ACTIVE_IN_CANCEL: 'active_in_cancel',
  BEFORE_VALIDITY: 'before_validity',
  AFTER_VALIDITY: 'after_validity',
} as const
export type RentalStatus = (typeof STATUS)[keyof typeof STATUS] | ''

/** 31 days before a lease ends its owner should be spoken with. */
const inAlert = 2_678_400_000

type Stored = Doc<typeof RentalsSchema> & { _id: string }
interface Held extends Stored {
  status: RentalStatus
  validTo: Date | null | undefined
}
type Dates = Partial<Pick<Stored, 'valid_from' | 'valid_to' | 'notice_period_end_date' | 'agreements'>>

/** A notice that runs out first shortens the lease. */
const isBeforeCancel = ({ valid_to, notice_period_end_date: notice }: Dates): boolean =>
  !!notice && (!valid_to || valid_to > notice)

const getValidTo = (rental: Dates): Date | null | undefined =>
  isBeforeCancel(rental) ? rental.notice_period_end_date : rental.valid_to

/** Since when a lease holds: one that is renewed from a coming day runs by its former agreement until then. */
function getValidFrom({ valid_from, agreements = [] }: Dates, now = new Date()): Date | null | undefined {
  if (!valid_from || valid_from <= now) return valid_from
  const former = agreements.filter(({ valid_from: begin }) => !begin || begin <= now).at(-1)
  return former && (!former.valid_to || former.valid_to > now) ? former.valid_from : valid_from
}

function getStatus(rental: Dates, now = new Date()): RentalStatus {
  const end = getValidTo(rental)
  if (!end) return STATUS.ACTIVE_RENTAL
  const begin = getValidFrom(rental, now)
  if (end > now && (!begin || begin < now)) {
    if (end.getTime() - now.getTime() > inAlert) return STATUS.ACTIVE_RENTAL
    return isBeforeCancel(rental) ? STATUS.ACTIVE_IN_CANCEL : STATUS.ACTIVE_IN_ALERT
  }
  if (end < now) return STATUS.AFTER_VALIDITY
  return begin && begin > now ? STATUS.BEFORE_VALIDITY : ''
}

const running: readonly RentalStatus[] = [STATUS.ACTIVE_RENTAL, STATUS.ACTIVE_IN_ALERT, STATUS.ACTIVE_IN_CANCEL]
const isActive = (rental: Dates): boolean => running.includes(getStatus(rental))

export const alive = { deleted: null } as const

/** Leases of land, with whoever lends it, its parcels, and how it is paid. */
export const Rentals = Object.assign(
  collection('Orvana.Rentals', RentalsSchema, {
    grows: true,
    indexes: [
      'company_id',
      'user_id',
      'contract_number',
      'variable_symbol',
      'bank_account_number',
      'company_id,deleted',
      'user_id,deleted',
      'company_id,former.since',
      'user_id,former.since',
    ],
    finders: {
      findByIds(ids: readonly string[], user: { _id: string } | undefined) {
        return this.find(securityQueryWrapper({ _id: { $in: [...ids] } }, user?._id))
      },
      /** Each leased parcel of the user's farm, with its lease. */
      getPlatCodes(userId: string | undefined): RentedPlat[] {
        return this.find(securityQueryWrapper({ ...alive }, userId))
          .frozen()
          .flatMap(({ _id, contract_number, valid_to, notice_period_end_date, plats }) =>
            plats.map(({ plat_code, cadastral_community_code }) => ({
              _id,
              contract_number,
              valid_to,
              notice_period_end_date,
              plats: { plat_code, cadastral_community_code },
            })),
          )
      },
      /** Which parcels of a lease stand in another one, too, that hasn't ended. */
      getPlatsAndContractsInfo(rental: Stored) {
        const others = this.find(securityQueryWrapper({ ...alive, _id: { $ne: rental._id } }, rental.user_id)).fetch()
        const held = new Map<string, Held[]>()
        for (const other of others) {
          const status = getStatus(other)
          if (status === STATUS.AFTER_VALIDITY) continue
          const holder = { ...other, status, validTo: getValidTo(other) }
          for (const key of new Set(other.plats.map(platKey).filter(Boolean))) addUnder(held, key, holder)
        }
        const plats = rental.plats.map(plat => {
          const rentals = held.get(platKey(plat)) ?? []
          return { plat, rental: rentals.at(-1) ?? null, rentals }
        })
        return { allPlatsHaveContract: plats.every(plat => plat.rental), plats }
      },
    },
  }),
  {
    STATUS,
    inAlert,
    getStatus,
    getValidFrom,
    getValidTo,
    isBeforeCancel,
    isActive,
    createNew: () => ({ valid_from: new Date(Date.now() - 86_400_000), valid_to: new Date() }),
    PUB: { ALL: publication('Orvana_Rentals_All', { may: 'real_estates.view' }) },
  },
)
export type Rental = DocumentOf<typeof Rentals>
export type RentalPlat = ReturnType<typeof RentalPlatSchema.clean>
export type RentalLender = ReturnType<typeof RentalLenderSchema.clean>
export type RentalLandTypePrice = ReturnType<typeof RentalLandTypePriceSchema.clean>
export type RentalPaymentTerm = ReturnType<typeof RentalPaymentTermSchema.clean>

export interface RentedPlat extends Pick<Stored, '_id' | 'contract_number' | 'valid_to' | 'notice_period_end_date'> {
  plats: Pick<RentalPlat, 'plat_code' | 'cadastral_community_code'>
}

/** The same for the same parcel; "" for one without a number or an area. */
export const platKey = ({ plat_code: code, cadastral_community_code: area }: RentedPlat['plats']): string =>
  code && area ? `${area.trim()} ${parcelCode(code)}` : ''

/** The same for "12/2020" and " 12 / 2020". */
export const plainNumber = (number: string | null | undefined): string => latinise(number ?? '').replace(/\s/g, '')

const statusText = textTable('packages.ui-rentals.components.RentalsList.statuses.', [
  'activeRental',
  'activeInAlert',
  'activeInCancel',
  'beforeValidity',
  'afterValidity',
])
const statusNames = {
  active_rental: 'activeRental',
  active_in_alert: 'activeInAlert',
  active_in_cancel: 'activeInCancel',
  before_validity: 'beforeValidity',
  after_validity: 'afterValidity',
} as const
export const rentalStatusText = (status: RentalStatus): string => (status ? statusText(statusNames[status]) : '')

/** "Jan Novák, Marie Nováková" of a lease's owners. */
export const lendersText = ({ lenders }: Pick<Rental, 'lenders'>): string =>
  lenders
    .map(({ name, company_name }) => [name, company_name].filter(Boolean).join(' '))
    .filter(Boolean)
    .join(', ')

attachesFiles('rental', {
  see: 'real_estates.view',
  change: 'real_estate.edit',
  record: id => Rentals.findOne({ $and: [owned(id), { ...alive }] }),
})

/** What a list of leases is asked for. */
export const RentalsAsked = PaginationSchema.extend({
  search: text().max(200).optional(),
  cadastral_area: text().max(20).optional(),
  /** The cadastre's own ids of property sheets. */
  propertySheets: list(text().max(50)).max(1000).optional(),
})
export interface ListedRental extends Rental {
  /** Square metres, Kč a year for the land, and Kč of its tax. */
  area: number
  price: number
  tax: number
}

/** Another lease that stands, with the same number or with parcels that are in both. */
export interface SameLease extends Pick<Rental, '_id' | 'contract_number' | 'lenders'> {
  hasNumber: boolean
  plats: string[]
}

const One = record({ _id: text() })
const seeing = { may: 'real_estates.view', on: 'server' } as const
const editing = { may: 'real_estate.edit', on: 'server' } as const

/** A new lease that says nothing would only use up a number. */
const saysSomething = (lenders: readonly RentalLender[], { _id, plats = [], payments = [] }: Partial<Rental>) =>
  !!_id || [lenders, plats, payments].some(rows => withoutEmpty<readonly object[]>(rows).length) || 'rentals.form.empty'

const termDay = dayOfLease().default(null).label(RentalPaymentTermSchema.fields.payment_date.rules.label!)

/** A lease as forms send it. */
export const SentRentalSchema = RentalsSchema.omit(
  'user_id',
  'company_id',
  'created',
  'updated',
  'deleted',
  'former',
  'agreements',
).extend({
  lenders: RentalsSchema.fields.lenders.check(saysSomething),
  total_price: RentalsSchema.fields.total_price.min(0),
  // stored ones may be older than this rule, and must still be changed and deleted
  payments: RentalsSchema.fields.payments
    .with({ inner: { $: RentalPaymentTermSchema.extend({ payment_date: termDay }) } })
    .check(areFewDues),
})

/** The farm itself, as it stands in its leases and pays them. */
export interface Tenant {
  name?: string | undefined
  /** Its registry number. */
  id?: string | undefined
  street?: string | undefined
  city?: string | undefined
  zip?: string | undefined
  accountNumber?: string | undefined
}

export const RentalsApi = {
  getTenant: method('Orvana_Rentals_GetTenant', { args: [], ...seeing, gives: as<Tenant>() }),
  getRentals: method('Orvana_Rentals_GetRentals', {
    args: [RentalsAsked],
    clean: true,
    ...seeing,
    on: 'reader',
    gives: as<{ items: ListedRental[]; totalItems: number }>(),
  }),
  getRental: method('Orvana_Rentals_GetRental', { args: [One], ...seeing, gives: as<Rental | undefined>() }),
  /** Stores the whole lease and gives its id; without one it is new, and without a number it gets the next. */
  submitRental: method('Orvana_Rentals_SubmitRental', {
    args: [SentRentalSchema.extend({ before: free<Partial<Rental>>().optional() })],
    clean: 'changes',
    ...editing,
    gives: as<string>(),
  }),
  /** Its unpaid payments go with it. */
  deleteRental: method('Orvana_Rentals_DeleteRental', { args: [One], ...editing }),
  getCountOfRentalsForCurrentYear: method('Orvana_Rentals_GetCountOfRentalsForCurrentYear', {
    args: [],
    ...seeing,
    gives: as<number>(),
  }),
  /** Which others have the number or parcels of a lease that is being written. */
  getSameLeases: method('Orvana_Rentals_GetSameLeases', {
    args: [
      record({
        _id: text().optional(),
        contract_number: text().max(100).optional(),
        plats: list(
          RentalPlatSchema.pick('plat_code', 'cadastral_community_code').extend({ part: text().max(50).optional() }),
        ).max(3000),
      }),
    ],
    ...seeing,
    on: 'reader',
    gives: as<SameLease[]>(),
  }),
  getPlatCodesInRentals: method('Orvana_Rentals_GetPlatCodesInRentals', {
    args: [],
    ...seeing,
    on: 'reader',
    gives: as<RentedPlat[]>(),
  }),
}
