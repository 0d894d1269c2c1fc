/*
 * Checks which machines an observation shows and when it breaks their line. A fake collection
 * hands its callbacks to the test, which then plays the records in by hand, while a fake map notes
 * pins and lines instead of drawing. Roles are shared between the tests and emptied before each
 * one.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { CurrentTracker, Machine } from '../../data/trackers.ts'
import type { MachineMap } from './machineMap.ts'
import { Observation } from './observation.ts'

/**
 * Vitest lifts the mocks above the imports, so what they read has to be hoisted as well.
 */
const user = vi.hoisted(() => ({ roles: [] as string[], layers: ['offlineMachines'] }))
vi.mock('../../../accounts/data/users.ts', () => ({
  currentUser: () => undefined,
  Users: { findOne: () => undefined },
}))
vi.mock('../../../platform/browser.ts', () => ({}))
vi.mock('../layerSwitches.ts', () => ({ isLayerOn: (layer: string) => user.layers.includes(layer) }))
// Only the role check is replaced; the rest of the module stays real.
vi.mock('../../../platform/data.ts', async original => ({
  ...(await original<object>()),
  userIsInRole: (role: string) => user.roles.includes(role),
}))

const MINUTE = 60_000
const tractor = { _id: 'tractor', name: 'Zetor', tracker_id: 'unit' } as Machine

/** A map that remembers what it was told to show. */
function drawnMap() {
  const pins = new Set<string>()
  // Each number counts the places of one line, and a 0 marks that the line was removed. So [1, 0,
  // 1] reads: a line of one place, its removal, and a new line of one place.
  const lines: number[] = []
  const map = {
    polyLines: {},
    extend: (record: CurrentTracker) => record,
    isMachineMarkerRendered: (id: string) => pins.has(id),
    renderMachineMarker: ({ _id }: CurrentTracker) => pins.add(_id),
    updateMachineMarker: () => undefined,
    removeMachineMarker: (id: string) => pins.delete(id),
    shouldLocationBeRenderedInLine: () => true,
    isPolylineRendered: () => lines.length > 0 && lines.at(-1) !== 0,
    startPolyline: () => lines.push(1),
    addToPolyline: () => lines[lines.length - 1]!++,
    removePolyline: () => lines.push(0),
    isPolylineBufferRendered: () => true,
    addToPolylineBuffer: () => undefined,
    removePolylineBuffer: () => undefined,
  }
  return { map: map as unknown as MachineMap, pins, lines }
}

let show: { added: (record: CurrentTracker) => void; changed: (record: CurrentTracker) => void }
function watch(given: { single?: string; focused?: string } = {}) {
  const drawn = drawnMap()
  const trackers = {
    // Starts with no records and keeps the watcher, so that a test decides when something is added
    // or changed.
    find: () => ({ fetch: () => [], observe: (watcher: typeof show) => ((show = watcher), () => {}) }),
  }
  const machines = { findOne: () => tractor }
  const observation = new Observation(drawn.map, { machines, trackers, implements: {}, ...given } as never)
  observation.stop()
  Object.assign(observation, { stopped: false }) // its clock is off, it listens on
  return drawn
}
const heard = (ago: number, from = Date.now()) => {
  const last_record = { lat: 49.6, lng: 15.6, speed: 8, local_date: new Date(from - ago) }
  return { _id: 'record', tracker_id: 'unit', last_record } as CurrentTracker
}
beforeEach(() => (user.roles = []))

test.each([
  [90_000, [2]],
  [90_001, [1, 0, 1]],
])('a line goes on after a silence of %d ms as %j', (silence, lines) => {
  const drawn = watch()
  // One shared moment for both records makes the silence exact; two readings of the clock could
  // turn 90,000 ms into 90,001 and break the line.
  const now = Date.now()
  show.added(heard(silence, now))
  show.changed(heard(0, now))
  expect(drawn.lines).toEqual(lines)
})

test.each([
  ['heard 90 minutes ago is shown', 90, {}, 1],
  ['silent for 91 minutes is hidden', 91, {}, 0],
  ['that is followed stays', 91, { focused: 'tractor' }, 1],
  ['beside the one that is looked at is hidden', 0, { single: 'other' }, 0],
])('a machine %s', (_, minutes, given, pins) => {
  const drawn = watch(given)
  // Nothing was added before, so a change alone must be enough to bring up a pin.
  show.changed(heard(minutes * MINUTE))
  expect(drawn.pins.size).toBe(pins)
})

test('who may see his own work alone sees no machine but his own', () => {
  user.roles = ['activities.owner.view']
  // No current user is known here, so with this role the tractor appears only where it is asked
  // for as the single one.
  const pins = [{}, { single: 'tractor' }].map(given => {
    const drawn = watch(given)
    show.added(heard(0))
    return drawn.pins.size
  })
  expect(pins).toEqual([0, 1])
})
