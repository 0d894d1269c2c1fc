import { rowsApart, SHORT } from '../../jobs/server/apart.ts'
import type { Rows } from '../../jobs/server/rows.ts'
import { turn } from '../../link/server/turns.ts'
import type { CsvRow } from '../csv.ts'
import { readTable } from './fileText.ts'

type FileRows = Iterable<CsvRow> & Pick<Rows<CsvRow>, 'length' | 'at'>

/** The rows of somebody's table. A long one is read apart: the signs of twenty megabytes take seconds. */
export async function fileRows(file: Uint8Array): Promise<FileRows> {
  if (file.length > SHORT)
    return rowsApart<typeof readTable>(new URL('./fileText.ts', import.meta.url), 'readTable', file)
  // hundreds may come at once
  await turn()
  return readTable(file)
}
