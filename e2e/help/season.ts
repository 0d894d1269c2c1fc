// Books begin with this year, of which there may be nothing to read yet.
import { addDays } from '../../src/core/data/dates.ts'

const year = addDays(new Date(), -120).getFullYear()
/** What the address of a book says of the last year with a harvest. */
export const HARVEST_YEAR = `dateFrom=${year}-01-01&dateTo=${year}-12-31`
