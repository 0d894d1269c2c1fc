// Phones on machines, apart from the server's process: each reports its place every second, as an app writes it. One more
// has kept a day without a signal, and sends each place once the last one is answered.
import { Agent, get } from 'node:http'
import { parentPort, workerData } from 'node:worker_threads'
import { placeAt, type Way } from '../../src/machines/server/simulator/ways.ts'

const { port, key, units, ways } = workerData as { port: number; key: string; units: string[]; ways: Way[] }
// an answer comes once the place is stored, so about as many are on their way as there are phones
const agent = new Agent({ keepAlive: true, maxSockets: 2 * units.length })

let timer: NodeJS.Timeout | undefined
let counts = { taken: 0, refused: 0, late: 0 }
let tick = 0

function send(unit: string, time: number, [lng = 0, lat = 0]: readonly number[], answered: (isTaken: boolean) => void) {
  const path = `/api/positions?key=${key}&id=${unit}&timestamp=${time}&lat=${lat}&lon=${lng}&speed=4.86&bearing=80&accuracy=4&batt=81`
  get({ port, path, agent }, answer => {
    answer.resume().on('end', () => answered(answer.statusCode === 200))
  }).on('error', () => answered(false))
}

function report(): void {
  const time = Date.now()
  tick++
  for (let i = tick % 10; i < units.length; i += 10) {
    const way = ways[i % ways.length]!
    const place = placeAt(way, (i * 40 + tick * 0.3) % way.length)
    send(units[i]!, time, place, isTaken => counts[isTaken ? 'taken' : 'refused']++)
  }
}

let kept = Date.now() - 20 * 3_600_000
function sendKept(): void {
  kept += 10_000
  send('phone', kept, placeAt(ways[0]!, kept % ways[0]!.length), isTaken => {
    if (isTaken) counts.late++
    if (timer) sendKept()
  })
}

parentPort!.on('message', (isOn: boolean) => {
  clearInterval(timer)
  timer = undefined
  if (isOn) {
    counts = { taken: 0, refused: 0, late: 0 }
    timer = setInterval(report, 100)
    sendKept()
  } else parentPort!.postMessage(counts)
})
