/*
 * Checks which Bluetooth chips are listed as connected, under what name and in what order, and
 * when a signal is strong enough for a threshold. The collections are replaced by spies that each
 * know one address.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { Users } from '../../../accounts/data/users.ts'
import { IdDevices } from '../../data/bluetooth.ts'
import { BTESignal } from '../../data/bluetoothSignal.ts'
import { MImplements } from '../../data/implements.ts'
import { connectedChips, signalOf } from './chips.ts'

const [fob, plough, unknown] = ['E0:5A:9F:00:00:01', 'C4:7C:8D:00:00:02', 'AA:AA:AA:AA:AA:AA']
beforeEach(() => {
  // Finds something only when asked by this field with exactly this value. The addresses are in
  // capitals, so a key in small letters has to be converted before the lookup.
  const known = (field: string, value: string, found: object) => (asked: unknown) =>
    (asked as Record<string, unknown>)[field] === value ? (found as never) : undefined
  vi.spyOn(IdDevices, 'findOne').mockImplementation(known('mac', fob, { type: 'user' }))
  vi.spyOn(Users, 'findOne').mockImplementation(known('profile.trackerId', fob, { profile: { name: 'Eva' } }))
  vi.spyOn(MImplements, 'findOne').mockImplementation(known('tracker_id', plough, { name: 'Pluh' }))
})

test('the driver stands first and is known by an address in small letters; a chip that has gone is left out', () => {
  // The driver's chip is put last here, so its first place in the result can't come from the order
  // of the keys.
  const aggs = {
    [plough]: { connected: true, sig: 50 },
    [unknown.toLowerCase()]: { connected: true },
    'BB:BB:BB:BB:BB:BB': { connected: false },
    [fob.toLowerCase()]: { connected: true, sig: 40 },
  }
  expect(connectedChips(aggs).map(({ name }) => name)).toEqual(['Eva', 'Pluh', unknown])
  expect([signalOf(aggs, fob), signalOf(aggs, unknown)]).toEqual([40, undefined])
})

// The same signal of 51 counts at a threshold of 5 but not at 4: a higher threshold lets more
// signals count.
test.each([
  [51, 5, true],
  [51, 4, false],
  [30, 1, true], // louder than can be told apart
  [30, 0, false], // switched off
  [120, 20, true],
  [40, undefined, false],
])('a signal of %s at a threshold of %s counts: %s', (signal, threshold, counts) => {
  expect(BTESignal.isSignalOK(signal, threshold)).toBe(counts)
})
