/*
 * Numbers complaints by their date and a serial number. The serial is kept per year, so it runs on
 * from day to day and begins again with a new year.
 */
import { collection, number, record, text, whole } from '../../platform/data.ts'

/** The last serial number of each year. */
const Numbers = collection(
  'Orvana.Complaints.ComplaintNumbers',
  record({ _id: text().optional(), year: number(), value: whole() }),
)

const two = (part: number) => String(part).padStart(2, '0')

export const ComplaintNumbers = {
  /** "210305" for 5 March 2021. */
  createDatePart: (day = new Date()): string =>
    two(day.getFullYear() % 100) + two(day.getMonth() + 1) + two(day.getDate()),

  getSerialNumber(day = new Date()): number {
    const year = day.getFullYear()
    // The upsert creates a year's counter when its first complaint comes, and $inc takes the
    // missing value as 0, so that one gets 1.
    return Numbers.findAndModify({ _id: String(year), year }, { $inc: { value: 1 } }, { upsert: true })!.value
  },

  /** "R210305007" for the seventh complaint of 2021. */
  getComplaintNumber: (day = new Date()): string =>
    `R${ComplaintNumbers.createDatePart(day)}${String(ComplaintNumbers.getSerialNumber(day)).padStart(3, '0')}`,
}
