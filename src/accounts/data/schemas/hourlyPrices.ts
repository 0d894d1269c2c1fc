import { date, number, record, text } from '../../../platform/data.ts'

/** What an hour of a person's work costs; without an activity type it holds for any work. */
export const HourlyPricesSchema = record({
  _id: text().optional(),
  user_id: text(),
  company_id: text(),
  activity_type: text().optional(),
  price: number(),
  valid_from: date().label('valid from'),
  valid_to: date().label('valid to'),
})
