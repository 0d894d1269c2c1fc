import { collection, date, record, text, whole } from '../../platform/data.ts'

/** What has been ordered for a field: a picture of a day, or its division into zones. */
export const SatelliteOrders = collection(
  'Orvana.Dynacrop.Orders',
  record({
    _id: text().optional(),
    user_id: text().optional(),
    company_id: text().optional(),
    created: date(),
    field_id: text(),
    type: text().allowed(['observation', 'zonation']),
    layer: text(),
    from: date(),
    to: date(),
    zones: whole().optional(),
  }),
  { indexes: ['field_id'] },
)
