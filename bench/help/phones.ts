// Phones on machines, apart from the server's process: each reports its place every second, as an app writes it.
import { Agent, get } from 'node:http'
import { parentPort, workerData } from 'node:worker_threads'
import { placeAt, type Way } from '../../src/machines/server/simulator/ways.ts'

const { port, key, units, ways } = workerData as { port: number; key: string; units: string[]; ways: Way[] }
// an answer comes once the place is stored, so about as many are on their way as there are phones
const agent = new Agent({ keepAlive: true, maxSockets: 2 * units.length })

let timer: NodeJS.Timeout | undefined
let counts = { taken: 0, refused: 0 }
let tick = 0

function report(): void {
  const time = Date.now()
  tick++
  for (let i = tick % 10; i < units.length; i += 10) {
    const way = ways[i % ways.length]!
    const [lng = 0, lat = 0] = placeAt(way, (i * 40 + tick * 0.3) % way.length)
    const path = `/api/positions?key=${key}&id=${units[i]}&timestamp=${time}&lat=${lat}&lon=${lng}&speed=4.86&bearing=80&accuracy=4&batt=81`
    get({ port, path, agent }, answer => {
      counts[answer.statusCode === 200 ? 'taken' : 'refused']++
      answer.resume()
    }).on('error', () => counts.refused++)
  }
}

parentPort!.on('message', (isOn: boolean) => {
  clearInterval(timer)
  if (isOn) {
    counts = { taken: 0, refused: 0 }
    timer = setInterval(report, 100)
  } else parentPort!.postMessage(counts)
})
