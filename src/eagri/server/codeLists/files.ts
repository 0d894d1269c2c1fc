import { existsSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { collection, record, t, text } from '../../../platform/data.ts'
import { atStart, sample, schedule, settings } from '../../../platform/server.ts'
import { registerFiles } from './entries.ts'
import { fetchRegisters, registerPath } from './fetching.ts'

/** Which state of a file each register was filled from. */
const Filled = collection('RegisterFiles', record({ _id: text().optional(), state: text() }))

/** A full list in the data folder takes the place of the short one that comes along. */
function fileOf(register: string): string {
  const full = registerPath(register)
  return existsSync(full) ? full : join(import.meta.dirname, 'sample', `${register}.json`)
}

/** Products are invented, and who takes one for a registered one would write it into his records. */
const markInvented = (rows: { OJP: string }[]) =>
  rows.map(row => ({ ...row, OJP: `${row.OJP} (${t('widgets.sample.mark')})` }))

/** Files that could not be read, so that each is complained of once. */
const spoilt = new Set<string>()

/** Fills the registers whose files are new. */
export function refreshRegisters(): void {
  for (const [register, fill] of Object.entries(registerFiles)) {
    const file = fileOf(register)
    const { mtimeMs, size } = statSync(file)
    const isInvented = register === 'protections' && file !== registerPath(register) && settings.registers !== 'sample'
    const state = `${file} ${mtimeMs} ${size}${isInvented ? ' marked' : ''}`
    if (spoilt.has(state) || Filled.findOne(register)?.state === state) continue
    try {
      const rows = JSON.parse(readFileSync(file, 'utf8')) as { OJP: string }[]
      fill(isInvented ? markInvented(rows) : rows)
      Filled.update({ _id: register }, { $set: { state } }, { upsert: true })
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

atStart(fetchRegisters)
schedule('20 3 * * *', fetchRegisters)
