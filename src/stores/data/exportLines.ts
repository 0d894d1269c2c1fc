type Cell = string | number | null | undefined

/** Spreadsheets take such a line apart at each ";" and line end, whatever the quotes say. */
const cell = (value: Cell): string =>
  `"${String(value ?? '')
    .replaceAll('"', '')
    .replace(/\s*[\r\n]+\s*/g, ' ')
    .replaceAll(';', ',')}";`

/** One line of an export, as all exports of the warehouses write it. */
export const exportLine = (...cells: Cell[]): string => `${cells.map(cell).join('')}\n`
