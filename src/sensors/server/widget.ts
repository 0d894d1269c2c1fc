import { addDays, endOfDay, startOfDay } from '../../core/data/dates.ts'
import { Failure, owned, ownedAlive, ownedWhere, userIsInRoleOrIsCompanyAdmin } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { type AggType, type SensorRecord, shownChannels } from '../data/measurements.ts'
import { PredictionsData } from '../data/predictions.ts'
import { Sensors } from '../data/sensors.ts'
import { type PublicWidget, type ShownSensor, Widget, WidgetApi, type WidgetRecord } from '../data/widget.ts'
import { shownBy } from './published.ts'
import { newest, newestWithWind, recordsOf, withoutWay } from './records.ts'

const MOST = 5000
const HOUR = 3_600_000

/** Before he publishes it, its owner looks at what others are going to see. */
const isOwn = (_id: string) => userIsInRoleOrIsCompanyAdmin('sensors.view') && !!Widget.findOne(owned(_id))

export const WidgetManager = {
  getSettings(sensor_id: string): WidgetRecord {
    if (!Sensors.findOne(ownedAlive(sensor_id))) throw new Failure(501, 'sensor_not_found')
    return Widget.findOne(ownedWhere({ sensor_id })) ?? Widget.findOne(Widget.insert({ sensor_id }))!
  },

  save({ _id, sensor_id, user_id: _, company_id: __, created: ___, ...given }: Partial<WidgetRecord>): void {
    const known = Widget.findOne(ownedWhere({ sensor_id: sensor_id ?? '' }))
    if (!known || known._id !== _id) throw new Failure(601, 'widget.unauthorized')
    Widget.change(known._id, { $set: given, ...(!given.to && { $unset: { to: true } }) })
  },

  /** Of a widget that is switched off strangers learn nothing else. */
  shown(_id: string): { widget: WidgetRecord; sensor: ShownSensor } | undefined {
    const widget = Widget.findOne(_id)
    if (!widget || !(widget.active || isOwn(_id))) return undefined
    const found = shownBy(widget)
    if (!found) return undefined
    const { _id: id, name, address, type, sensors } = found
    const hasValues = widget.show_actual_values || type?.startsWith('air')
    const last = hasValues && address ? newestWithWind(address) : undefined
    return {
      widget,
      sensor: {
        _id: id,
        name,
        address,
        type,
        sensors: shownChannels(sensors),
        ...(last && { last_data: withoutWay(last) }),
      },
    }
  },

  getSettingsById(_id: string): PublicWidget | undefined {
    const shown = this.shown(_id)
    if (!shown) return Widget.findOne(_id) && { _id, active: false }
    // whose hidden diseases stay hidden on the page, too
    const { company_id: _, ...widget } = shown.widget
    return { ...widget, sensor: shown.sensor }
  },

  getSensorDataByWidget(_id: string): SensorRecord[] {
    const shown = this.shown(_id)
    if (!shown?.sensor.address || !(shown.widget.show_graph_of_history || shown.widget.show_table)) return []
    const { show_data_for, show_data_value: value, show_data_unit: unit, from, to, agg_type } = shown.widget
    const [since, until] =
      show_data_for && value
        ? [new Date(Date.now() - value * HOUR * (unit === 'day' ? 24 : 1)), addDays(new Date(), 1)]
        : [startOfDay(from), endOfDay(to ?? new Date())]
    return recordsOf(shown.sensor.address, agg_type, since, until, MOST).map(withoutWay)
  },

  getLastAggregatedSensorDataByWidget(_id: string) {
    const shown = this.shown(_id)
    const address = shown?.widget.show_actual_values && shown.sensor.address
    if (!address) return {}
    const last = (span: AggType) => newest(address, span) ?? newest(address)
    const [hour, day] = [last('hourly'), last('daily')]
    return { ...(hour && { lastHourlyRecord: withoutWay(hour) }), ...(day && { lastDailyRecord: withoutWay(day) }) }
  },

  getPredictionsDataByWidget(_id: string) {
    const shown = this.shown(_id)
    if (!shown?.widget.show_predictions) return {}
    const { address, diseases } = PredictionsData.findOne({ address: shown.sensor.address ?? '' }) ?? {}
    return diseases && { address, diseases }
  },
}

answer(WidgetApi.getSettings, ({ sensor_id }) => WidgetManager.getSettings(sensor_id))
answer(WidgetApi.save, widget => WidgetManager.save(widget))
answer(WidgetApi.getSettingsById, ({ _id }) => WidgetManager.getSettingsById(_id))
answer(WidgetApi.getSensorData, ({ _id }) => WidgetManager.getSensorDataByWidget(_id))
answer(WidgetApi.getLastAggregated, ({ _id }) => WidgetManager.getLastAggregatedSensorDataByWidget(_id))
answer(WidgetApi.getPredictionsData, ({ _id }) => WidgetManager.getPredictionsDataByWidget(_id))
