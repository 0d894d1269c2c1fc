/*
 * Checks that reading many short tables leaves room for other work.
 */
import { expect, test } from 'vitest'
import { fileRows } from './fileRows.ts'

test('however many short tables come at once, others are answered between them', async () => {
  const table = Buffer.from('Číslo;Název\n1;Žito\n')
  let read = 0
  const all = Promise.all(Array.from({ length: 30 }, () => fileRows(table).then(() => read++)))
  // After one round of the event loop most tables must still be waiting.
  await new Promise(setImmediate)
  expect(read).toBeLessThan(10)
  await all
  expect(read).toBe(30)
})
