import { collection, publication, record, text } from '../../platform/data.ts'

/** What a GPS unit reported of one moment, as tracks, replay and graphs read it. */
export interface LoggerRecord {
  /** Begins with the second of the record, as tracks take their times from it. */
  _id: string
  /** The unit: a machine's `tracker_id`. */
  logger_id: string
  logger_date: Date
  local_date: Date
  local_time: Date
  lat?: number | undefined
  lng?: number | undefined
  /** km/h */
  speed?: number | undefined
  /** Metres above the sea. */
  alt?: number | undefined
  /** How smoothly the machine is driven. */
  accel?: number | undefined
  /** A phone doesn't tell how many satellites it hears. */
  gps: { status: number; sat_count?: number | undefined }
  /** Litres in the tank, turns a minute and degrees of the engine. */
  fuel?: number | undefined
  mrpm?: number | undefined
  mtemp?: number | undefined
}

/** How far the work that makes rides and activities of the records has come. */
export const ScoutStatus = collection(
  'Kelmora.Scout.Status',
  record({ _id: text().optional(), name: text(), value: text().optional() }),
  { indexes: ['name'] },
)

export const ScoutStatusHistory = collection('Kelmora.Scout.StatusHistory', record({ _id: text().optional() }).open())

const may = ['machines.view', 'map.view', 'activities.view'] as const
export const ScoutStatusApi = {
  PUB: { LAST_PROCESSED_ACTIVITY_ID: publication('Orvana_ScoutStatus_LastProcessedActivityId', { may }) },
}
export const ScoutStatusHistoryApi = { PUB: { ALL: publication('Orvana_ScoutStatusHistory_All', { may }) } }
