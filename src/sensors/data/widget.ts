import { SchemaDefs } from '../../core/data/schemas/defs.ts'
import { addDays } from '../../core/data/dates.ts'
import { as, collection, date, type DocumentOf, flag, method, record, text, whole } from '../../platform/data.ts'
import { AGG_TYPES, type SensorRecord } from './measurements.ts'
import type { PredictionsOfStation } from './predictions.ts'
import type { Sensor } from './sensors.ts'

const { _id, user_id, company_id } = SchemaDefs.base()

/** What the owner of a sensor shows of it on a foreign page. */
export const WidgetSchema = record({
  _id,
  user_id,
  company_id,
  created: date()
    .onInsert(() => new Date())
    .label('Vytvořeno'),
  last_update: date()
    .onInsert(() => new Date())
    .onSave(() => new Date())
    .label('Naposledy upraveno'),
  sensor_id: text().max(50).label('Senzor ID'),
  show_actual_values: flag().default(true).label('Zobrazit aktuální hodnoty'),
  show_graph_of_history: flag().default(false).label('Zobrazit graf historie'),
  show_table: flag().default(false).label('Zobrazit tabulku s daty'),
  show_predictions: flag().default(false).label('Zobrazit predikce'),
  show_data_for: flag().default(false).label('Zobrazit data za'),
  show_data_value: whole().min(0).max(10_000).default(12).label('Zobrazit data za hodnota'),
  show_data_unit: text().allowed(['hour', 'day']).default('hour').label('Zobrazit data za jednotka'),
  from: date()
    .default(() => addDays(new Date(), -1))
    .label('Datum od'),
  to: date().optional().label('Datum do'),
  agg_type: text().allowed(AGG_TYPES).default('hourly').label('Přehled'),
  active: flag().default(false).label('Aktivní'),
})
export const Widget = collection('Orvana.Widget', WidgetSchema, { indexes: ['sensor_id'] })
export type WidgetRecord = DocumentOf<typeof Widget>

/** What strangers learn of a sensor. */
export type ShownSensor = Pick<Sensor, '_id' | 'name' | 'address' | 'type' | 'sensors' | 'last_data'>
/** One that is switched off says no more than that. */
export type PublicWidget = Pick<WidgetRecord, '_id' | 'active'> & Partial<WidgetRecord> & { sensor?: ShownSensor }

const byId = { args: [record({ _id: text().max(50) })], may: 'everyone', on: 'server' } as const

export const WidgetApi = {
  /** Of the caller's sensor; the first one who asks makes it, switched off. */
  getSettings: method('Orvana_Widget_GetSettings', {
    args: [record({ sensor_id: text().max(50) })],
    may: 'sensors.view',
    on: 'server',
    gives: as<WidgetRecord>(),
  }),
  save: method('Orvana_Widget_Save', { args: [WidgetSchema], clean: 'changes', may: 'sensors.edit', on: 'server' }),

  getSettingsById: method('Orvana_Widget_GetSettingsById', { ...byId, gives: as<PublicWidget | undefined>() }),
  getSensorData: method('Orvana_WidgetApi_GetSensorDataByWidgetId', { ...byId, gives: as<SensorRecord[]>() }),
  getPredictionsData: method('Orvana_WidgetApi_GetPredictionsDataByWidgetId', {
    ...byId,
    gives: as<Partial<PredictionsOfStation> | undefined>(),
  }),
  getLastAggregated: method('Orvana_WidgetApi_GetLastAggregatedSensorDataByWidgetId', {
    ...byId,
    gives: as<{ lastHourlyRecord?: SensorRecord; lastDailyRecord?: SensorRecord }>(),
  }),
}
