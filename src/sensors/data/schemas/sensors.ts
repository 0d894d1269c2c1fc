import { date, flag, free, list, number, record, text } from '../../../platform/data.ts'
import type { SensorRecord } from '../measurements.ts'

const hidden = { hidden: true } as const

const SensorSettings = record({
  max_voltage: number().optional().label('Maximální napětí'),
  ad_min: number().optional().label('Hodnota na AD převodníku při 100% vlhkosti'),
  soil_max_hum_adc: number().optional().label('Hodnota na AD převodníku při 100% vlhkosti'),
  soil_min_hum_adc: number().optional().label('Hodnota na AD převodníku při 0% vlhkosti'),
  battery: flag().optional().label('Nastavení zda je senzor na baterii nebo adaptéru'),
})

/** A device that reports what it measures. Several people and farms may share one, so its owners are lists. */
export const SensorsSchema = record({
  _id: text().optional().hint(hidden),
  user_id: list(text()).max(500).optional().hint(hidden),
  user_added_date: list(record({ user_id: text(), date: date() }))
    .max(500)
    .optional(),
  company_id: list(text()).max(500).optional().hint(hidden),
  created_by: text().optional().label('Vytvořil'),
  created: date()
    .onInsert(() => new Date())
    .label('Vytvořeno'),
  archived: date().optional().label('Archivováno'),
  last_update: date().optional().label('Naposledy upraveno'),
  name: text().max(200).label('Jméno'),
  sensor_id: text().max(100).optional().label('Orvana GPS ID'),
  location: record({ lat: number().min(-90).max(90), lng: number().min(-180).max(180) }).optional(),
  note: text().max(5000).optional().label('Poznámka').hint({ rows: 3 }),
  sensor_history: list(
    record({
      sensor_id: text().label('Tracker'),
      from: date().label('Platné od'),
      to: date().optional().label('Platné do'),
    }),
  ).optional(),
  admin_only: flag().optional(),
  /** Names all that it has measured. */
  address: text()
    .max(100)
    .pattern(/^[\w-]+$/)
    .optional()
    .label('Adresa'),
  type: text().max(50).optional().label('Typ'),
  /** What it measures, in the order in which it is shown. */
  sensors: list(text().max(50)).max(100).optional(),
  public: flag().optional().label('Veřejný senzor'),
  offline_alert: flag().optional().label('Upozornit při nečinnosti'),
  offline_alert_note: text().max(1000).optional().label('Poznámka při vypnuté kontrole'),
  settings: SensorSettings.optional().label('Nastavení a kalibrace'),
  battery_reset: record({
    /** The readings look as if the battery were new; people are asked. */
    probable_battery_reset: flag().optional().label('Indikátor, že baterie by měla být resetována'),
    triggerd_date: date().optional(),
    last_reset_date: date().optional(),
  })
    .optional()
    .label('Kalibrace baterie po resetu'),
  /** The newest record, as it came. */
  last_data: free<SensorRecord>().optional(),
})
