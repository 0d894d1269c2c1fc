import { addDays, endOfDay, startOfDay } from '../../core/data/dates.ts'
import { Failure, ownedAlive, ownedWhere } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { type AggType, type SensorRecord, shownChannels } from '../data/measurements.ts'
import { PredictionsData } from '../data/predictions.ts'
import { Sensors } from '../data/sensors.ts'
import { type ShownSensor, Widget, WidgetApi, type WidgetRecord } from '../data/widget.ts'
import { newest, recordsOf } from './records.ts'

const MOST = 5000
const HOUR = 3_600_000

export const WidgetManager = {
  getSettings(sensor_id: string): WidgetRecord {
    if (!Sensors.findOne(ownedAlive(sensor_id))) throw new Failure(501, 'sensor_not_found')
    return Widget.findOne(ownedWhere({ sensor_id })) ?? Widget.findOne(Widget.insert({ sensor_id }))!
  },

  save({ _id, sensor_id, user_id: _, company_id: __, created: ___, ...given }: Partial<WidgetRecord>): void {
    const known = Widget.findOne(ownedWhere({ sensor_id: sensor_id ?? '' }))
    if (!known || known._id !== _id) throw new Failure(601, 'widget.unauthorized')
    Widget.change(known._id, { $set: given })
  },

  /** Of a widget that is switched off strangers learn nothing else. */
  active(_id: string): { widget: WidgetRecord; sensor: ShownSensor } | undefined {
    const widget = Widget.findOne(_id)
    const found = widget?.active && Sensors.findOne({ _id: widget.sensor_id, archived: null })
    if (!widget || !found) return undefined
    const { _id: id, name, address, type, sensors, last_data } = found
    return { widget, sensor: { _id: id, name, address, type, sensors: shownChannels(sensors), last_data } }
  },

  getSettingsById(_id: string) {
    const widget = Widget.findOne(_id)
    if (!widget?.active) return widget && { _id, active: false }
    const { user_id, ...shown } = widget
    delete shown.company_id
    const sensor = this.active(_id)?.sensor
    // whose hidden diseases stay hidden on the page, too
    return { ...shown, user_id, ...(sensor && { sensor }) }
  },

  getSensorDataByWidget(_id: string): SensorRecord[] {
    const shown = this.active(_id)
    if (!shown?.sensor.address || !(shown.widget.show_graph_of_history || shown.widget.show_table)) return []
    const { show_data_for, show_data_value: value, show_data_unit: unit, from, to, agg_type } = shown.widget
    const [since, until] =
      show_data_for && value
        ? [new Date(Date.now() - value * HOUR * (unit === 'day' ? 24 : 1)), addDays(new Date(), 1)]
        : [startOfDay(from), endOfDay(to ?? new Date())]
    return recordsOf(shown.sensor.address, agg_type, since, until, MOST)
  },

  getLastAggregatedSensorDataByWidget(_id: string) {
    const address = this.active(_id)?.sensor.address
    if (!address) return {}
    const last = (span: AggType) => newest(address, span) ?? newest(address)
    const [lastHourlyRecord, lastDailyRecord] = [last('hourly'), last('daily')]
    return { ...(lastHourlyRecord && { lastHourlyRecord }), ...(lastDailyRecord && { lastDailyRecord }) }
  },

  getPredictionsDataByWidget(_id: string) {
    const shown = this.active(_id)
    if (!shown?.widget.show_predictions) return {}
    return PredictionsData.findOne({ address: shown.sensor.address ?? '' })
  },
}

answer(WidgetApi.getSettings, ({ sensor_id }) => WidgetManager.getSettings(sensor_id))
answer(WidgetApi.save, widget => WidgetManager.save(widget))
answer(WidgetApi.getSettingsById, ({ _id }) => WidgetManager.getSettingsById(_id))
answer(WidgetApi.getSensorData, ({ _id }) => WidgetManager.getSensorDataByWidget(_id))
answer(WidgetApi.getLastAggregated, ({ _id }) => WidgetManager.getLastAggregatedSensorDataByWidget(_id))
answer(WidgetApi.getPredictionsData, ({ _id }) => WidgetManager.getPredictionsDataByWidget(_id))
