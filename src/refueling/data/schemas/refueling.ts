import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { date, free, list, number, record, text } from '../../../platform/data.ts'

export const STATUS = { IMPORTING: 'importing', STORED: 'stored', PAIRED: 'paired', REVERTED: 'reverted' } as const
/** Why a filling isn't shared among the machine's work. */
export const DISTRIBUTION_ERROR = {
  MISSING_MACHINE: 'missing_machine',
  FIRST_TRANSACTION: 'first_transaction',
  NOT_DIESEL: 'not_diesel',
  INVALID_QUANTITY: 'invalid_quantity',
  MISSING_ACTIVITIES: 'missing_activities',
} as const
export const PROVIDER = { EVOTECH: 'evotech', FUELOMAT: 'fuelomat', MYOCTO: 'myocto' } as const
export const DISTRIBUTION_METHOD = { COVERED_AREA: 'covered_area', DISTANCE: 'distance' } as const

const said = () => text().max(1000).optional()

/** What a filling station tells of one filling. */
export const DeliveredSchema = record({
  id_trans: text().max(200),
  device_number: said(),
  device_type: said(),
  /** The station's key of what was filled up: a chip or a card. */
  uk_device: text().max(200),
  device_evidence_number: said(),
  device_name: said(),
  device_number_plate: said(),
  device_description: said(),
  uk_driver: said(),
  driver_evidence_number: said(),
  driver_name: said(),
  driver_description: said(),
  uk_product: said(),
  product_name: said(),
  uk_merchant: said(),
  merchant_name: said(),
  trans_date: date(),
  trans_price_unit: number().optional(),
  trans_price_unit_tax: number(),
  trans_price_total: number().optional(),
  trans_price_total_tax: number(),
  /** Litres. */
  trans_quantity: number(),
  trans_description: said(),
})

export const RefuelingSchema = record({
  ...SchemaDefs.base(),
  ...DeliveredSchema.fields,
  provider: text().allowed(Object.values(PROVIDER)).optional(),
  /** As the station's system sent it, read and unread. */
  parsed_value: free().optional(),
  raw_data: text().optional(),
  status: text().allowed(Object.values(STATUS)).optional(),
  fuel_distribution_error: text().allowed(Object.values(DISTRIBUTION_ERROR)).optional(),
  fuel_distribution_method: text().allowed(Object.values(DISTRIBUTION_METHOD)).optional(),
  /** The name and the plate that it had when it was paired. */
  machine: record({
    _id: text(),
    name: text().optional(),
    registration: text().optional(),
    type: text().optional(),
  }).optional(),
  user: record({ _id: text(), name: text().optional() }).optional(),
  activities: list(free<FuelShare>()).max(10_000).optional(),
  merged_transactions: list(text()).optional(),
  merged_trans_quantity: number().optional(),
})

/** What one activity has got of a filling. */
export interface FuelShare {
  _id: string
  activity_type?: string | undefined
  /** None if somebody has typed its litres. Of fillings that count as one, the last says so. */
  litres?: number
  /** What the work had before, to be given back. */
  former?: { consumed?: number | null | undefined; unit?: string | null | undefined }
}
