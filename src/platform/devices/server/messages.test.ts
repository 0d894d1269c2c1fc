import { expect, test } from 'vitest'
import { readMessages } from './messages.ts'

const values = Object.fromEntries(Array.from({ length: 5000 }, (_, i) => [`k${i}`, 0]))

test.each([
  ['many values', { id: 'phone', ...values }],
  ['many values and a name', { device_id: 'phone', ...values }],
  ['a long text', { id: 'phone', note: 'x'.repeat(50_000) }],
  ['a long name', { device_id: 'x'.repeat(50_000) }],
])('what stands beside a list of places is not worked on with each of them: %s', (_, told) => {
  const body = JSON.stringify({ ...told, location: Array.from({ length: 100 }, () => 0) })
  expect(JSON.stringify(readMessages(Buffer.from(body))).length).toBeLessThan(2 * body.length)
})
