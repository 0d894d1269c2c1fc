// How long another farm waits for the smallest answer while a stranger or a farm sends the most that the server takes, and
// what is lost of all that others write meanwhile.
import { unzipSync, zipSync } from 'fflate'
import type { Polygon } from 'geojson'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { startServer } from '../e2e/help/server.ts'
import { zippedShapefile } from '../src/core/data/geometry/shapefile.ts'
import type { StoredFile } from '../src/platform/files/files.ts'
import { Client } from '../src/platform/testing/server/client.ts'
import { contractColumns, guessed, IMPORT, nested, platColumns } from '../src/rentals/data/importing.ts'
import { missingIn, somebodyWrites } from './help/written.ts'

/** Milliseconds. */
const MOST = 250
const MEGABYTE = 2 ** 20

const folder = mkdtempSync(join(tmpdir(), 'bench-'))
const server = await startServer(folder)
const { port } = server

/**
 * Creates an account over a fresh connection and keeps its token on the client, because the plain
 * HTTP requests and the worker need it apart from the connection.
 */
async function signUp(name: string): Promise<Client & { token: string }> {
  const client = await Client.connect(port)
  const person = { email: `${name}@bench.cz`, password: 'jaro-na-poli' }
  const { token } = await client.call<{ token: string }>('createUser', person)
  return Object.assign(client, { token })
}
const farmer = await signUp('farmer')
const key = await farmer.call<string>('Orvana_DeviceKeys_Get')
const { token } = await signUp('neighbour')
/**
 * Runs in a thread of its own: building large bodies and zips blocks this thread's event loop, and
 * that would otherwise be counted as waiting for the server.
 */
const neighbour = new Worker(new URL('help/waiting.ts', import.meta.url), { workerData: { port, token } })
/**
 * Takes just the next message, so each question needs its own call.
 */
const told = () => new Promise<number>(resolve => neighbour.once('message', resolve))
// Nothing is sent to the server under measurement before the worker has given its first message.
await told()
const howFar = await somebodyWrites(port, 'writer')

/**
 * The listener is added in the same turn as the question is posted, so the answer can't arrive
 * before it.
 */
const longest = () => {
  neighbour.postMessage('how long?')
  return told()
}
const pause = (time: number) => new Promise(resolve => setTimeout(resolve, time))

/**
 * Without a token no authorization header is sent. Without a type fetch chooses one itself, which
 * a form with files needs, as its boundary is made there. The answer has to be JSON whatever its
 * status, or the call rejects.
 */
async function send(path: string, by: string | undefined, method: string, body: BodyInit, type?: string) {
  const headers = { ...(by && { authorization: `Bearer ${by}` }), ...(type && { 'content-type': type }) }
  const answer = await fetch(`http://127.0.0.1:${port}${path}`, { method, headers, body })
  return { status: answer.status, said: (await answer.json()) as Record<string, unknown> }
}

/** As many messages as an allowed upload has room for. */
function fifteenMegabytes(message: (i: number) => object): string {
  const messages: string[] = []
  // push returns the new length, so the index is one less. Each message counts its characters and
  // one comma; all are ASCII, so characters are bytes. The loop ends with the message that reaches
  // 15 MB, so the body goes past it by less than one message and a few signs.
  for (let size = 0, i = 0; size < 15 * MEGABYTE; i++)
    size += messages[messages.push(JSON.stringify(message(i))) - 1]!.length + 1
  return `[${messages.join()}]`
}
/**
 * Milliseconds cut to a whole second. The messages go back from here, so none lies in the future.
 */
const now = Math.floor(Date.now() / 1000) * 1000
const measured = (i: number) => ({
  station: 'zahrada',
  time: now - i * 20_000,
  channels: [
    { channel: 'temp1', value: i % 30 },
    { channel: 'hum1', value: 50 },
  ],
})
const driven = (i: number) => ({
  id: 'traktor',
  timestamp: now - i * 5000,
  lat: 49 + (i % 1000) / 1e5,
  lon: 15.123456,
  speed: 9,
  altitude: 420,
  bearing: 80,
})
const reported = async (path: string, body: string) => {
  const { status, said } = await send(path, key, 'POST', body)
  return `${status}, ${String(said['taken'])} taken`
}

/** A round field; the next one lies beside it. */
function round(i: number, points: number): Polygon {
  const ring = Array.from({ length: points }, (_, point) => {
    // The angle falls, so the ring runs clockwise, as a shapefile wants its outer rings.
    const angle = (-2 * Math.PI * point) / points
    // Twenty fields in a row, their centres 0.01 degrees apart with a radius of 0.004, so they
    // never touch. Field 21 has its centre at 15.01, 49.01.
    return [15 + (i % 20) * 0.01 + 0.004 * Math.cos(angle), 49 + Math.floor(i / 20) * 0.01 + 0.004 * Math.sin(angle)]
  })
  // The first point is repeated at the end, as a GeoJSON ring must be closed.
  return { type: 'Polygon', coordinates: [[...ring, ring[0]!]] }
}
const fields = (count: number, points: number) =>
  zippedShapefile(
    'pole',
    Array.from({ length: count }, (_, i) => ({ geometry: round(i, points), properties: { name: `Pole ${i}` } })),
  )

/** A table that speaks of four billion rows and has none. */
function liar(): Uint8Array {
  const { 'pole.shp': shp, 'pole.dbf': dbf } = unzipSync(fields(1, 4)) as Record<'pole.shp' | 'pole.dbf', Uint8Array>
  // In a DBF header, bytes 4 to 7 hold the number of rows, little-endian. The view starts at
  // byteOffset because the unzipped array may lie inside a larger buffer.
  new DataView(dbf.buffer, dbf.byteOffset).setUint32(4, 0xffffffff, true)
  // Bytes 8 and 9 hold the header's length, column descriptions included; cutting there leaves the
  // columns without a row. The shapes are cut after their own header of 100 bytes.
  const columns = new DataView(dbf.buffer, dbf.byteOffset).getUint16(8, true)
  return zipSync({ 'pole.shp': shp.slice(0, 100), 'pole.dbf': dbf.slice(0, columns) })
}

/**
 * Goes the whole way of an upload: announces the file with its size, sends the parts, finishes it,
 * starts the import and follows the file's document until the import is over. A failure is
 * returned as text, so it ends up in the table.
 */
async function importLand(data: Uint8Array): Promise<string> {
  const about = { collection: 'Orvana.FS.ParcelShapefiles', name: 'pole.zip', type: 'application/zip', meta: {} }
  const id = await farmer.call<string>('Orvana_FS_Begin', { ...about, size: data.length })
  // Parts go one after another, each with its offset: 10 MB would be sent at 0, 4 MB and 8 MB, the
  // last one shorter.
  for (let at = 0; at < data.length; at += 4 * MEGABYTE)
    await send(
      `/upload/${id}?at=${at}`,
      farmer.token,
      'PUT',
      data.slice(at, at + 4 * MEGABYTE),
      'application/octet-stream',
    )
  const { _id: fileId } = await farmer.call<StoredFile>('Orvana_FS_Finish', id)
  await farmer.call('Orvana_Fs_ImportParcelFiles', {
    fileId,
    source: 'fields',
    templateName: 'default',
    encoding: 'auto',
  })
  const end = await farmer.follow(about.collection)
  const state = () => {
    const file = farmer.all(about.collection).find(({ _id }) => _id === fileId) as StoredFile | undefined
    return file?.meta['import'] as { state: string; created: number; failure?: string } | undefined
  }
  // A state that isn't there yet also counts as not running, so the file has to be in the client's
  // data, with its import, before this is asked; the line that reads the result relies on it too.
  await farmer.until(() => state()?.state !== 'running')
  end()
  const { created, failure } = state()!
  return failure ?? `${created} fields`
}

/** A field like a saw, with all strips of the same shape that it may have, and other land since today. */
async function reshapeSaw(teeth: number): Promise<string> {
  // Points alternate between latitude 49 and about 49.01, a millionth of a degree apart. Each peak
  // is slightly higher than the one before, so no two are level. With 9,800 teeth the edge ends
  // just before the corner at 15.01.
  const edge = Array.from({ length: teeth }, (_, i) => [15 + i / 1e6, i % 2 ? 49.01 + i / 1e8 : 49])
  const saw = (south: number) => ({
    type: 'Polygon',
    coordinates: [[[15, south], ...edge, [15.01, south], [15, south]]],
  })
  const field = { name: 'Pila', polygon: saw(48.999), valid_from: new Date(2020, 0, 1) }
  const field_id = await farmer.call<string>('Orvana_Fields_CreateField', field)
  const strip = { field_id, name: 'Mez', width: 6, type: 'line', polygon: saw(48.9999) }
  let strips = 0
  // Adds the same strip until the server refuses; the catch turns the refusal into undefined,
  // which ends the loop.
  while (await farmer.call('Orvana_Fields_SubmitBuffer', strip).catch(() => undefined)) strips++
  await farmer.call('Orvana_Fields_ReshapeField', { _id: field_id, polygon: saw(48.998), since: new Date() })
  return `${strips} strips`
}

/**
 * Builds two CSV tables with one parcel for each contract, tied by the contract's number, such as
 * 7/2020 in both.
 */
async function importLeases(count: number, ownColumns: object): Promise<string> {
  const numbers = Array.from({ length: count }, (_, i) => i)
  const contracts = ['Číslo smlouvy;Rok;Jméno;Příjmení;Číslo účtu;Platí od;Platí do;Datum splatnosti'].concat(
    numbers.map(i => `${i}/2020;2020;Jan;Novák ${i};${1_000_000 + i}/0800;1.10.2020;30.9.2030;1.10.2021`),
  )
  const plats = ['Smlouva;Rok;Katastrální území;Parcela;Druh pozemku;Výměra;Cena'].concat(
    numbers.map(i => `${i}/2020;2020;643205;${i + 1};orná půda;1,5;4000`),
  )
  // Later entries win, so the caller's own columns replace the guessed ones.
  const mapping = {
    ...guessed(contractColumns, contracts[0]!.split(';')),
    ...guessed(platColumns, plats[0]!.split(';')),
    'plat.overlay_area_unit': 'ha',
    ...ownColumns,
  }
  // The form below carries only the two files, so the mapping has to reach the server first.
  await farmer.call('Orvana_Rentals_SubmitImportConfiguration', nested(mapping))
  const form = new FormData()
  form.set('contracts', new Blob([contracts.join('\n')]), 'smlouvy.csv')
  form.set('plats', new Blob([plats.join('\n')]), 'parcely.csv')
  const { status, said } = await send(IMPORT, farmer.token, 'POST', form)
  return `${status}, ${String(said['created'])} leases`
}
/**
 * Every row has the year 2020, so tying the tables by it lets each of 3,000 contracts meet each of
 * 3,000 parcels: 9 million pairs instead of 3,000.
 */
const wrongColumn = { contract_number: 'Rok', contract_binding_column: 'Rok', plat_binding_column: 'Rok' }

/**
 * Functions, so that each body is built only when its turn comes and doesn't stay in memory during
 * the others. Building it counts in the seconds shown, but not in the others' waiting.
 */
const uploads: Record<string, () => Promise<string>> = {
  'a shapefile of some bytes that speaks of four billion rows': () => importLand(liar()),
  'twenty forms of 1 MB without a key': async () => {
    // 524,287 pairs of two characters, 2 bytes less than 1 MB, make over half a million empty
    // parameters.
    const form = 'a&'.repeat(MEGABYTE / 2 - 1)
    const type = 'application/x-www-form-urlencoded'
    const answers = Array.from({ length: 20 }, () => send('/api/positions', undefined, 'POST', form, type))
    // Equal statuses are merged, so twenty like answers show as one number.
    return [...new Set((await Promise.all(answers)).map(({ status }) => status))].join()
  },
  'leases, the year chosen for their number': () => importLeases(3000, wrongColumn),
  '20,000 leases': () => importLeases(20_000, {}),
  '15 MB of measurements': () => reported('/api/measurements', fifteenMegabytes(measured)),
  '15 MB of positions': () => reported('/api/positions', fifteenMegabytes(driven)),
  'a field of 9,800 teeth, with strips': () => reshapeSaw(9800),
  '400 fields of 2,000 points': () => importLand(fields(400, 2000)),
}

const rows: Record<string, string>[] = []
for (const [sent, upload] of Object.entries(uploads)) {
  // what the server does at its start, or still does with the last one, is no part of it
  for (let seconds = 0; seconds < 10; seconds++) {
    // This first answer is dropped. After a second's pause the next one must be under 62.5 ms; if
    // ten tries don't bring that, the upload starts anyway.
    await longest()
    await pause(1000)
    if ((await longest()) < MOST / 4) break
  }
  const begun = performance.now()
  // A failed upload becomes the text of its row, and the remaining ones still run.
  const answer = await upload().catch(String)
  const seconds = ((performance.now() - begun) / 1000).toFixed(1)
  // some of the work follows the answer
  await pause(1000)
  const waited = await longest()
  if (waited > MOST) process.exitCode = 1
  rows.push({ sent, answer, 'took (s)': seconds, [`others waited (at most ${MOST} ms)`]: waited.toFixed() })
}
console.table(rows)

const confirmed = await howFar('enough')
await neighbour.terminate()
// SIGKILL can't be handled, so the server gets no chance to save anything on its way out; only
// what it had already written is found in the folder.
await server.end('SIGKILL')
const lost = await missingIn(folder, [confirmed])
const { labels, readings, files } = confirmed
console.log(`${labels} labels, ${readings} readings and ${files} files came in meanwhile, then the server was killed`)
console.log(`${lost.length} of them are lost (at most 0)`)
rmSync(folder, { recursive: true })
// A loss gives 1; otherwise the code set for too long a wait stands, and undefined means success.
process.exit(lost.length ? 1 : process.exitCode)
