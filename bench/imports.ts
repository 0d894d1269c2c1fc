// How long another farm waits for the smallest answer while one imports 200 fields of 2,000 points, or 20,000 leases.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import type { Polygon } from 'geojson'
import '../src/accounts/server/index.ts'
import '../src/core/server/index.ts'
import '../src/eagri/server/index.ts'
import '../src/fields/server/index.ts'
import '../src/rentals/server/index.ts'
import { zippedShapefile } from '../src/core/data/geometry/shapefile.ts'
import { ParcelFiles } from '../src/fields/data/parcelFiles.ts'
import type { ParcelImport } from '../src/fields/data/shapefileImport.ts'
import { asUser, settings, startJobs, stopJobs, storeFile } from '../src/platform/server.ts'
import { testServer } from '../src/platform/testing.ts'
import { contractColumns, guessed, platColumns } from '../src/rentals/data/importing.ts'
import { importRentals } from '../src/rentals/server/importing.ts'

const [FIELDS, POINTS, LEASES] = [200, 2000, 20_000]
/** Milliseconds. */
const MOST = 200

// registers that are fetched meanwhile would be measured too
settings.registers = 'sample'
const folder = mkdtempSync(join(tmpdir(), 'bench-'))
const server = await testServer(folder)
const farmer = await server.person('farmer@bench.cz')
const { token } = await server.person('neighbour@bench.cz')
const neighbour = new Worker(new URL('help/waiting.ts', import.meta.url), { workerData: { port: server.port, token } })
const told = () => new Promise<number>(resolve => neighbour.once('message', resolve))
await told()

const longest = () => {
  neighbour.postMessage('how long?')
  return told()
}
const pause = (time: number) => new Promise(resolve => setTimeout(resolve, time))

async function measure(what: string, work: () => Promise<unknown>): Promise<void> {
  // what the server does at its start is no part of it
  do {
    await longest()
    await pause(1000)
  } while ((await longest()) > MOST / 4)
  const begun = performance.now()
  await work()
  const seconds = (performance.now() - begun) / 1000
  const waited = await longest()
  console.log(`${what} in ${seconds.toFixed(1)} s: others waited ${waited.toFixed()} ms at most (at most ${MOST} ms)`)
  if (waited > MOST) process.exitCode = 1
}

/** A round field; the next one lies beside it. */
function round(i: number): Polygon {
  const ring = Array.from({ length: POINTS }, (_, point) => {
    const angle = (-2 * Math.PI * point) / POINTS
    return [15 + (i % 20) * 0.01 + 0.004 * Math.cos(angle), 49 + Math.floor(i / 20) * 0.01 + 0.004 * Math.sin(angle)]
  })
  return { type: 'Polygon', coordinates: [[...ring, ring[0]!]] }
}

startJobs()
async function fieldsToImport(from: number, count: number): Promise<() => Promise<void>> {
  const shapes = Array.from({ length: count }, (_, i) => ({
    geometry: round(from + i),
    properties: { name: `Pole ${i}` },
  }))
  const data = Buffer.from(zippedShapefile('pole/parcela', shapes))
  const { _id: fileId } = await asUser(farmer.userId, () =>
    storeFile(ParcelFiles.name, { name: 'pole.zip', type: 'application/zip', data }),
  )
  const asked = { fileId, source: 'fields', templateName: 'default', encoding: 'auto' }
  const said = () => (ParcelFiles.findOne(fileId)?.meta as { import?: ParcelImport }).import
  return async () => {
    await farmer.call('Orvana_Fs_ImportParcelFiles', asked)
    while (said()?.state === 'running') await pause(50)
    if (said()?.created !== count) throw new Error(`Not all fields came in: ${JSON.stringify(said()).slice(0, 500)}`)
  }
}

async function importLeases(from: number, count: number): Promise<void> {
  const numbers = Array.from({ length: count }, (_, i) => from + i)
  const contracts = ['Číslo smlouvy;Jméno;Příjmení;Platí od;Platí do;Datum splatnosti'].concat(
    numbers.map(i => `${i}/2020;Jan;Novák ${i};1.10.2020;30.9.2030;1.10.2021`),
  )
  const plats = ['Smlouva;Katastrální území;Parcela;Druh pozemku;Výměra;Cena'].concat(
    numbers.map(i => `${i}/2020;643205;${i + 1};orná půda;1,5;4000`),
  )
  const mapping = {
    ...guessed(contractColumns, contracts[0]!.split(';')),
    ...guessed(platColumns, plats[0]!.split(';')),
    'plat.overlay_area_unit': 'ha',
  }
  const { created } = await asUser(farmer.userId, () => importRentals(contracts.join('\n'), plats.join('\n'), mapping))
  if (created !== count) throw new Error(`Only ${created} leases came in`)
}

// the first ones wait for the program's own code to be read
await (
  await fieldsToImport(FIELDS, 5)
)()
await importLeases(LEASES, 50)
await measure(`${FIELDS} fields of ${POINTS} points`, await fieldsToImport(0, FIELDS))
await measure(`${LEASES} leases`, () => importLeases(0, LEASES))
stopJobs()
await neighbour.terminate()
await server.close()
rmSync(folder, { recursive: true })
process.exit()
