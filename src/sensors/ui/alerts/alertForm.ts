import { type Alert, Alerts, AlertsSchema } from '../../data/alerts.ts'

/** From the highest to the lowest. */
export const LIMITS = ['hard_max', 'soft_max', 'soft_min', 'hard_min'] as const
export type Limit = (typeof LIMITS)[number]

const isGiven = (value: unknown): value is number => typeof value === 'number'

/** What is switched off may be stored as it is. */
const limit = (name: Limit) =>
  AlertsSchema.fields[name].check((value, alert: Partial<Alert>) => {
    const above = LIMITS.slice(0, LIMITS.indexOf(name)).map(other => alert[other])
    return !alert.is_active || above.filter(isGiven).every(other => value < other) || 'sensors.alerts.notInOrder'
  })

/** An alert as somebody sets it: its limits in their order, at least one of them, and a way to tell him. */
export const AlertForm = AlertsSchema.pick('_id', 'sensor_id', 'data_type', 'send_email', 'send_sms').extend({
  is_active: AlertsSchema.fields.is_active.check((isOn, alert: Partial<Alert>) => {
    if (!isOn) return true
    if (!LIMITS.some(name => isGiven(alert[name]))) return 'sensors.alerts.noLimit'
    return alert.send_email || alert.send_sms ? true : 'sensors.alerts.noWay'
  }),
  hard_max: limit('hard_max'),
  soft_max: limit('soft_max'),
  soft_min: limit('soft_min'),
  hard_min: limit('hard_min'),
})

/** The usual limits are degrees and percents; the air's pressure would lie beyond them at once. */
export function newAlert(sensor_id: string, data_type: string, unit: string | undefined): Partial<Alert> {
  const usual = Alerts.createNew()
  const { is_active, send_email } = usual
  return { ...(['°C', '%'].includes(unit ?? '') ? usual : { is_active, send_email }), sensor_id, data_type }
}

/** Below the first one tender plants are in danger, below the other all that blossoms. */
export const FROST = { soft_min: 2, hard_min: 0 }
