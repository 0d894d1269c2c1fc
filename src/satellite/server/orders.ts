import { collection, date, type DocumentOf, record, text, whole } from '../../platform/data.ts'
import { hangsOnField, type Plot } from '../../fields/data/hangsOnField.ts'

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

/** The fields that take a field's place are shown, and divided into zones, by the same days. */
function passOn(
  { _id, user_id, company_id, created, ...order }: DocumentOf<typeof SatelliteOrders>,
  fields: readonly Plot[],
) {
  for (const { _id: field_id } of fields) {
    const same = { ...order, field_id }
    if (!SatelliteOrders.findOne(same)) SatelliteOrders.insert({ ...same, user_id, company_id, created })
  }
}

hangsOnField({
  collection: SatelliteOrders,
  by: 'field_id',
  divided: (order, { parts }) => passOn(order, parts),
  merged: (order, { made }) => passOn(order, [made]),
})
