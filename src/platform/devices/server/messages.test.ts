/*
 * Checks how `readMessages` parts a phone's list of places into messages without copying what
 * stands beside it, and that a station's list stays whole.
 */
import { expect, test } from 'vitest'
import { readMessages } from './messages.ts'

const values = Object.fromEntries(Array.from({ length: 5000 }, (_, i) => [`k${i}`, 0]))

test.each([
  ['many values', { id: 'phone', ...values }],
  ['many values and a name', { device_id: 'phone', ...values }],
  ['a long text', { id: 'phone', note: 'x'.repeat(50_000) }],
  ['a long name', { device_id: 'x'.repeat(50_000) }],
])('what stands beside a list of places is not worked on with each of them: %s', (_, told) => {
  const body = JSON.stringify({ ...told, location: Array.from({ length: 100 }, () => ({})) })
  // Copied to each of 100 places, 50,000 signs would make some five million; a name that long
  // leaves a single empty message instead.
  expect(JSON.stringify(readMessages(Buffer.from(body))).length).toBeLessThan(2 * body.length)
})

test('the place of a station is no list of places', () => {
  const told = { device_id: 'meteo', station: 'meteo', channels: [{ channel: 'temp1', value: -4 }] }
  const bodies = [[49.7, 15.2], [], [{ lat: 49.7, lon: 15.2 }]].map(location => ({ ...told, location }))
  expect(bodies.map(body => readMessages(Buffer.from(JSON.stringify(body))))).toEqual(bodies.map(body => [body]))
})
