import { Users } from '../../../accounts/data/users.ts'
import { inTurns } from '../../../platform/server.ts'
import { CurrentActiveConnections } from '../../data/bluetooth.ts'
import { BTESignal } from '../../data/bluetoothSignal.ts'
import { USUAL_THRESHOLD } from '../../data/bluetoothThresholds.ts'
import { type CurrentTracker, CurrentTrackers, onlineTimeout, type SeenChip } from '../../data/currentTrackers.ts'
import { MImplements } from '../../data/implementRecords.ts'
import { type Machine, Machines } from '../../data/machineRecords.ts'
import { notDeleted } from '../../data/ownership.ts'
import { TrackersEvents } from '../../data/trackersEvents.ts'
import type { Report } from './receive.ts'

/** Chips report every few seconds; one that is missed a few times is still there. */
export const PATIENCE = 2 * 60_000

type Event = 'connected' | 'disconnected' | 'rendezvous'

/** Whose chip it is: an implement's or a driver's of the machine's farm. */
export function bearer(mac: string, { company_id }: Pick<CurrentTracker, 'company_id'>) {
  if (!company_id) return {}
  const implement = MImplements.findOne({ tracker_id: mac, company_id, ...notDeleted })
  const driver = implement
    ? undefined
    : Users.findOne({ 'profile.trackerId': { $in: [mac, mac.toLowerCase()] }, companyId: company_id, deleted: null })
  return { ...(implement && { implement_id: implement._id }), ...(driver && { holder_id: driver._id }) }
}

function threshold(mac: string, machine: Machine | undefined): number {
  const { user_thresholds = {}, implement_thresholds = {} } = machine?.bte ?? {}
  // people type the address of a fob in small letters or in capitals
  return implement_thresholds[mac] ?? user_thresholds[mac] ?? user_thresholds[mac.toLowerCase()] ?? USUAL_THRESHOLD
}

/** The chips that a unit knows after it has listened; each that came or went is written down. */
export function hearChips(
  tracker: CurrentTracker,
  heard: NonNullable<Report['chips']>,
  now: Date,
): Record<string, SeenChip> {
  const machine = Machines.findOne(tracker.machine_id)
  const chips: Record<string, SeenChip> = {}
  const tell = (event: Event, mac: string, date = now) => note(event, mac, tracker, machine, date)
  const isLost = ({ last_sig }: SeenChip) => !last_sig || now.getTime() - new Date(last_sig).getTime() > PATIENCE

  const remembered = Object.entries(tracker.aggs ?? {})
  const near = new Map(remembered.filter(([, chip]) => !isLost(chip)))
  for (const [mac, { connected, last_sig }] of remembered)
    if (connected && !near.has(mac)) tell('disconnected', mac, last_sig && new Date(last_sig))

  for (const { mac: address, signal } of heard) {
    const mac = address.toUpperCase()
    const known = near.get(mac)
    const connected = BTESignal.isSignalOK(signal, threshold(mac, machine))
    chips[mac] = {
      connected,
      sig: signal,
      min_sig: Math.max(signal, known?.min_sig ?? signal),
      last_sig: now,
      ...(connected && { connected_date: (known?.connected && known.connected_date) || now }),
    }
    if (connected && !known?.connected) tell('connected', mac)
    if (!connected && known?.connected) tell('disconnected', mac)
    if (!connected && !known) tell('rendezvous', mac)
  }
  // one that was only missed this time is still there
  for (const [mac, known] of near) chips[mac] ??= known
  return chips
}

type Hearing = Pick<CurrentTracker, 'tracker_id' | 'user_id' | 'company_id'>

function note(
  event: Event,
  mac: string,
  tracker: Hearing,
  machine: { _id?: string | undefined } | undefined,
  date: Date,
) {
  const { tracker_id, user_id, company_id } = tracker
  const seen = { tracker_id, user_id, company_id, device_mac: mac, machine_id: machine?._id }
  TrackersEvents.insert({ ...seen, ...bearer(mac, tracker), date, event })
  CurrentActiveConnections.remove({ tracker_id, device_mac: mac })
  if (event === 'connected') CurrentActiveConnections.insert({ ...seen, connected: date })
}

/** Whoever was with the machine that a unit has left is not with the next one; `machineId` is where it still is. */
export function leaveChips(unit: string, machineId: string | undefined, now: Date): void {
  const left = { tracker_id: unit, machine_id: { $ne: machineId ?? null } }
  for (const connection of CurrentActiveConnections.find(left).fetch())
    note('disconnected', connection.device_mac, connection, { _id: connection.machine_id }, now)
}

/** A unit that is switched off takes its chips along without a word. */
export async function dropSilent(now = new Date()): Promise<void> {
  const silent = new Date(now.getTime() - onlineTimeout())
  for await (const unit of inTurns(CurrentActiveConnections.distinct('tracker_id'))) {
    const tracker = CurrentTrackers.findOne({ tracker_id: unit })
    const heard = tracker?.last_record?.local_date
    if (tracker && heard && new Date(heard) > silent) continue
    if (tracker) CurrentTrackers.update(tracker._id, { $set: { aggs: hearChips(tracker, [], now) } })
    else CurrentActiveConnections.remove({ tracker_id: unit })
  }
}
