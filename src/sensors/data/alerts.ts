/*
 * Keeps the alerts that users set on sensors, one kind for values beyond limits and one for
 * silence, and the log of what was sent. Both submitting methods first make sure that the sensor
 * can be found for the caller, then change a row or insert one. Each lookup and change of an alert
 * here goes through mine, which ties it to the caller's id, so a foreign _id matches nothing.
 * Removing an alert only marks it as archived.
 */
import { SchemaDefs } from '../../core/data/schemas/defs.ts'
import {
  as,
  collection,
  currentCaller,
  date,
  type DocumentOf,
  Failure,
  flag,
  free,
  method,
  number,
  owned,
  publication,
  record,
  text,
  whole,
} from '../../platform/data.ts'
import { noSuchSensor } from './measurements.ts'
import { Sensors } from './sensors.ts'

const base = SchemaDefs.base()

/** Which limit a value lies beyond. */
export type Beyond = 'hard_max' | 'soft_max' | 'soft_min' | 'hard_min'
/**
 * One list serves as the allowed values of told, as the fields that a caller may submit and as
 * those compared on a change. A further limit has to be added here, in Beyond and as a field of
 * the schema.
 */
const LIMITS = ['hard_max', 'soft_max', 'soft_min', 'hard_min'] as const

/** Somebody wants to know when a channel of a sensor leaves its limits. */
export const AlertsSchema = record({
  _id: base._id,
  user_id: base.user_id,
  company_id: base.company_id,
  created: date()
    .onInsert(() => new Date())
    .label('Vytvořeno'),
  last_update: date()
    .optional()
    .onSave(() => new Date())
    .label('Naposledy upraveno'),
  archived: date().optional().default(null),
  name: text().max(200).optional(),
  hard_max: number().optional(),
  soft_max: number().optional(),
  soft_min: number().optional(),
  hard_min: number().optional(),
  /** The channel. */
  data_type: text().max(50),
  sensor_id: text().max(50),
  send_sms: flag().optional(),
  send_email: flag().optional(),
  send_push: flag().optional(),
  is_active: flag().optional(),
  /** The limit that the last message of each way was about; nothing once the value has returned for good. */
  told: record({
    email: text().allowed(LIMITS).optional(),
    sms: text().allowed(LIMITS).optional(),
    /** Since when the value is within its limits again. */
    within: date().optional(),
  }).optional(),
})
export const Alerts = collection('Orvana.Alerts', AlertsSchema, {
  indexes: ['sensor_id', 'user_id'],
  finders: {
    // A new alert starts switched off, with its limits nested: 1 and 5 below, 90 and 100 above.
    createNew: () => ({
      is_active: false,
      hard_max: 100,
      soft_max: 90,
      soft_min: 5,
      hard_min: 1,
      send_email: true,
      send_push: false,
    }),
  },
})
export type Alert = DocumentOf<typeof Alerts>

export type AlertType = 'data_alert' | 'offline_alert'

/**
 * The alert is kept inside the entry, not just referred to, so entries can be looked up by its
 * fields, as the index on alert._id does.
 */
export const AlertsLogsSchema = record({
  _id: base._id,
  user_id: base.user_id,
  company_id: base.company_id,
  sent_at: date()
    .onInsert(() => new Date())
    .label('Odesláno'),
  recipient_email: text().optional(),
  recipient_phone: text().optional(),
  recipient_pushid: text().optional(),
  alert: free<Partial<Alert>>(),
  crossing: free<{ beyond?: Beyond; value?: number; date: Date }>().optional(),
  alert_type: text().allowed(['data_alert', 'offline_alert']).optional(),
})

/** What was sent, to whom and why. */
export const AlertsLogs = collection('Orvana.AlertsLogs', AlertsLogsSchema, {
  grows: true,
  indexes: ['recipient_email', 'sent_at', 'alert._id'],
  finders: {
    createNew: () => ({}),
  },
})

/** Somebody wants to know when a sensor falls silent. */
export const OfflineAlertsSchema = record({
  _id: base._id,
  user_id: base.user_id,
  company_id: base.company_id,
  recipient_email: text().optional(),
  created: date().onInsert(() => new Date()),
  last_update: date()
    .optional()
    .onSave(() => new Date()),
  sensor_id: text().max(50),
  max_offline_mins: whole().min(1).max(525_600).optional(),
  is_active: flag().optional(),
  sending_counts: whole().default(0).optional(),
  last_sent_at: date().optional(),
})
export const OfflineAlerts = collection('Orvana.OfflineAlerts', OfflineAlertsSchema, { indexes: ['sensor_id'] })
export type OfflineAlert = DocumentOf<typeof OfflineAlerts>

/**
 * Both cases share one error code; only the text differs, telling a stranger to sign in and a
 * known user that the right is lacking.
 */
const mayNotEdit = (): never => {
  const isKnown = !!currentCaller().userId
  throw new Failure(
    'alerts.edit.unauthorized',
    isKnown ? 'sensors.alerts.mayNotEdit' : 'you_need_to_login_or_register_to_add_alert',
  )
}
const editors = { may: 'sensors_alerts.edit', refused: mayNotEdit } as const

/** Whoever can't see a sensor would be mailed a stranger's values. */
function mustSee(sensorId: string): void {
  // An archived sensor is refused just like one that isn't found, so no alert can be submitted for
  // it.
  if (!Sensors.findOne({ $and: [owned(sensorId), { archived: null }] })) throw noSuchSensor()
}

/**
 * The caller's id is written after the query is spread, so a user_id within the query can't
 * replace it.
 */
const mine = (query: object) => ({ ...query, user_id: currentCaller().userId ?? '' })
/**
 * Callers may send a user_id without being refused, but no method here uses it: whose alert it is
 * follows from currentCaller.
 */
const withUser = { user_id: text().optional() }

export const AlertsApi = {
  /** The caller's own: colleagues each have theirs. */
  PUB: { ALL: publication('Orvana_Alerts_All', { may: 'sensors.view' }) },

  createOrUpdateAlert: method('Orvana_Alerts_SubmitAlert', {
    args: [
      record({
        ...AlertsSchema.pick(
          '_id',
          'name',
          'is_active',
          ...LIMITS,
          'send_email',
          'send_sms',
          'send_push',
          'sensor_id',
          'data_type',
        ).fields,
        ...withUser,
      }),
    ],
    clean: 'changes',
    ...editors,
    // Taking user_id, sensor_id and data_type out of given keeps them out of the $set below: an
    // update can't hand an alert to another user, sensor or channel.
    run({ _id, user_id: _, sensor_id, data_type, ...given }): string {
      mustSee(sensor_id)
      if (_id) {
        const known = { ...mine({ _id }), archived: null }
        const before = Alerts.findOne(known)
        // Only submitted fields are compared, and null counts the same as a missing value. With a
        // stored soft_max of 90, sending 85 makes it another alert, while sending 90 with a new
        // name doesn't.
        const isAnother = ([...LIMITS, 'is_active'] as const).some(
          field => field in given && (given[field] ?? undefined) !== (before?.[field] ?? undefined),
        )
        // What was told belongs to the former limits, so it is dropped once they or is_active
        // change. A mere renaming leaves it, so the memory of the last message survives.
        Alerts.change(known, { $set: { ...given, ...(isAnother && { told: undefined }) } })
        return _id
      }
      // A user has one unarchived alert for each channel of a sensor, and this is checked on
      // creating alone. An archived one doesn't stand in the way.
      if (Alerts.findOne(mine({ sensor_id, data_type, archived: null })))
        throw new Failure('alerts.edit.duplication', 'sensors.alerts.twice')
      return Alerts.insert({ ...given, sensor_id, data_type })
    },
  }),
  removeAlert: method('Orvana_Alerts_RemoveAlert', {
    args: [record({ _id: text(), ...withUser })],
    clean: true,
    ...editors,
    run({ _id }) {
      // The row stays with its date of removal; later updates ask for archived: null and pass it
      // by.
      Alerts.change(mine({ _id }), { $set: { archived: new Date() } })
    },
  }),
}

export const OfflineAlertsApi = {
  createOrUpdateOfflineAlert: method('Orvana_OfflineAlerts_SubmitOfflineAlert', {
    args: [
      record({
        ...OfflineAlertsSchema.pick('_id', 'sensor_id', 'max_offline_mins', 'is_active').fields,
        ...withUser,
      }),
    ],
    clean: 'changes',
    ...editors,
    run({ _id, sensor_id, max_offline_mins, is_active }): string {
      mustSee(sensor_id)
      // whoever could not read the former one would add a second that nobody can switch off
      const known = _id || OfflineAlerts.findOne(mine({ sensor_id }))?._id
      if (!known) return OfflineAlerts.insert({ sensor_id, max_offline_mins, is_active })
      // Unlike a data alert, a second submission for the same sensor isn't refused: it overwrites
      // the caller's row and answers with that row's id. The sensor_id of an existing row stays as
      // it was.
      OfflineAlerts.change(mine({ _id: known }), { $set: { max_offline_mins, is_active } })
      return known
    },
  }),
  getOfflineAlert: method('Orvana_OfflineAlerts_GetOfflineAlert', {
    args: [record({ sensor_id: text().max(50) })],
    ...editors,
    on: 'server',
    gives: as<OfflineAlert | undefined>(),
  }),
}
