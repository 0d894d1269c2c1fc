import { existsSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { collection, record, text } from '../../../platform/data.ts'
import { atStart, sample, schedule, settings } from '../../../platform/server.ts'
import { registerFiles, reloadFertilizersNitro } from './entries.ts'
import { fetchFertilizers } from './fertilizerService.ts'

/** Which state of a file each register was filled from. */
const Filled = collection('RegisterFiles', record({ _id: text().optional(), state: text() }))

/** A full list in the data folder, `registers/crops.json`, takes the place of the short one that comes along. */
function fileOf(register: string): string {
  const full = join(settings.dataDir, 'registers', `${register}.json`)
  return existsSync(full) ? full : join(import.meta.dirname, 'sample', `${register}.json`)
}

/** Host of the ministry's services; without one the files are all there is. */
const { eagriHost } = settings
const SERVICE = 'from the service'

/** Files that could not be read, so that each is complained of once. */
const spoilt = new Set<string>()

const remember = (_id: string, state: string) => Filled.update({ _id }, { $set: { state } }, { upsert: true })

/** Fills the registers whose files are new. */
export function refreshRegisters(): void {
  for (const [register, fill] of Object.entries(registerFiles)) {
    const filled = Filled.findOne(register)?.state
    if (eagriHost && filled === SERVICE) continue
    const file = fileOf(register)
    const { mtimeMs, size } = statSync(file)
    const state = `${file} ${mtimeMs} ${size}`
    if (spoilt.has(state) || filled === state) continue
    try {
      fill(JSON.parse(readFileSync(file, 'utf8')))
      remember(register, state)
    } catch (error) {
      spoilt.add(state)
      console.error(`The register file ${file} can't be used:`, error)
    }
  }
}

sample('registers', [], refreshRegisters)
atStart(refreshRegisters)
// a newer list may be put into the folder at any time
schedule('* * * * *', refreshRegisters)
if (eagriHost)
  schedule('20 3 * * *', async () => {
    reloadFertilizersNitro(await fetchFertilizers(eagriHost))
    remember('fertilizers', SERVICE)
  })
