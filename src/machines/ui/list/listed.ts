import type { User } from '../../../accounts/data/users.ts'
import type { Filters } from '../../../widgets/offers.ts'
import type { Inspected } from '../inspections/inspected.ts'

/** A machine or an implement with what it did: hectares, milliseconds and metres. */
export interface ListedRow extends Inspected {
  name: string
  order?: number | undefined
  totalCoveredArea: number
  totalDuration: number
  totalDistance?: number
}

/** What the table of machines or of implements gets from its page. */
export interface OverviewTableProps<Row> {
  headers: readonly { value: string }[]
  /** Those that pass the filters, with what they did. */
  items: readonly Row[]
  fetchingData: boolean
  changingOrder: boolean
  filters: Filters
  defaultFilters: Filters
  user: User | null
  onChangeRowsOrder: (order: { _id: string; order: number }[]) => void
  onReloadData: () => void
}
