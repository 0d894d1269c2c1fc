import { rowsApart, SHORT } from '../../jobs/server/apart.ts'
import type { Rows } from '../../jobs/server/rows.ts'
import type { CsvRow } from '../csv.ts'
import { readTable } from './fileText.ts'

type FileRows = Iterable<CsvRow> & Pick<Rows<CsvRow>, 'length' | 'at'>

/** The rows of somebody's table. A long one is read apart: the signs of twenty megabytes take seconds. */
export const fileRows = async (file: Uint8Array): Promise<FileRows> =>
  file.length > SHORT
    ? rowsApart<typeof readTable>(new URL('./fileText.ts', import.meta.url), 'readTable', file)
    : readTable(file)
