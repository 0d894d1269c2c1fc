import { csvCell } from '../../widgets/data/sheets.ts'

type Cell = string | number | null | undefined

/** Spreadsheets take such a line apart at each ";" and line end, whatever the quotes say. */
const inOneLine = (text: string) => text.replace(/\s*[\r\n]+\s*/g, ' ').replaceAll(';', ',')
const cell = (value: Cell): string => `${csvCell(typeof value === 'number' ? value : inOneLine(value ?? ''))};`

/** One line of an export, as all exports of the warehouses write it. */
export const exportLine = (...cells: Cell[]): string => `${cells.map(cell).join('')}\n`
