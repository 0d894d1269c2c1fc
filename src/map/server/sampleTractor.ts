/*
 * Adds a tractor to the sample farm and lets it drive. The sample creates the machine and its
 * tracker; at the start of a server with the sample farm, drive() finds that tracker by UNIT and
 * lays parallel passes over the largest part of the farm's fields. A timer then writes a new
 * position, computed from the clock alone, so no progress has to be stored.
 */
import type { Position } from 'geojson'
import { hectares, partsOf } from '../../core/data/geometry/index.ts'
import { Fields } from '../../fields/data/fields.ts'
import { companyIdByUser } from '../../platform/data.ts'
import { atStart, sample, samplePerson, settings } from '../../platform/server.ts'
import { CurrentTrackers, Machines, type TrackerRecord } from '../data/trackers.ts'

const UNIT = 'UKAZKA-1'
/** Metres between two passes, and metres a second. */
const WIDTH = 18
const SPEED = 3.2
const EVERY = 4000
/**
 * This is a metre in degrees of latitude; metres() corrects for the shorter degrees of longitude.
 */
const METRE = 1 / 111_230

/** The sample farm has one tractor, which works on its largest field all day. */
sample('tractor', ['fields'], () => {
  const user_id = samplePerson('farmer')
  const company_id = companyIdByUser(user_id)
  const owner = { user_id, ...(company_id && { company_id }) }
  const speed_categories = [
    { speed: 0, color: '#2e7d32' },
    { speed: 15, color: '#ef6c00' },
  ]
  const created = new Date()
  Machines.insert({
    ...owner,
    created,
    name: 'Zetor Forterra 135',
    type: 'tractor',
    tracker_id: UNIT,
    speed_categories,
  })
  CurrentTrackers.insert({ ...owner, tracker_id: UNIT })
})

/** Up and down the field, and back again. */
export function passesOver(ring: readonly Position[], width = WIDTH): Position[] {
  const lats = ring.map(([, lat = 0]) => lat)
  const [south, north] = [Math.min(...lats), Math.max(...lats)]
  const way: Position[] = []
  for (let lat = south + width * METRE; lat < north - width * METRE; lat += width * METRE) {
    const crossed = ring
      .slice(1)
      .flatMap(([lng = 0, to = 0], i) => {
        const [fromLng = 0, from = 0] = ring[i]!
        // Only an edge with its ends on different sides of lat is crossed, so level edges drop out
        // and the divisor is never zero. Half way up an edge from 15.0 to 15.2 the crossing is at
        // 15.1.
        return from > lat === to > lat ? [] : [fromLng + ((lat - from) / (to - from)) * (lng - fromLng)]
      })
      .sort((one, other) => one - other)
    const [west, east] = crossed
    if (west === undefined || east === undefined) continue
    const ends = [west, east].map(lng => [lng, lat])
    // Each pass adds two points, so half the length counts the passes so far, and every second one
    // is turned round.
    way.push(...((way.length / 2) % 2 ? ends.reverse() : ends))
  }
  // The way back omits the last point, which would otherwise stand twice, and ends at the start,
  // so beginning anew makes no jump.
  return [...way, ...way.slice(0, -1).reverse()]
}

const metres = ([lng = 0, lat = 0]: Position, [toLng = 0, toLat = 0]: Position) =>
  Math.hypot((toLng - lng) * Math.cos((lat * Math.PI) / 180), toLat - lat) / METRE

/** Where a way leads to after so many metres; it begins anew at its end. */
export function placeAfter(way: readonly Position[], distance: number): Position {
  const steps = way.slice(1).map((to, i) => metres(way[i]!, to))
  let rest = distance % steps.reduce((sum, step) => sum + step, 0)
  // The search takes each finished step off rest. With steps of 100 and 50 metres and a distance
  // of 120, it stops at the second with 20 left, a share of 0.4.
  const at = steps.findIndex(step => (rest < step ? true : ((rest -= step), false)))
  const [from = [0, 0], to = from] = [way[at], way[at + 1]]
  const share = rest / (steps[at] || 1)
  return from.map((value, axis) => value + ((to[axis] ?? value) - value) * share)
}

function drive(): void {
  const tracker = CurrentTrackers.findOne({ tracker_id: UNIT })
  if (!tracker?.company_id) return
  const fields = Fields.find({ company_id: tracker.company_id, archived: null, valid_to: null }).frozen()
  const parts = fields.flatMap(({ polygon }) => partsOf(polygon))
  const largest = parts.sort((one, other) => hectares(other) - hectares(one))[0]
  const way = passesOver(largest?.coordinates[0] ?? [])
  // An empty way has no length, and placeAfter would divide by zero.
  if (way.length < 2) return
  const timer = setInterval(() => {
    const now = Date.now()
    const [lng = 0, lat = 0] = placeAfter(way, (now / 1000) * SPEED)
    // 3.2 m/s are 11.52 km/h; the sine lets the shown speed sway between 10.5 and 12.5.
    const speed = Math.round((SPEED * 3.6 + Math.sin(now / 20_000)) * 10) / 10
    const record: TrackerRecord = { lat, lng, speed, local_date: new Date(now), gps: { status: 1, sat_count: 11 } }
    CurrentTrackers.update(tracker._id, { $set: { last_record: record, last_position_record: record } })
  }, EVERY)
  // The timer alone must not keep the process running.
  timer.unref()
}

if (settings.sampleFarm) atStart(drive)
