/** What a column of a book says of a line on the page, and where. */
export interface OnPage<Cell extends string> {
  on: Cell
  leads?: true
}

/** What stands in a cell of the page, and below it in small. */
export type CellTexts = [first: string, below: string]

/** The texts of a line by the cells of the page, in the order of their columns. */
export function textsByCell<Cell extends string>(
  cells: readonly Cell[],
  texts: readonly (OnPage<Cell> & { text: string | undefined })[],
): Record<Cell, CellTexts> {
  const joined = (cell: Cell, isFirst: boolean) =>
    texts
      .filter(({ on, leads = false }) => on === cell && leads === isFirst)
      .flatMap(({ text }) => text || [])
      .join(', ')
  return Object.fromEntries(cells.map(cell => [cell, [joined(cell, true), joined(cell, false)]])) as Record<
    Cell,
    CellTexts
  >
}
