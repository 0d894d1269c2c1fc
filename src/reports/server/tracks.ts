/*
 * Publishes the stored and current tracks of a machine, and answers two calls with the names of
 * machines, for the whole farm or for one id. Both answers come from the same query, so they have
 * the same shape.
 */
import { allowedMachines, Machines } from '../../machines/data/machineRecords.ts'
import { notDeleted } from '../../machines/data/ownership.ts'
import { ownedWhere, type Selector } from '../../platform/data.ts'
import { answer, publish } from '../../platform/server.ts'
import { CurrentTracks, getTracks, Tracks, TracksReportApi } from '../data/tracks.ts'

publish(Tracks.PUB.ALL_FOR_MACHINE, machine_id => Tracks.find({ machine_id }))
publish(CurrentTracks.PUB.ALL_FOR_MACHINE, machine_id => CurrentTracks.find({ machine_id }))

/** The farm's own machines, as far as the caller may see them. */
function tracksReport(which: Selector = {}) {
  // $and keeps both conditions apart, so neither can overwrite a key of the other.
  const query = { $and: [ownedWhere({ ...notDeleted, ...which }), allowedMachines()] }
  const machines = Machines.find(query, { sort: { name: 1 }, fields: { name: 1 } }).frozen()
  return { report: machines.map(({ name }) => ({ machine_name: name ?? '' })) }
}
answer(TracksReportApi.getReport, () => tracksReport())
// An id that the query doesn't match gives an empty report.
answer(getTracks, ({ machineId }) => tracksReport({ _id: machineId }))
