import { date, number, record, text } from '../../../platform/data.ts'

/** A year is easily mistyped as 202 or 20266, and then the rate would pay nobody, or for ever. */
const day = () =>
  date()
    .min(new Date(2000, 0, 1))
    .max(new Date(2099, 11, 31, 23, 59, 59, 999))

/** What an hour of a person's work costs; without an activity type it holds for any work. */
export const HourlyPricesSchema = record({
  _id: text().optional(),
  user_id: text(),
  company_id: text(),
  activity_type: text().optional(),
  /** Kč */
  price: number().min(0).max(100_000).label('packages.ui-machines.components.HourlyPricesTable.labels.price'),
  valid_from: day().label('packages.ui-machines.components.HourlyPricesTable.labels.validFrom'),
  valid_to: day().label('packages.ui-machines.components.HourlyPricesTable.labels.validTo'),
}).period('valid_from', 'valid_to')
