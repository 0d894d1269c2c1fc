// A live list of the 50 newest works, at every write: on a farm with 200,000 of them, and on one with 200. And how long
// a colleague's calls take while all of the large farm's works are on their way to somebody.
import { setTimeout as pause } from 'node:timers/promises'
import { collection, method, publication, record, text, whole } from '../src/platform/data.ts'
import { publish, transact } from '../src/platform/server.ts'
import { testServer } from '../src/platform/testing.ts'

const Works = collection(
  'Bench.Works',
  record({ _id: text().optional(), company_id: text(), user_id: text().optional(), day: whole(), note: text() }),
  { indexes: ['company_id,day', 'user_id,day'] },
)
const NEWEST = publication('Bench_Newest', { may: 'signedIn' })
const ALL = publication('Bench_All', { may: 'signedIn' })
publish(NEWEST, () => Works.find({}, { sort: { day: -1 }, limit: 50 }))
publish(ALL, () => Works.find())
const add = (company_id: string, day: number) => Works.insert({ company_id, day, note: 'x'.repeat(300) })
method('Bench_Nothing', { args: [], may: 'signedIn', run: () => {} })

const median = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1]!
const server = await testServer()
const farms = { small: 200, large: 200_000 }

async function perWrite(farm: keyof typeof farms): Promise<number> {
  for (let begun = 0; begun < farms[farm]; begun += 10_000) {
    transact(() => {
      for (let i = begun; i < Math.min(begun + 10_000, farms[farm]); i++) add(farm, i)
    })
    await pause()
  }
  const viewer = await server.person(`${farm}@bench.cz`, { companyId: farm, roles: {} })
  await viewer.follow(NEWEST.name)
  const times: number[] = []
  for (let i = 0; i < 200; i++) {
    const begun = performance.now()
    const id = add(farm, farms[farm] + i)
    await viewer.until(() => viewer.documents.get(Works.name)!.has(id))
    times.push(performance.now() - begun)
  }
  return median(times)
}

const [small, large] = [await perWrite('small'), await perWrite('large')]
const ratio = large / small
console.log(
  `a write reaches the list after ${small.toFixed(2)} ms on a small farm, ${large.toFixed(2)} ms on a large one`,
)
console.log(`ratio ${ratio.toFixed(1)} (at most 3)`)

const farm = { companyId: 'large', roles: {} }
const [reader, colleague] = [await server.person('reader@bench.cz', farm), await server.person('other@bench.cz', farm)]
// only what the server does counts, and both ends are one process here
reader.socket.removeAllListeners('message')
let under = true
reader.socket.on('message', data => {
  if ((data as Buffer).subarray(0, 20).includes('ready')) under = false
})
void reader.follow(ALL.name)
const waits: number[] = []
while (under) {
  const begun = performance.now()
  await colleague.call('Bench_Nothing')
  waits.push(performance.now() - begun)
}
const longest = Math.max(...waits)
console.log(
  `${waits.length} calls of a colleague meanwhile: ${median(waits).toFixed(1)} ms, at most ${longest.toFixed()} ms`,
)
process.exit(ratio > 3 ? 1 : 0)
