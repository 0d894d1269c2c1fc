// Runs in a thread of its own: to read the longest register takes a second by itself.
import { readFileSync } from 'node:fs'
import { parentPort, workerData } from 'node:worker_threads'

/** Signs of JSON that the server takes in within some milliseconds. */
const PORTION = 100_000

const rows = JSON.parse(readFileSync(workerData as string, 'utf8')) as unknown
if (!Array.isArray(rows)) throw new Error('A register file holds a list of records')
let next = 0

parentPort?.on('message', () => {
  const from = next
  for (let length = 0; next < rows.length && length < PORTION; next++) length += JSON.stringify(rows[next]).length
  parentPort?.postMessage(next > from ? rows.slice(from, next) : undefined)
})
