/*
 * Declares two collections of machine tracks that share one schema, each published by machine, and
 * two report methods: one asks for a period, the other for a single machine. Subscribing takes the
 * right `machines.view`, the reports take `evidences.view`.
 */
import { as, collection, date, method, publication, record, text } from '../../platform/data.ts'
import { SchemaDefs } from '../../core/data/schemas/defs.ts'

const TrackSchema = record({ ...SchemaDefs.base(), machine_id: text() }).open()

/** Rides of machines that are over, and those that still go on, as devices tell them. */
export const Tracks = Object.assign(
  collection('Orvana.Tracks', TrackSchema, { grows: true, indexes: ['machine_id'] }),
  {
    PUB: { ALL_FOR_MACHINE: publication('Orvana_Tracks_AllForMachine', { args: [text()], may: 'machines.view' }) },
  },
)
export const CurrentTracks = Object.assign(
  collection('Orvana.CurrentTracks', TrackSchema, { grows: true, indexes: ['machine_id'] }),
  {
    PUB: {
      ALL_FOR_MACHINE: publication('Orvana_CurrentTracks_AllForMachine', { args: [text()], may: 'machines.view' }),
    },
  },
)

export interface TrackReportRow {
  machine_name: string
}

/**
 * Spread into both report methods, so the right, the place where they run and the shape of the
 * answer stay the same; a change here reaches both.
 */
const answering = { may: 'evidences.view', on: 'server', gives: as<{ report: TrackReportRow[] }>() } as const
export const TracksReportApi = {
  getReport: method('Orvana_Reports_GetTracksReport', {
    args: [record({ from: date(), to: date() }).period('from', 'to')],
    ...answering,
  }),
}
/** The same of one machine. */
export const getTracks = method('Orvana_Reports_GetTracks', { args: [record({ machineId: text() })], ...answering })
