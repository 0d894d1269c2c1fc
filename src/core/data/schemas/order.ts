import { type Doc, list, number, record, text } from '../../../platform/data.ts'

/** The places of several records in the order that the farm has given them. */
export const orderOfRows = record({ order: list(record({ _id: text(), order: number() })).max(2000) })

/** A record that is named again is written once. */
export const placesOf = ({ order }: Doc<typeof orderOfRows>) => new Map(order.map(row => [row._id, row.order]))
