// How long another farm waits for the smallest answer while one shares out diesel among very much work, or very many fillings.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { Companies } from '../src/accounts/data/companies.ts'
import { Activities } from '../src/activities/data/activities.ts'
import { loadAreas } from '../src/app/server/areas.ts'
import { Machines } from '../src/machines/data/machines.ts'
import { asUser, settings, startJobs, transact } from '../src/platform/server.ts'
import { testServer } from '../src/platform/testing.ts'
import { Refueling } from '../src/refueling/data/refueling.ts'
import { takeDelivery } from '../src/refueling/server/importing.ts'

/** Milliseconds. */
const MOST = 250
const [WORKS, FILLINGS] = [9900, 40_000]

const folder = mkdtempSync(join(tmpdir(), 'bench-'))
settings.sampleFarm = false
await loadAreas()
const server = await testServer(folder)
const farmer = await server.person('jana@farma.cz')
const { token } = await server.person('karel@statek.cz')
const { companyId } = await farmer.call<{ companyId: string }>('Orvana_User_Me')
/**
 * A thread has an event loop of its own, so the neighbour can go on measuring while work in this
 * one holds everything up.
 */
const neighbour = new Worker(new URL('help/waiting.ts', import.meta.url), { workerData: { port: server.port, token } })
/**
 * Takes just the next message, whatever it is, so questions must be asked one after another. The
 * first message is awaited below before anything else starts.
 */
const told = () => new Promise<number>(resolve => neighbour.once('message', resolve))
await told()
const longest = () => {
  neighbour.postMessage('how long?')
  return told()
}
const pause = (time: number) => new Promise(resolve => setTimeout(resolve, time))

const at = (hours: number) => new Date(Date.UTC(2020, 0, 1) + hours * 3_600_000)
/**
 * The key is what ties fillings to a machine: it equals their uk_device. Gives the id of the new
 * machine.
 */
const machine = (key: string) =>
  asUser(farmer.userId, () => Machines.insert({ name: 'Zetor', type: 'tractor', refueling_machine_pairing_key: key }))
/**
 * The id is made of device and hour, so a second filling for the same hour carries the same id.
 * That is how a delivery corrects an earlier one below.
 */
const filling = (uk_device: string, hours: number, trans_quantity = 100) => ({
  filling: {
    id_trans: `${uk_device} ${hours}`,
    uk_device,
    trans_date: at(hours),
    trans_quantity,
    product_name: 'Nafta',
    trans_price_unit_tax: 36,
    trans_price_total_tax: 36 * trans_quantity,
  },
})
const fill = (...fillings: ReturnType<typeof filling>[]) =>
  takeDelivery(Companies.findOne(companyId)!, 'myocto', fillings)

/** Hours at which the machine ends a work. */
async function work(machine_id: string, hours: readonly number[]): Promise<void> {
  // Bundles of 500, each in one transaction, with a turn of the event loop between them so that
  // others get a word in: 9,900 works make 20 bundles, the last of 400.
  for (let i = 0; i < hours.length; i += 500) {
    asUser(farmer.userId, () =>
      transact(() => {
        for (const ends of hours.slice(i, i + 500)) {
          const times = { from_date: at(ends - 1), to_date: at(ends), closed: at(ends) }
          const land_areas = [{ land_area_id: 'f1', covered_area: 2 }]
          Activities.insert({ activity_type: 'tilling', done: true, machine_id, land_areas, ...times })
        }
      }),
    )
    await pause(0)
  }
}

let slowest = 0
/** `isDone` once what goes on after the answer has come to its end. */
async function measure(what: string, change: () => unknown, isDone = () => true): Promise<void> {
  // This answer is dropped; only the one after the change counts.
  await longest()
  const begun = performance.now()
  await change()
  // Looks every 100 ms, so the time told can be that much too long. The wait of the neighbour is
  // not affected.
  while (!isDone()) await pause(100)
  const took = performance.now() - begun
  await pause(300)
  const wait = await longest()
  slowest = Math.max(slowest, wait)
  console.log(`${what}: done in ${took.toFixed()} ms, another farm waits ${wait.toFixed()} ms`)
}

/**
 * The hours matter: a filling at 0, works that end at 1 to 9900, then a filling at 9901, with all
 * the works between the two. The one at 4950 then cuts them in half.
 */
const busy = machine('busy')
await fill(filling('busy', 0))
await work(
  busy,
  Array.from({ length: WORKS }, (_, i) => i + 1),
)
await measure(`a filling after ${WORKS} works`, () => fill(filling('busy', WORKS + 1)))
await measure('its litres are put right', () => fill(filling('busy', WORKS + 1, 200)))
await measure('a filling amid them', () => fill(filling('busy', WORKS / 2)))

const often = machine('often')
// One filling an hour, delivered by the thousand. The works end at half past every tenth hour, so
// the one from 9.5 to 10.5 has the filling of hour 10 in its midst.
for (let i = 0; i < FILLINGS; i += 1000) await fill(...Array.from({ length: 1000 }, (_, j) => filling('often', i + j)))
await work(
  often,
  Array.from({ length: FILLINGS / 10 }, (_, i) => i * 10 + 0.5),
)
// Has to come before the two measures below: they wait for a change that reaches the fillings only
// after the update has returned.
startJobs()
const last = () => Refueling.findOne({ id_trans: `often ${FILLINGS - 1}` })
/**
 * Gives a function instead of updating at once, so that the update falls within the measured time.
 */
const setKey = (id: string, key: string) => () => Machines.update(id, { $set: { refueling_machine_pairing_key: key } })
await measure(`a key of ${FILLINGS} fillings is taken away`, setKey(often, ''), () => !last()?.machine)
/**
 * Starts without a key and gets it only inside the measure; its id then shows on the last filling
 * that the move has arrived.
 */
const next = machine('')
await measure('another machine gets it', setKey(next, 'often'), () => last()?.machine?._id === next)

await neighbour.terminate()
await server.close()
rmSync(folder, { recursive: true, force: true })
process.exit(slowest > MOST ? 1 : 0)
