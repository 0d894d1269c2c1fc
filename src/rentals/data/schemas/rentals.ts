import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { date, flag, list, number, record, text } from '../../../platform/data.ts'
import { isShare } from './shares.ts'
import { paymentPeriods } from '../tables/kinds.ts'

const said = (length = 200) => text().max(length).optional()
const label = (component: string, key: string) => `packages.ui-rentals.components.${component}.labels.${key}`

const checkShare = (part: string) =>
  isShare(part) || (part.includes('/') ? 'rentals.estate.badShare' : 'common.validations.requiredSlash')
/** A share of a parcel: "1/2". */
export const share = () => said(50).check(checkShare)

const lender = (key: string) => label('LenderForm', key)
export const RentalLenderSchema = record({
  /** A legal entity, or a person. */
  type: text().allowed(['PO', 'FO']),
  name: said().label(lender('fullname')),
  company_name: said().label(lender('companyName')),
  personal_id: said(50).label(lender('personalId')),
  company: record({
    company_id: said(20).label(lender('companyId')),
    company_vat: said(20).label(lender('companyVat')),
    registered_by: said().label(lender('registeredBy')),
    registered_section: said(50).label(lender('registeredSection')),
    registered_file: said(50).label(lender('registeredFile')),
  }).optional(),
  email: said(),
  phone: said(50),
  address: record({
    street: said().label(lender('street')),
    number: said(50).label(lender('addressNumber')),
    city: said().label(lender('city')),
    zip: said(20).label(lender('zip')),
  }).optional(),
  represented_by: said(),
})

const parcel = (key: string) => label('PlatRow', key)
export const RentalPlatSchema = record({
  cadastral_community_code: said(20).label(parcel('cadastralCommunityCode')),
  cadastral_community: said(),
  plat_code: said(50).label(parcel('platCode')),
  land_type: said(10).label(parcel('landType')),
  /** Of forest land only. */
  forest_type: said(20).label(parcel('forestType')),
  /** Its tax is paid with the rent. */
  digitized: flag().optional().label(parcel('digitized')),
  /** Square metres, whatever unit the lease is shown in. */
  overlay_area: number().min(0).max(1e10).optional().label(parcel('overlayArea')),
  part: share().label(parcel('part')),
  /** Kč for a square metre and year. */
  price: number().min(0).max(1e6).optional().label(parcel('price')),
  /** Kč a year. */
  tax: number().min(0).max(1e9).optional().label(parcel('tax')),
})

export const RentalLandTypePriceSchema = record({
  land_type: said(10).label(label('LandTypePriceRow', 'landType')),
  /** Kč for a hectare and year. */
  price: number().min(0).max(1e9).optional().label(label('LandTypePriceRow', 'price')),
})

export const RentalPaymentTermSchema = record({
  /** Payments know by it what they were made for, whatever becomes of its day and price. */
  id: said(50),
  payment_period: text()
    .allowed(Object.values(paymentPeriods))
    .default(paymentPeriods.YEARLY)
    .label('rentals.term.period'),
  payment_date: date().default(null).label(label('PaymentRow', 'paymentDate')),
  /** Kč for one period. */
  payment_price: number().min(0).max(1e10).default(0).label('rentals.term.price'),
  /** Somebody has typed the price, so it doesn't follow what the lease costs. */
  price_typed: flag().optional(),
  /** What is due from this day on costs the present price. */
  raised_since: date().optional().label('rentals.term.raisedSince'),
  /** What it cost before, each for what was due before a day, and when that was changed; the oldest comes first. */
  former_prices: list(record({ until: date(), price: number().min(0).max(1e10), changed: date() }))
    .max(1000)
    .optional(),
  /** Since when the lease has it here, if that is later than the lease itself. */
  entered: date().optional(),
})

const { archived: _, ...base } = SchemaDefs.base()
const day = (key: string) => date().default(null).label(`rentals.form.${key}`)

export const RentalsSchema = record({
  ...base,
  deleted: date().optional(),
  /** People and land that it has lost, and when it last did: what was sent for them counts for their own lease. */
  former: record({
    since: date(),
    people: list(record({ born: said(), company: said(), name: said(500), since: date().optional() })).max(10_000),
    plats: list(text().max(100)).max(100_000),
  }).optional(),
  /**
   * How it was paid and when it held until that was changed, the oldest first. What was due by the end of that day is owed
   * by this; what was typed and put right on one day isn't here.
   */
  agreements: list(
    record({
      changed: date(),
      payments: list(RentalPaymentTermSchema).max(50).default([]),
      valid_from: date().default(null),
      valid_to: date().default(null),
    }),
  )
    .max(1000)
    .optional(),
  contract_number: text()
    .max(100)
    .default(null)
    .label('packages.ui-rentals.components.RentalDetail.placeholders.contractNumber'),
  unit: text().allowed(['m2', 'ha']).default('m2').label(label('RentalPlatsForm', 'units')),
  lenders: list(RentalLenderSchema).max(200).default([]).label('rentals.form.lenders'),
  plats: list(RentalPlatSchema).max(3000).default([]).label('packages.ui-rentals.components.RentalPlatsForm.title'),
  land_type_prices: list(RentalLandTypePriceSchema).max(50).default([]).label('rentals.form.agreedPrices'),
  notice_period_start_date: day('noticeFrom'),
  notice_period_end_date: day('noticeTo'),
  payments: list(RentalPaymentTermSchema).max(50).default([]).label('rentals.form.payments'),
  signature_date: day('signed'),
  valid_from: day('validFrom'),
  valid_to: day('validTo'),
  note: text().max(5000).default(null).label('rentals.form.note'),
  bank_account_number: text().max(50).default(null).label('rentals.form.account'),
  variable_symbol: text().max(50).default(null).label('rentals.form.variableSymbol'),
  other_agreements: text().default(null).label('rentals.form.otherAgreements'),
  /** Kč a year. */
  total_price: number().max(1e10).default(0).label('packages.ui-rentals.components.RentalPlatsForm.totalPrice'),
  /** Whether the form works the whole price out from the parcels. */
  calculate_total_price: flag().default(true).label(label('RentalPlatsForm', 'calculateTotalPrice')),
})
  .period('valid_from', 'valid_to')
  .period('notice_period_start_date', 'notice_period_end_date')
