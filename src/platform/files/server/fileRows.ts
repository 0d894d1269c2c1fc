import { rowsApart } from '../../jobs/server/apart.ts'
import type { Rows } from '../../jobs/server/rows.ts'
import type { CsvRow, readCsv } from '../csv.ts'

/** The rows of somebody's table, read apart: the signs of twenty megabytes take seconds. */
export const fileRows = (text: string): Promise<Rows<CsvRow>> =>
  rowsApart<typeof readCsv>(new URL('../csv.ts', import.meta.url), 'readCsv', text)
