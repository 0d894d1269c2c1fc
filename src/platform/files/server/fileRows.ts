import { rowsApart, SHORT } from '../../jobs/server/apart.ts'
import type { Rows } from '../../jobs/server/rows.ts'
import { type CsvRow, readCsv } from '../csv.ts'

type FileRows = Iterable<CsvRow> & Pick<Rows<CsvRow>, 'length' | 'at'>

/** The rows of somebody's table. A long one is read apart: the signs of twenty megabytes take seconds. */
export const fileRows = async (text: string): Promise<FileRows> =>
  text.length > SHORT
    ? rowsApart<typeof readCsv>(new URL('../csv.ts', import.meta.url), 'readCsv', text)
    : readCsv(text)
