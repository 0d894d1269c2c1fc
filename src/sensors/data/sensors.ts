import { periodMinutes } from '../../core/data/sensors/index.ts'
import {
  as,
  collection,
  companyWiseIdQuery,
  currentCaller,
  date,
  type Doc,
  Failure,
  flag,
  list,
  method,
  number,
  owned,
  publication,
  record,
  type Selector,
  text,
  userIsInGroup,
} from '../../platform/data.ts'
import { noSuchSensor } from './measurements.ts'
import { SensorsSchema } from './schemas/sensors.ts'
import { DRY, WET } from './soil.ts'

export type Sensor = Doc<typeof SensorsSchema> & { _id: string }

interface SoilCalibration {
  query: Selector
  sensor: Sensor
  soil_min_hum_adc?: number | null | undefined
  soil_max_hum_adc?: number | null | undefined
}

/** Steps of the converter: between soils that differ less, every value would be 0 or 100 %. */
const LEAST_APART = 20

const saysPeriod = (type: string | null | undefined) => /^(meteo[238]$|crop)/.test(type ?? '')

export const Sensors = collection('Orvana.Sensors', SensorsSchema, {
  indexes: ['company_id', 'user_id', 'address'],
  finders: {
    createNew: () => ({ name: '' }),

    /** Of anybody's for an administrator, else of the caller's own. */
    getQueryAndSensor({ _id }: { _id: string }): [Selector, Sensor | undefined] {
      const query = userIsInGroup('admins') ? { _id } : companyWiseIdQuery(_id, currentCaller().userId)
      return [query, this.findOne(query)]
    },

    /** How often a sensor reports, in words. */
    getMeteoPeriod(code: number | string | null | undefined, type?: string | null): string | undefined {
      if (!saysPeriod(type)) return `${code ?? ''} min.`
      const minutes = periodMinutes(code)
      if (minutes === undefined) return undefined
      if (minutes <= 60) return `${minutes} min.`
      const days = minutes / 1440
      return days <= 1 ? `${minutes / 60} hod.` : `${days} ${days < 5 ? 'dny' : 'dní'}`
    },

    /**
     * The more water in the soil, the less its converter reads. What isn't given stays; null for both takes the farmer's
     * calibration away.
     */
    setSoilCalibration({ query, sensor, soil_min_hum_adc, soil_max_hum_adc }: SoilCalibration): void {
      if (soil_min_hum_adc === null && soil_max_hum_adc === null) {
        this.change(query, { $unset: { 'settings.soil_min_hum_adc': true, 'settings.soil_max_hum_adc': true } })
        return
      }
      const dry = soil_min_hum_adc || sensor.settings?.soil_min_hum_adc || DRY
      const wet = soil_max_hum_adc || sensor.settings?.soil_max_hum_adc || WET
      if (dry - wet < LEAST_APART) throw new Failure(601, 'wrong_arguments')
      this.change(query, { $set: { 'settings.soil_min_hum_adc': dry, 'settings.soil_max_hum_adc': wet } })
    },
  },
})

/** A sensor as screens show it. */
export const aliveSensors: Selector = { archived: null }

const converter = () => number().min(0).max(65_535).optional()
const id = record({ _id: text() })
const edited = SensorsSchema.pick(
  '_id',
  'name',
  'note',
  'sensor_id',
  'address',
  'location',
  'type',
  'sensors',
  'offline_alert',
)
/** Callers name themselves too; whose a sensor is, the server knows by itself. */
const withUser = { user_id: list(text()).optional() }
const mayRepair = () => userIsInGroup('admins', 'sales')
const repairs = { may: 'signedIn', on: 'server' } as const

export const SensorsApi = {
  PUB: {
    ALL: publication('Orvana_Sensors_All', { may: 'sensors.view' }),
    ADMIN_ALL: publication('Orvana_Sensors_AdminAll', { may: mayRepair }),
  },

  getAll: method('Orvana_Sensors_GetAll', { args: [], may: 'sensors.view', on: 'server', gives: as<Sensor[]>() }),
  getList: method('Orvana_Sensors_GetList', {
    args: [],
    may: 'sensors.view',
    on: 'server',
    gives: as<{ value: string; label: string }[]>(),
  }),

  /** What isn't given stays as it is. */
  createOrUpdateSensor: method('Orvana_Sensors_SubmitSensor', {
    args: [record({ ...edited.fields, ...withUser })],
    clean: 'changes',
    may: 'sensors.edit',
    on: 'server',
    gives: as<string>(),
  }),
  updateSensorName: method('Orvana_Sensors_UpdateSensorName', {
    args: [record({ _id: text(), name: SensorsSchema.fields.name, ...withUser })],
    clean: true,
    may: 'sensors.edit',
    run: ({ _id, name }) => void Sensors.change(owned(_id), { $set: { name, last_update: new Date() } }),
  }),
  /** Answers whether the battery is new; its voltage is the full one from then on. */
  calibrateBattery: method('Orvana_Sensors_CalibrateBattery', {
    args: [record({ _id: text(), reset: flag() })],
    may: 'sensors.edit',
    run({ _id, reset }) {
      const sensor = Sensors.findOne(owned(_id))
      if (!sensor?.settings?.battery) throw new Failure(501, 'sensors.battery.none')
      const volts = sensor.last_data?.data?.batt
      const now = new Date()
      Sensors.change(owned(_id), {
        $set: {
          'battery_reset.probable_battery_reset': false,
          ...(reset && { 'battery_reset.last_reset_date': now, ...(volts && { 'settings.max_voltage': volts }) }),
        },
      })
    },
  }),
  calibrateSoil: method('Orvana_Sensors_CalibrateSoil', {
    args: [record({ _id: text(), soil_min_hum_adc: converter(), soil_max_hum_adc: converter() })],
    may: 'sensors.edit',
    run({ _id, ...given }): boolean {
      const [query, sensor] = Sensors.getQueryAndSensor({ _id })
      if (!sensor) throw noSuchSensor()
      if (sensor.type !== 'meteo8') throw new Failure(501, 'wrong_sensor_type')
      Sensors.setSoilCalibration({ query, sensor, ...given })
      return true
    },
  }),
  removeSensor: method('Orvana_Sensors_RemoveSensor', {
    args: [record({ _id: text(), ...withUser })],
    clean: true,
    may: 'sensors.edit',
    on: 'server',
  }),

  // for those who look after the devices; others are not told that they exist
  archiveSensorAdmin: method('Orvana_Sensors_ArchiveSensorAdmin', { args: [id], clean: true, ...repairs }),
  getSensorOptionsAdmin: method('Orvana_Sensors_GetSensorOptionsAdmin', {
    args: [],
    ...repairs,
    gives: as<{ value?: string; text?: string; sensors?: string[]; company_id?: string[] }[] | undefined>(),
  }),
  createOrUpdateSensorAdmin: method('Orvana_Sensors_SubmitSensorAdmin', {
    args: [
      record({
        ...edited.fields,
        ...SensorsSchema.pick('user_id', 'user_added_date', 'company_id', 'public', 'offline_alert_note').fields,
        settings: record({
          max_voltage: number().optional(),
          ad_min: number().optional(),
          battery: flag().optional(),
        }).optional(),
      }),
    ],
    clean: 'changes',
    ...repairs,
    gives: as<string | undefined>(),
  }),
  moveSensorDataAdmin: method('Orvana_Sensors_MoveSensorDataAdmin', {
    args: [record({ date: date(), fromAddr: text().max(100), toAddr: text().max(100) })],
    clean: true,
    ...repairs,
  }),
  completeDataAdmin: method('Orvana_Sensors_CompleteDataAdmin', {
    args: [record({ addr: text().max(100), fromDate: date(), toDate: date(), dataFor: list(text().max(50)).max(100) })],
    clean: true,
    ...repairs,
  }),
  calculateTimeWindows: method('Orvana_Sensors_CalculateTimeWindows', {
    args: [record({ addr: text().max(100) })],
    clean: true,
    ...repairs,
    gives: as<{ from: Date; to: Date }[] | undefined>(),
  }),
}
