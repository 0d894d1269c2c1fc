export type Align = 'left' | 'right' | 'center'

/** A column of a list as its screen describes it. */
export interface Column<Row = unknown> {
  /** Label of the heading, in the user's language. */
  text: string
  /** Name of the column: the path of its value in a row, and the key that sorts. */
  value: string
  /** Unique whole number; saved views know the column by it. */
  sortableId?: number
  /** Every column sorts unless it says false. */
  sortable?: boolean
  align?: Align
  class?: string
  width?: string | number
  /** What the column is sorted by and shows, where the row itself does not hold it. */
  get?: (row: Row) => unknown
}

const isSame = (a: Column<never>, b: Column<never>) =>
  a.sortableId === undefined ? a.value === b.value : a.sortableId === b.sortableId

/** The buttons of a row stand at its end, whatever its reader chooses to see of the record. */
export const isOfButtons = ({ value }: Column<never>): boolean => value === 'actions'

export const shows = <C extends Column<never>>(shown: readonly C[], column: C): boolean =>
  shown.some(one => isSame(one, column))

/** The shown columns with this one added at their end, or taken out. */
export function toggled<C extends Column<never>>(shown: readonly C[], column: C): C[] {
  return shows(shown, column) ? shown.filter(one => !isSame(one, column)) : [...shown, { ...column }]
}

export function moved<T>(entries: readonly T[], from: number, to: number): T[] {
  const rest = entries.filter((_, place) => place !== from)
  return [...rest.slice(0, to), ...entries.slice(from, from + 1), ...rest.slice(to)]
}

/** The columns that a saved choice names, in its order. A column that the list no longer has is left out. */
export function chosenColumns<C extends Column<never>, K extends 'value' | 'sortableId'>(
  all: readonly C[],
  key: K,
  chosen: readonly C[K][],
): C[] {
  return chosen.flatMap(wanted => all.find(column => column[key] === wanted) ?? [])
}

/** What a row holds under a column; paths go through records. */
export function cellValue<Row>(row: Row, column: Column<Row>): unknown {
  if (column.get) return column.get(row)
  return column.value
    .split('.')
    .reduce<unknown>((at, step) => (at as Record<string, unknown> | null | undefined)?.[step], row)
}
