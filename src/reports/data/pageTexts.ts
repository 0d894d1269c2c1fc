import { t } from '../../platform/data.ts'
import type { CropActivityRow } from './commonRows.ts'

/** A column of a book's page: one cell of each line. */
export interface PageColumn {
  heading: () => string
  align?: 'right'
}
type PageColumns<Cell extends string> = Record<Cell, PageColumn>
const cellsIn = <Cell extends string>(columns: Record<Cell, unknown>) => Object.keys(columns) as Cell[]

/** The columns of a book's page in their order. The type of what is given back knows their names. */
export const pageColumns = <Cell extends string>(columns: PageColumns<Cell>): PageColumns<Cell> => columns

/** The same for the table of the page. A phone has a single column, which needs no heading. */
export const tableColumns = <Cell extends string>(columns: PageColumns<Cell>, isPhone: boolean) =>
  isPhone
    ? []
    : cellsIn(columns).map(value => {
        const { heading, ...look } = columns[value]
        return { value, text: heading(), sortable: false, ...look }
      })

/** Where on the page a column of the file is told: in which cell, and whether it leads there or stands below in small. */
export interface OnPage<Cell extends string> {
  on: Cell
  leads?: true
}

/** What stands in a cell of the page, and below it in small, line by line. */
export type CellLines = [first: string, ...below: string[]]
/** The same with all that is small in one line. */
export type CellTexts = [first: string, below: string]
type Texts<Cell extends string> = readonly (OnPage<Cell> & { text: string | undefined })[]

/** The texts of a row by the cells of the page, in the order of their columns. */
export function linesByCell<Cell extends string>(columns: Record<Cell, unknown>, texts: Texts<Cell>) {
  const textsIn = (cell: Cell, isFirst: boolean) =>
    texts.filter(({ on, leads = false }) => on === cell && leads === isFirst).flatMap(({ text }) => text || [])
  return Object.fromEntries(
    cellsIn(columns).map(cell => [cell, [textsIn(cell, true).join(', '), ...textsIn(cell, false)]]),
  ) as Record<Cell, CellLines>
}
export function textsByCell<Cell extends string>(columns: Record<Cell, unknown>, texts: Texts<Cell>) {
  const lines = linesByCell(columns, texts)
  return Object.fromEntries(
    cellsIn(columns).map(cell => {
      const [first, ...below] = lines[cell]
      return [cell, [first, below.join(', ')]]
    }),
  ) as Record<Cell, CellTexts>
}

export const blockThen = ({ blockThen: code }: CropActivityRow): string | undefined =>
  code && t('reports.book.blockThen', { code })
