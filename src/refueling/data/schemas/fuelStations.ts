import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { date, number, record, text } from '../../../platform/data.ts'

const { updated: _, ...whose } = SchemaDefs.base()

/** A station of the farm's own. */
export const FuelStationsSchema = record({
  ...whose,
  created: whose.created.label('Vytvořeno'),
  last_update: date()
    .optional()
    .onSave(() => new Date())
    .label('Naposledy upraveno'),
  archived: whose.archived.label('Archivováno'),
  name: text().label('Název'),
  api: record({
    station_id: text().optional().label('ID stanice'),
    /** Whoever has it can open the station. */
    key: text().optional().secret().label('Klíč'),
  }).optional(),
  location: record({ lat: number().optional(), lng: number().optional() }).optional(),
  capacity: number().optional(),
  description: text().optional().label('Popis'),
})

/** What a station's terminal is told to do. */
export const FuelStationActionsSchema = record({
  ...whose,
  /** The station's `_id`. */
  station_id: text().optional(),
  action: text().optional(),
  params: record({}).optional(),
  result: record({}).optional(),
  returned: date().optional(),
})
