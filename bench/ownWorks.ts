// Ten drivers who see only their own works have the list of them open, as their phones do: how long saving a work takes each
// of them, against the same without any list. The farm has 42,000 works.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Activities, ActivitiesApi } from '../src/activities/data/activities.ts'
import { loadAreas } from '../src/app/server/areas.ts'
import { asUser, transact } from '../src/platform/server.ts'
import { type Client, testServer } from '../src/platform/testing.ts'

const [WORKS, DRIVERS, ROUNDS] = [42_000, 10, 40]
const MOST = 1.2
const HOUR = 3_600_000

const folder = mkdtempSync(join(tmpdir(), 'bench-'))
// machines, stores and others look at each work that is saved
await loadAreas()
const server = await testServer(folder)
const farmer = await server.person('jana@farma.cz')
const { companyId } = await farmer.call<{ companyId: string }>('Orvana_User_Me')
const roles = { [companyId]: ['activities.owner.view', 'activities.owner.edit'] }
const drivers: Client[] = []
/** Their phones, where the lists are open: apart, so that what arrives there takes no time of who saves. */
const phones: Client[] = []
for (let i = 0; i < DRIVERS; i++) {
  const driver = await server.person(`ridic${i}@farma.cz`, { companyId, roles })
  const phone = await server.connect()
  await phone.call('login', { resume: driver.token })
  drivers.push(driver)
  phones.push(phone)
}

const types = ['tilling', 'spraying', 'fertilizing', 'planting', 'harvesting']
function workOf(driver: Client, i: number) {
  const from_date = new Date(+new Date(2016, 0, 1, 8) + i * 2 * HOUR)
  return {
    activity_type: types[i % types.length]!,
    from_date,
    to_date: new Date(+from_date + HOUR),
    done: true,
    land_areas: [{ land_area_id: `pole${(i * 7) % 500}`, covered_area: 1 + (i % 90) / 10 }],
    machine_id: `stroj${i % 12}`,
    driver_id: driver.userId!,
    note: 'Po dešti, vlhko u lesa',
    inputs: [{ input_type: 'other', input_name: 'Voda', dose: 200, dose_unit: 'l/ha', store_item_id: '-1' }],
    fuel: { consumed: 8, unit: 'l/ha' },
  }
}
let count = 0
while (count < WORKS)
  asUser(farmer.userId, () =>
    transact(() => {
      for (const end = count + 3000; count < end; count++) {
        const work = workOf(drivers[count % DRIVERS]!, count)
        Activities.insert({ ...work, year: work.from_date.getFullYear() })
      }
    }),
  )

async function save(driver: Client): Promise<number> {
  const work = workOf(driver, count++)
  const begun = performance.now()
  await driver.call(ActivitiesApi.submitActivity.name, work)
  return performance.now() - begun
}
const median = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1]!
/** The usual wait when each of them saves a work. */
async function saveEach(): Promise<number> {
  const times: number[] = []
  for (const driver of drivers) times.push(await save(driver))
  return median(times)
}

const waits = { alone: [] as number[], beside: [] as number[] }
for (let round = 0; round < ROUNDS; round++) {
  waits.alone.push(await saveEach())
  const lists = await Promise.all(
    phones.map(phone => phone.follow(ActivitiesApi.PUB.LIST_FILTERED.name, { limit: 12 })),
  )
  phones.forEach(phone => phone.socket.pause())
  waits.beside.push(await saveEach())
  phones.forEach(phone => phone.socket.resume())
  lists.forEach(end => end())
}
phones.forEach((phone, i) => {
  const shown = phone.all(Activities.name)
  if (!shown.length || shown.some(work => work.driver_id !== drivers[i]!.userId)) throw new Error('Not his own works')
})
const [alone, beside] = [median(waits.alone), median(waits.beside)]
const ratio = beside / alone
console.log(`a work is saved in ${alone.toFixed(2)} ms, beside ten lists of own works in ${beside.toFixed(2)} ms`)
console.log(`ratio ${ratio.toFixed(2)} (at most ${MOST})`)
await server.close()
rmSync(folder, { recursive: true, force: true })
process.exit(ratio > MOST ? 1 : 0)
