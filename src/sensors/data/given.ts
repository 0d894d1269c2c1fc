// Nothing in this program calls what stands here: callers outside it do, by these names, and load this file for them. So
// neither the names nor what they are given and answer may change.
import { periodMinutes } from '../../core/data/sensors/index.ts'
import { AlertsLogs as theAlertsLogs, type AlertType } from './alerts.ts'
import { type ChannelConfig, channels, SensorsConfigs as theSensorsConfigs } from './channels.ts'
import { Sensors as theSensors } from './sensors.ts'

const DAY = 86_400_000
/**
 * The window is in milliseconds and counted back from the moment of the call; a missing time means
 * one day, but 0 stays 0.
 */
const lately = (time: number | undefined) => ({ sent_at: { $gte: new Date(Date.now() - (time ?? DAY)) } })

/**
 * Object.assign extends the very collection of alerts.ts and returns it, so there is still one
 * object, which gains these methods once this module is loaded.
 */
export const AlertsLogs = Object.assign(theAlertsLogs, {
  lastEmailsCount({ recipient_email, time }: { recipient_email: string; time?: number }): number {
    return theAlertsLogs.find({ recipient_email, ...lately(time) }).count()
  },
  lastSmsCount({ recipient_phone, time }: { recipient_phone: string; time?: number }): number {
    return theAlertsLogs.find({ recipient_phone, ...lately(time) }).count()
  },
  lastPushesCount({ recipient_pushid, time }: { recipient_pushid: string; time?: number }): number {
    return theAlertsLogs.find({ recipient_pushid, ...lately(time) }).count()
  },
  lastEmailsWithAlertTypeCount(of: {
    recipient_email: string
    alert: { sensor_id: string }
    alert_type: AlertType
    time?: number
  }): number {
    const { recipient_email, alert, alert_type, time } = of
    // The dotted path reaches into the alert kept within each log entry, so entries are counted by
    // sensor, not by single alert.
    return theAlertsLogs
      .find({ recipient_email, alert_type, 'alert.sensor_id': alert.sensor_id, ...lately(time) })
      .count()
  },
})

export const SensorsConfigs = Object.assign(theSensorsConfigs, {
  // Of all channels this leaves out windDir, the one without a graph.
  filterDevSensors: (): readonly ChannelConfig[] => channels.filter(({ graph }) => graph),
})

export const Sensors = Object.assign(theSensors, {
  getMeteoPeriodMins: (code: number | string | null | undefined) => periodMinutes(code),
})

/**
 * These values have to match those that alert_type allows in the schema of the logs.
 */
export const AlertsLogsTypes = { ALERT_TYPES: { DATA_ALERT: 'data_alert', OFFLINE_ALERT: 'offline_alert' } } as const
