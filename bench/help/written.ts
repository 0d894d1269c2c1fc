import { Worker } from 'node:worker_threads'
import { Users } from '../../src/accounts/data/users.ts'
import { loadAreas } from '../../src/app/server/areas.ts'
import { ParcelFiles } from '../../src/fields/data/parcelFiles.ts'
import { Labels } from '../../src/notes/data/labels.ts'
import { closeData, fileData, openPlatform, settings } from '../../src/platform/server.ts'
import { stationAddress } from '../../src/sensors/data/stationAddress.ts'
import { Raw } from '../../src/sensors/server/records.ts'
import type { Written } from './writing.ts'

/** Somebody who writes on and on; answers how much of it was confirmed. */
export async function somebodyWrites(port: number, name: string) {
  const thread = new Worker(new URL('writing.ts', import.meta.url), { workerData: { port, name } })
  const told = () => new Promise<Written>(resolve => thread.once('message', resolve))
  await told()
  return (said: 'how far?' | 'enough' = 'how far?') => {
    thread.postMessage(said)
    return told()
  }
}

/** Opens a data folder as the program does, and names what of all this isn't there. */
export async function missingIn(folder: string, written: readonly Written[]): Promise<string[]> {
  await loadAreas()
  settings.dataDir = folder
  openPlatform(folder)
  const missing: string[] = []
  for (const { userId, ...confirmed } of written) {
    const address = stationAddress(Users.findOne(userId)?.companyId ?? '', 'zahrada')
    const files = ParcelFiles.find({ user_id: userId }).fetch()
    const contents = await Promise.all(files.map(({ _id }) => fileData(ParcelFiles.name, _id).catch(() => '')))
    const there = {
      labels: Labels.find({ user_id: userId }).map(({ title }) => title),
      readings: Raw.read(address, 0, Date.now()).map((_, i) => String(i + 1)),
      files: contents.map(String),
    }
    for (const what of ['labels', 'readings', 'files'] as const) {
      const known = new Set(there[what])
      for (let i = 1; i <= confirmed[what]; i++) if (!known.has(String(i))) missing.push(`${what} ${i} of ${userId}`)
    }
  }
  closeData()
  return missing
}
