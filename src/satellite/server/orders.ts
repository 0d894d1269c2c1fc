import { type Day, dayOf } from '../../core/data/dates.ts'
import { collection, date, type DocumentOf, list, record, text, whole } from '../../platform/data.ts'
import { hangsOnField, type Plot } from '../../fields/data/hangsOnField.ts'
import type { Drawn } from './addresses.ts'
import { knownDays } from './stored.ts'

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
    /** The clear days that zones of a period are made of; without them the last day counts alone. */
    days: list(text()).optional(),
  }),
  { grows: true, indexes: ['field_id'] },
)

type Order = DocumentOf<typeof SatelliteOrders>

/** The days whose pictures an order needs. The outline may have been another one then, and this one under clouds. */
export function daysOf({ days, to }: Order, field: Drawn): Day[] {
  const clear = knownDays(field)?.days ?? []
  return (days?.length ? days : [dayOf(to)]).filter(day => clear.includes(day))
}

/** The fields that take a field's place are shown, and divided into zones, by the same days. */
function passOn({ _id, user_id, company_id, created, days, ...order }: Order, fields: readonly Plot[]) {
  for (const { _id: field_id } of fields) {
    const same = { ...order, field_id }
    if (!SatelliteOrders.findOne(same)) SatelliteOrders.insert({ ...same, days, user_id, company_id, created })
  }
}

hangsOnField({
  collection: SatelliteOrders,
  by: 'field_id',
  divided: (order, { parts }) => passOn(order, parts),
  merged: (order, { made }) => passOn(order, [made]),
})
