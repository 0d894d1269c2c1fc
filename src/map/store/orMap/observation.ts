/*
 * Keeps pins and lines on a map in step with tracker records, in one of two modes chosen at
 * construction. With a polling period, a timer asks for a slice of the machines, writes the
 * answers into the trackers collection and applies them. Without one, an observer passes on
 * additions, changes and removals, while a timer applies the whole collection again. Both modes
 * meet in apply, which first decides whether a pin may be seen and then lets the line grow. The
 * times of the last records, kept by tracker, tell a new record from a repeated one and reveal
 * gaps. The work goes on until stop is called.
 */
import { currentUser, Users } from '../../../accounts/data/users.ts'
import { type Collection, t, userIsInRole } from '../../../platform/data.ts'
import { type DeviceSettings, pollingPeriod, type ViewSettings } from '../../data/deviceSettings.ts'
import {
  type CurrentTracker,
  type CurrentTrackers,
  lastOnlineInMinutes,
  type Machine,
  type MImplements,
  type TrackerRecord,
  TrackersApi,
} from '../../data/trackers.ts'
import type { LatLng } from '../../library/maps.ts'
import { isLayerOn } from '../layerSwitches.ts'
import type { MachineMap } from './machineMap.ts'
import { positionOf, type ShownTracker } from './markers.ts'
import { PlaceAveraging, Slices } from './placeAveraging.ts'
import { categoryOf, placeOf, speedOf } from './tracks.ts'

/**
 * A function is asked again at each use, so the answer may change while the observation runs.
 */
type Asked = string | null | undefined | (() => string | null | undefined)
export interface Watched {
  machines: Pick<Collection<Machine>, 'find' | 'findOne'>
  trackers: Pick<typeof CurrentTrackers, 'find' | 'findOne' | 'insert' | 'update'>
  implements: Pick<typeof MImplements, 'findOne'>
  /** Show this machine alone. */
  single?: Asked
  onPosition?: ((position: TrackerRecord) => void) | null | undefined
  settings?: DeviceSettings | null | undefined
  focused?: Asked
}

/** A longer silence ends a machine's line: nobody knows where it has been. */
const LONGEST_GAP = 90_000
/**
 * Serves twice: as the interval for applying stored records again, and as the time during which
 * unknown device addresses stay unnamed.
 */
const REFRESH = 10_000

const answerOf = (asked: Asked) => (typeof asked === 'function' ? asked() : asked) ?? null

/** Keeps pins and live lines in step with the latest records of the GPS units. */
export class Observation {
  private readonly map: MachineMap
  private readonly watched: Watched
  private readonly period: number | undefined
  private readonly places = new PlaceAveraging()
  private readonly lastTimes = new Map<string, number>()
  /**
   * Trackers whose latest applied record lay outside the view. Their line is dropped when they
   * return, as it would otherwise jump straight across the stretch that was left out.
   */
  private readonly outOfView = new Set<string>()
  private readonly slices: Slices
  private readonly timer: ReturnType<typeof setInterval>
  private readonly unobserve: () => void = () => {}
  private stopped = false
  private readonly began = Date.now()

  constructor(map: MachineMap, watched: Watched) {
    this.map = map
    this.watched = watched
    this.period = pollingPeriod(watched.settings ?? {})
    this.slices = new Slices(this.period ?? 0)
    // Makes the first poll ask for all machines at once; the flag stays set until such a question
    // has been answered.
    map.isFirstAfterMapEvent = true
    if (this.period) {
      // The period is shared out among the slices: 10000 ms gives five slices and a tick every
      // 2000 ms, while 4000 ms gives one slice and a tick every 4000 ms.
      this.timer = setInterval(() => void this.poll(), Math.round(this.period / this.slices.count))
      void this.poll()
      return
    }
    // filters that depend on time catch up without new records
    this.timer = setInterval(
      () =>
        watched.trackers
          .find({})
          .fetch()
          .forEach(record => this.apply(record)),
      REFRESH,
    )
    this.unobserve = watched.trackers.find({}).observe({
      added: record => this.add(record),
      changed: record => this.apply(record),
      removed: record => this.remove(record),
    })
  }

  stop(): void {
    // Clearing the timer does not end a request that is under way, so poll looks at this flag
    // after its wait, and apply does too.
    this.stopped = true
    clearInterval(this.timer)
    this.unobserve()
  }

  private machineOf = ({ tracker_id }: CurrentTracker) => this.watched.machines.findOne({ tracker_id })
  private get view(): ViewSettings {
    return (currentUser()?.profile?.views as { map?: ViewSettings } | undefined)?.map ?? {}
  }

  private isSilent(record: CurrentTracker): boolean {
    // A missing or unreadable setting, and also 0, falls back to 90 minutes. With "120" a record
    // of exactly 120 minutes still counts as heard from.
    const most = Number.parseInt(String(this.view.offlineMachinesInterval ?? ''), 10) || 90
    return isLayerOn('offlineMachines') && lastOnlineInMinutes(record) > most
  }

  /** Who may see his own work alone sees no machine but the one that he drives. */
  private isHidden(machine: Machine): boolean {
    // A chosen machine decides alone. The role is asked only without such a choice, and then it
    // hides whatever machine is passed in.
    const single = answerOf(this.watched.single)
    return single ? single !== machine._id : userIsInRole('activities.owner.view')
  }

  private add(record: CurrentTracker): void {
    const machine = this.machineOf(record)
    if (!machine) return this.map.removeMachineMarker(record._id)
    // A machine that was chosen as the single one gets its pin here however long it has been
    // silent.
    if (this.isHidden(machine) || (!answerOf(this.watched.single) && this.isSilent(record))) return
    this.map.renderMachineMarker(this.extend(record, machine), false)
    const position = positionOf(record)
    if (!position) return
    this.watched.onPosition?.(position)
    // Noting the time here keeps a later apply of the same record from adding its point to the
    // line twice.
    this.lastTimes.set(record.tracker_id, timeOf(record))
    this.drawWay(machine, position, speedOf(position))
  }

  private apply(record: CurrentTracker): void {
    const { map, watched } = this
    // Returns before the time is noted, so a record that is skipped while the map moves still
    // counts as new when it is applied later.
    if (map.mapMoved || this.stopped) return
    let position = positionOf(record)
    const leave = () => map.removeMachineMarker(record._id)
    const inViewOnly = watched.settings?.renderMachinesOnlyInViewPort ?? false
    // A record without a position, or a map that has no bounds yet, counts as out of view.
    if (inViewOnly && !(position && map.map.getBounds()?.contains(placeOf(position)))) {
      this.outOfView.add(record.tracker_id)
      return leave()
    }
    const machine = this.machineOf(record)
    if (!machine) return leave()
    const focus = answerOf(watched.focused) === machine._id
    const dropWay = () => {
      map.removePolyline(machine._id)
      map.removePolylineBuffer(machine._id)
    }
    if (!focus && this.isSilent(record)) {
      dropWay()
      return leave()
    }
    const time = timeOf(record)
    const before = this.lastTimes.get(record.tracker_id)
    // Records 60 s apart continue the line; at 91 s the old line and its buffer go, and drawWay
    // begins new ones. Exactly 90 s still continues.
    if (before !== undefined && time - before > LONGEST_GAP) dropWay()
    this.lastTimes.set(record.tracker_id, time)
    // The deletion tells whether the tracker had been out of view and clears that mark at once, so
    // this clean start happens once for each return.
    if (this.outOfView.delete(record.tracker_id)) {
      leave()
      dropWay()
    }
    if (this.isHidden(machine)) {
      map.removePolyline(machine._id)
      return leave()
    }
    if (!position) return leave()
    watched.onPosition?.(position)
    let shown = this.extend(record, machine)
    if (machine.type === 'place') {
      // The pin and the position handed to drawWay use the averaged place; onPosition has already
      // been given the measured one.
      position = this.places.next(machine._id, position)
      shown = { ...shown, last_position_record: position }
    }
    if (map.isMachineMarkerRendered(record._id)) map.updateMachineMarker(shown, { focus })
    else map.renderMachineMarker(shown, false, { focus })
    // a record that is looked at again has brought the machine no further
    if (before !== time) this.drawWay(machine, position, speedOf(record.last_record ?? position))
  }

  private drawWay(machine: Machine, position: TrackerRecord, speed: number): void {
    const { map, watched } = this
    const isStill = machine.type === 'place' || watched.settings?.turnOffMachinesPolyline
    if (isStill || !map.shouldLocationBeRenderedInLine(position)) return
    const byMachine = this.view.trackColorEncodingMode === 'machine'
    const color = byMachine ? machine.theme?.color : categoryOf(speed, machine.speed_categories, true)?.color
    const wanted = color ?? '#ffffff'
    const line = map.polyLines[machine._id]
    let join: LatLng | undefined
    if (line && line.get('strokeColor') !== wanted) {
      // The new line takes over the last point of the old one, so a change of colour leaves no
      // gap: after points A and B in green, point C gives a red line from B to C.
      join = line.getPath().getArray().at(-1)
      // Stashing takes the line out of polyLines but leaves it on the map. The check below
      // therefore starts a new line, and startPolyline finds no old one to remove.
      map.stashPolyline(machine._id)
    }
    if (map.isPolylineRendered(machine._id)) map.addToPolyline(machine._id, position)
    else map.startPolyline(machine._id, position, join ? [join] : null, wanted, machine.track_arrow_spacing)
    // The buffer has one colour, so it grows on through changes of the line's colour.
    if (!map.isPolylineBufferRendered(machine._id)) map.startPolylineBuffer(machine._id)
    map.addToPolylineBuffer(machine._id, position)
  }

  private remove(record: CurrentTracker): void {
    const machine = this.machineOf(record)
    const single = answerOf(this.watched.single)
    // While one machine is chosen, removals that concern others, or a record without a machine,
    // leave the map as it is.
    if (single && single !== machine?._id) return
    this.map.removeMachineMarker(record._id)
    if (machine) this.map.removePolyline(machine._id)
  }

  private extend(record: CurrentTracker, machine: Machine): ShownTracker {
    const { default_implement_id: fixed, default_implement_type: detection } = machine
    // With a fixed implement, connected addresses are searched for drivers alone and the
    // implement's name comes from the machine; with "soft" detection the addresses may name
    // implements too.
    const isFixed = !!fixed && detection !== 'soft'
    const connected = Object.entries(record.aggs ?? {}).flatMap(([mac, { connected }]) => (connected ? [mac] : []))
    const devices = connected.flatMap(mac => this.nameOfDevice(mac, isFixed) ?? [])
    const implement = isFixed ? this.watched.implements.findOne(fixed)?.name : undefined
    if (implement) devices.push(implement + t('packages.ui-map-lib.components.OrMap.hardImplements'))
    return { ...this.map.extend(record, machine), devices: devices.map(name => ({ name })) }
  }

  /** A driver's key fob, or the chip of an implement. */
  private nameOfDevice(address: string, isFixed: boolean): string | undefined {
    const mac = address.toUpperCase()
    const driver = Users.findOne({ 'profile.trackerId': mac })
    if (driver) return driver.profile?.name ?? mac
    if (isFixed) return undefined
    // people and implements may come after the machines; an address that turns into a name would only be a riddle
    const unknown = Date.now() - this.began < REFRESH ? undefined : mac
    return this.watched.implements.findOne({ tracker_id: mac })?.name ?? unknown
  }

  private async poll(): Promise<void> {
    const { machines, trackers } = this.watched
    // Read before the wait: if the view changes while a slice is being asked for, the flag
    // survives for the next poll.
    const whole = this.map.isFirstAfterMapEvent
    const { items, done } = this.slices.take(machines.find({}).fetch(), whole)
    const tracker_id = items.flatMap(machine => machine.tracker_id || [])
    if (!items.length) return
    const records = await TrackersApi.getByIds.call({ tracker_id }).catch(() => undefined)
    // After a failed call the slice is not marked as done, so the next poll asks for it again.
    if (!records || this.stopped) return
    if (whole) this.map.isFirstAfterMapEvent = false
    done()
    for (const record of records) {
      if (!trackers.update(record._id, { $set: { ...record } })) trackers.insert(record)
      this.apply(record)
    }
  }
}

/**
 * A record without a date counts as made now, so it differs from the time noted before.
 */
const timeOf = ({ last_record }: CurrentTracker): number => new Date(last_record?.local_date ?? Date.now()).getTime()
