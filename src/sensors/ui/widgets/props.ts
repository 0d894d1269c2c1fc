import type { AggType } from '../../data/measurements.ts'
import type { Sensor } from '../../data/sensors.ts'

/** What a tab of the board shows of the past. */
export interface BoardFilters {
  /** A preset, or "custom". */
  period: string
  aggType: AggType
  from: Date
  to: Date
}

/** What every widget of the board gets; its frame gives it the room and scrolls what doesn't fit. */
export interface WidgetProps {
  sensor: Sensor
  filters: BoardFilters
  /** The channel, of widgets that show one. */
  dataType?: string
  /** The model, of widgets that show one. */
  predictionId?: number
  isMobile?: boolean
}
