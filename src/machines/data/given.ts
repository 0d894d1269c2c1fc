// Nothing in this program calls what stands here: callers outside it do, by these names, and load this file for them. So
// neither the names nor what they are given and answer may change.
import { findUser, idTime, securityQueryWrapper, type Selector } from '../../platform/data.ts'
import { CurrentTrackers as theCurrentTrackers, since } from './currentTrackers.ts'
import { MImplements as theMImplements } from './implementRecords.ts'
import { ScoutStatus as theScoutStatus } from './loggerRecords.ts'
import { machineName, Machines as theMachines } from './machineRecords.ts'
import { notDeleted } from './ownership.ts'
import { ScoutModes as theScoutModes } from './tables/scoutModes.ts'
import { TrackerDevices as theTrackerDevices } from './trackerDevices.ts'
import { holders, TrackersAssignments as theTrackersAssignments } from './trackersAssignments.ts'
import { TrackersEvents as theTrackersEvents } from './trackersEvents.ts'

/**
 * Object.assign writes the methods onto the shared collection object and returns that same object,
 * so they are also there for whoever imports the collection from its own file, once this file has
 * run.
 */
export const CurrentTrackers = Object.assign(theCurrentTrackers, {
  onlineTrackersCount() {
    return theCurrentTrackers.find({ 'last_record.local_date': { $gte: since() } }).count()
  },
  offlineTrackersCount() {
    // A tracker without a last record has no date to compare, so it counts neither here nor as
    // online; neverActiveTrackersCount finds it. The limit itself belongs to online ($gte), what
    // lies before it to offline ($lt).
    return theCurrentTrackers.find({ 'last_record.local_date': { $lt: since() } }).count()
  },
  neverActiveTrackersCount() {
    return theCurrentTrackers.find({ last_record: null }).count()
  },
})

export const MImplements = Object.assign(theMImplements, {
  getWidthOptions() {
    return theMImplements.find(notDeleted).map(({ _id, name, width }) => ({ label: name, value: _id, width }))
  },
})

export const ScoutStatus = Object.assign(theScoutStatus, {
  getDateFromId: idTime,
  /** Milliseconds that it lags behind; 0 when it has never run. */
  getCurrentDelay(): number {
    const last = theScoutStatus.findOne({ name: 'lastId' })?.value
    // With an id made at 12:00:00 and the clock at 12:00:05 this gives 5000.
    return last ? Date.now() - idTime(last).getTime() : 0
  },
})

/** The identifiers by which a fuel station may know a machine. */
interface FuelStationRecord {
  uk_device?: string | undefined
  device_number_plate?: string | undefined
  device_evidence_number?: string | undefined
}

export const Machines = Object.assign(theMachines, {
  getMachineName: (id: string | number | undefined): string => machineName(id),

  /** The machine that a fuel station's transaction belongs to. */
  getRefuelingMachine({ company_id, refueling }: { company_id: string; refueling: FuelStationRecord }) {
    const { uk_device, device_number_plate, device_evidence_number } = refueling
    // Missing and empty identifiers are dropped, as an empty value among the keys could match
    // machines without a pairing key. With none left, $in gets an empty list and no machine is
    // found.
    const keys = [uk_device, device_number_plate, device_evidence_number].filter(Boolean)
    return theMachines.findOne({ company_id, ...notDeleted, refueling_machine_pairing_key: { $in: keys } })
  },
})

export const ScoutModes = Object.assign(theScoutModes, {
  isModeField: (value: unknown): boolean => value === theScoutModes.MODE_FIELD,
})

export const TrackerDevices = Object.assign(theTrackerDevices, {
  getStaticDevicesByUserId(userId: string) {
    return theTrackerDevices.find(securityQueryWrapper({ type: 'place' }, userId))
  },
})

export const TrackersAssignments = Object.assign(theTrackersAssignments, {
  isTrackerAssigned(userId: string, tracker_id: string, from: Date, to: Date): boolean {
    const companyId = findUser(userId)?.companyId
    // The company's condition is left out for a user without a company, so that nothing is matched
    // on an undefined id.
    const theirs = [{ owner_id: userId }, { user_id: userId }, ...(companyId ? [{ company_id: companyId }] : [])]
    const [first, last] = from <= to ? [from, to] : [to, from]
    // One assignment has to span the whole time: with one for 1–10 May and another for 11–20 May,
    // asking for 5–15 May gives false.
    const whole = { from: { $lte: first }, $or: [{ to: null }, { to: { $gte: last } }] }
    // Both parts have an $or of their own; spread into one object, the second would replace the
    // first.
    return !!theTrackersAssignments.findOne({ $and: [{ tracker_id, $or: theirs }, whole] })
  },
  /** The times in which the caller held the unit, as conditions on a date; any of them will do. */
  createAssignedQuery(dateField: string, tracker_id: string): Selector[] {
    // An open assignment gives $gte alone, since spreading a missing end adds nothing. Without
    // assignments the list is empty, which MongoDB's $or does not accept, so the caller has to
    // handle that case first.
    return theTrackersAssignments
      .find({ tracker_id, owner_id: { $in: holders() } }, { sort: { from: 1 } })
      .map(({ from, to }) => ({
        [dateField]: { $gte: from, ...(to && { $lte: to }) },
      }))
  },
})

/**
 * Both ends count. The dates aren't swapped as in isTrackerAssigned, so a start later than the end
 * finds nothing.
 */
const within = (from: Date, to: Date) => ({ date: { $gte: from, $lte: to } })

export const TrackersEvents = Object.assign(theTrackersEvents, {
  findByUserIdFromAndTo(userId: string, from: Date, to: Date) {
    return theTrackersEvents.find(securityQueryWrapper(within(from, to), userId), { sort: { date: 1 } })
  },
  findByTrackerIdsAndUserIdAndFromAndTo(trackerIds: readonly string[], userId: string, from: Date, to: Date) {
    // The null in archived also matches events that lack the field. The user is compared directly
    // here, without securityQueryWrapper.
    const theirs = {
      tracker_id: { $in: [...trackerIds] },
      user_id: userId,
      archived: { $in: [null, false] },
      ...within(from, to),
    }
    return theTrackersEvents.find(theirs, { sort: { date: 1, event: 1 } })
  },
})
